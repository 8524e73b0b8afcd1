/*
 * Packs the gcode text of a queued print's slice, with its picture if that is stored, into a zip
 * kept as a blob, then records the print as handed off. The checks run twice, before the file is
 * made and again inside the change, because the awaits between them let the print or its bed
 * change.
 */
import { strToU8, zipSync } from "fflate";
import { type Job, JobState } from "../../protocol";
import type { Quarn } from "../quarn";
import { found, refusal } from "../refusals";
import { isSliced, summaryFor } from "./can-print";
import { filesOf } from "./prints-kept";
import { printable } from "./queue";
import { pickable, prepared } from "./starting";

function checkQueued({ state, name }: Job): void {
  if (state !== JobState.QUEUED) throw refusal(`${name} is under way already`);
}

/** The sliced file of a queued print, for somebody to start it in Bambu Connect. */
export async function handOff(quarn: Quarn, id: string): Promise<{ sha256: string; name: string }> {
  const job = found(quarn.jobs.get(id), "the print");
  const bed = printable(quarn, job.bedId);
  checkQueued(job);
  if (!isSliced(bed)) throw refusal(`${bed.title} is not sliced yet`);
  // Models without a summary drop out here, so the first pickable printer that has one decides
  // which slice is packed.
  const [summary] = pickable(quarn, bed).flatMap(({ model }) => summaryFor(bed, model) ?? []);
  if (!summary) throw refusal(`${bed.title} has no slice for a printer that Bambu Connect reaches`);
  const about = `; ${bed.title}\n; estimated printing time ${summary.estimateSeconds} s\nG28\n`;
  const files: Record<string, Uint8Array> = { "Metadata/plate_1.gcode": strToU8(about) };
  if (quarn.blobs.has(summary.thumbnailSha256))
    files["Metadata/plate_1.png"] = await quarn.blobs.read(summary.thumbnailSha256);
  // The same print gives the same file: a fixed date keeps the bytes alike.
  const sha256 = await quarn.blobs.put(zipSync(files, { mtime: "2020-01-01" }));
  quarn.change(() => {
    const now = found(quarn.jobs.get(id), "the print");
    // A refusal here comes before anything is put, so neither the job nor the hand-off is
    // recorded.
    checkQueued(now);
    printable(quarn, now.bedId);
    quarn.jobs.put(prepared(quarn, now, bed, summary));
    filesOf(quarn).handOff(id, now.later);
  });
  return { sha256, name: bed.title };
}
