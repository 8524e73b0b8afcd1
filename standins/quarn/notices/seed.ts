/*
 * Fills a demo quarn with notifications: a piece of news, an answered question about a failed job,
 * and an open one about a running job. The questions take their printer and picture from jobs that
 * are in the quarn already, so the jobs have to be seeded before this runs; without a fitting job,
 * that question is left out.
 */
import { JobState } from "../../../protocol";
import type { Seed } from "../feature";
import type { Quarn } from "../quarn";
import { grown } from "../queue/grown";
import { ANSWERS, LOOKS_FAILING } from "../queue/looks";
import { filesOf } from "../queue/prints-kept";
import { notify } from "./notifications";

const HOUR = 3_600_000;

/** One question that waits, news, and what was asked and answered before. */
export async function seedNotices(quarn: Quarn, seed: Seed): Promise<void> {
  if (seed === "empty") return;
  // `BigInt` throws on a number with a fraction, hence the rounding.
  const at = (hours: number) => BigInt(quarn.clock.now() - Math.round(hours * HOUR));
  const files = filesOf(quarn);

  notify(quarn, {
    title: "Screwdriver rack has a newer version",
    body: "V2 - thicker walls changes it in Onshape. Beds keep the version they hold until you move them.",
    createdAt: at(20),
    seenAt: at(19),
    entryId: quarn.entries.list().find(({ name }) => name === "Screwdriver rack")?.id,
  });
  // The last failed job in the list that has a frame, since the question shows its latest one.
  const failed = quarn.jobs
    .list()
    .filter((job) => job.state === JobState.FAILED && files.of(job.id).frames.length > 0)
    .at(-1);
  if (failed) {
    // Asked 300 seconds before the job ended, seen a minute later and closed at the end, so the
    // times follow one another.
    const createdAt = failed.endedAt - 300_000n;
    notify(quarn, {
      id: `quarn-check-${files.of(failed.id).checks.at(-1)?.id}`,
      kind: "question",
      state: "answered",
      title: `${failed.name} looks to be failing`,
      body: LOOKS_FAILING,
      choices: ANSWERS,
      answer: "stop",
      answeredOn: "Workbench",
      printerId: failed.printerId,
      pictureSha256: files
        .of(failed.id)
        .frames.slice(-1)
        .map(({ sha256 }) => sha256),
      createdAt,
      seenAt: createdAt + 60_000n,
      closedAt: failed.endedAt,
    });
  }
  const running = quarn.jobs.list().find(({ state }) => state === JobState.PRINTING);
  if (!running) return;
  const printer = quarn.printers.get(running.printerId);
  // A job without a slice is asked about without a picture.
  const seen = running.slice && (await grown(quarn, running.slice, running.percent));
  notify(quarn, {
    id: `quarn-check-${running.id}`,
    kind: "question",
    title: `Does ${running.name} look right?`,
    body: `A corner on ${printer?.name} may be lifting from the plate.\nIt goes on printing until you say otherwise.`,
    choices: ANSWERS,
    printerId: running.printerId,
    pictureSha256: seen?.slice(-1).map(({ sha256 }) => sha256),
    createdAt: at(0.1),
  });
}
