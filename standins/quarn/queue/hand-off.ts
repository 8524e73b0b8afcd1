import { strToU8, zipSync } from "fflate";
import { JobState } from "../../../protocol";
import type { Quarn } from "../quarn";
import { found, refusal } from "../refusals";
import { isSliced } from "./fit";
import { filesOf } from "./prints-kept";

/** The sliced file of a queued print, for somebody to start it in Bambu Connect. */
export async function handOff(quarn: Quarn, id: string): Promise<{ sha256: string; name: string }> {
  const job = found(quarn.jobs.get(id), "the print");
  const bed = found(quarn.beds.get(job.bedId), "the bed");
  if (job.state !== JobState.QUEUED) throw refusal(`${job.name} is under way already`);
  const { summary } = bed;
  if (!isSliced(bed) || !summary) throw refusal(`${bed.title} is not sliced yet`);
  const about = `; ${bed.title}\n; estimated printing time ${summary.estimateSeconds} s\nG28\n`;
  const files: Record<string, Uint8Array> = { "Metadata/plate_1.gcode": strToU8(about) };
  if (quarn.blobs.has(summary.thumbnailSha256))
    files["Metadata/plate_1.png"] = await quarn.blobs.read(summary.thumbnailSha256);
  // The same print gives the same file: a fixed date keeps the bytes alike.
  const sha256 = await quarn.blobs.put(zipSync(files, { mtime: "2020-01-01" }));
  quarn.change(() => {
    const now = found(quarn.jobs.get(id), "the print");
    quarn.jobs.put({ ...now, state: JobState.STARTING, later: false, lines: [], waiting: "" });
    filesOf(quarn).handOff(id);
  });
  return { sha256, name: bed.title };
}
