/*
 * Connects the store of blobs with what watches over its files, and repeats the upkeep while quarn
 * runs. The blobs report to the keeper, which passes requests on to the unused files, and finds
 * and losses to the damaged ones. One timer tries to put damaged files back; a faster one looks
 * for damaged records, tells of damaged files and retries failed writes.
 */
import type { Feature } from "../feature";
import { notify } from "../notices/notifications";
import { doubtPlates } from "../printers/plate-clear";
import type { Quarn } from "../quarn";
import { diskProblem, sentenceOf } from "../refusals";
import { filesIn } from "../settings/file-folders";
import { damagedFilesOf } from "./damaged-files";
import { unusedFilesOf } from "./unused-files";

const AGAIN_MS = 5000;
/**
 * Much rarer than the other round, since each try may hash whole files that were set aside.
 */
const PUT_BACK_MS = 10 * 60_000;

const UNKEPT = "disk-full";

/** Tries to write down what could not be, and has the person know for as long as it cannot. */
function settle(quarn: Quarn): void {
  const { notifications, records } = quarn;
  const notice = notifications.get(UNKEPT);
  try {
    records.settle();
    if (notice?.state === "open")
      notifications.put({ ...notice, state: "over", closedAt: BigInt(quarn.clock.now()) });
  } catch (error) {
    const problem = diskProblem(error) || sentenceOf(error);
    // This runs every five seconds: an open notice that already names this problem stays as it is,
    // while a different problem is told anew.
    if (notice?.state === "open" && notice.title === problem) return;
    notify(quarn, {
      id: UNKEPT,
      title: problem,
      body: "Prints go on, but none starts and nothing can be changed until quarn can write there again.",
      urgent: true,
    });
  }
}

export const keeping: Feature = {
  services: [],
  start(quarn) {
    const spare = unusedFilesOf(quarn);
    const damaged = damagedFilesOf(quarn);
    quarn.blobs.keeper = {
      asked: (hash) => spare.asked(hash),
      came: (hash) => damaged.came(hash),
      lost: (hash, path) => damaged.found(hash, path),
    };
    spare.start();
    const putBack = () =>
      damaged.putBack().catch((error) => console.error("putting damaged files back:", error));
    // Not awaited, so the start goes on while files are still being hashed; putBack catches its
    // own failures.
    void putBack();
    quarn.every(PUT_BACK_MS, putBack);
    let told: string | undefined;
    const look = () => {
      const { damagedFile } = quarn.records;
      // Each name is handled once: the same one is passed over in later rounds, a new one goes
      // through all of this again.
      if (damagedFile && damagedFile !== told) {
        quarn.deriveAll();
        // The word for a full one may be what was lost.
        doubtPlates(quarn);
        notify(quarn, {
          title: "Some of quarn's data was damaged",
          body: `What could still be read is here. The damaged file is kept as “${damagedFile}” in ${quarn.folder}.`,
          urgent: true,
        });
        spare.keepForLostRecords(quarn.blobs.places.flatMap(filesIn));
      }
      told = damagedFile;
    };
    look();
    quarn.every(AGAIN_MS, () => {
      look();
      damaged.tell();
      settle(quarn);
    });
  },
};
