/*
 * Fills a new shop with example notices: a piece of news, a question about a failing print that
 * was answered, and whatever each printer waits for. They go through `notify` and `tellWait` like
 * real ones, and need the entries, jobs and printers to be there already.
 */
import { JobState } from "../../protocol";
import type { Seed } from "../feature";
import type { Quarn } from "../quarn";
import { ANSWERS, LOOKS_FAILING } from "../queue/looks";
import { filesOf } from "../queue/prints-kept";
import { notify } from "./notifications";
import { tellWait } from "./waiting-printers";

const HOUR = 3_600_000;

/** What printers wait with, news, and what was asked and answered before. */
export async function seedNotices(quarn: Quarn, seed: Seed): Promise<void> {
  if (seed === "empty") return;
  // Rounded, since `BigInt` throws on a fraction.
  const at = (hours: number) => BigInt(quarn.clock.now() - Math.round(hours * HOUR));
  const files = filesOf(quarn);

  // Without choices this becomes an open "update". Seen 19 hours ago, it has about five left
  // before `expireOld` withdraws it.
  notify(quarn, {
    title: "Screwdriver rack has a newer version",
    body: "V2 - thicker walls changes it in Onshape. Beds keep the version they hold until you move them.",
    createdAt: at(20),
    seenAt: at(19),
    entryId: quarn.entries.list().find(({ name }) => name === "Screwdriver rack")?.id,
  });
  const failed = quarn.jobs
    .list()
    .filter((job) => job.state === JobState.FAILED && files.seenOf(job.id).frames.length > 0)
    .at(-1);
  if (failed) {
    // Asked five minutes before the print ended, seen a minute later, and closed by the end
    // itself.
    const createdAt = failed.endedAt - 300_000n;
    notify(quarn, {
      id: `quarn-check-${files.seenOf(failed.id).checks.at(-1)?.id}`,
      kind: "question",
      state: "answered",
      title: `${failed.name} looks to be failing`,
      body: LOOKS_FAILING,
      choices: ANSWERS,
      answer: "stop",
      answeredOn: "Workbench",
      printerId: failed.printerId,
      pictureSha256: files
        .seenOf(failed.id)
        .frames.slice(-1)
        .map(({ sha256 }) => sha256),
      createdAt,
      seenAt: createdAt + 60_000n,
      closedAt: failed.endedAt,
    });
  }
  await Promise.all(quarn.printers.list().map(({ id }) => tellWait(quarn, id)));
}
