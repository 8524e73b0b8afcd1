/*
 * Connects the blobs to the keepers of spare and damaged files, and keeps the person informed
 * about the state of the data. After a first look at the start, one timer looks for damaged
 * records, tells of damaged files and retries writing every five seconds; another tries to put
 * damaged files back every ten minutes.
 */
import type { Feature } from "../feature";
import { notify } from "../notices/notifications";
import type { Quarn } from "../quarn";
import { filesIn } from "../settings/file-folders";
import { damagedFilesOf } from "./damaged-files";
import type { Damage } from "./journal";
import { spareFilesOf } from "./spare-files";

const AGAIN_MS = 5000;
const PUT_BACK_MS = 10 * 60_000;

const FULL = "disk-full";

/** Tries to write down what found no room, and has the person know for as long as there is none. */
function settle(quarn: Quarn): void {
  const { notifications, records } = quarn;
  const notice = notifications.get(FULL);
  try {
    records.settle();
    if (notice?.state === "open")
      notifications.put({ ...notice, state: "over", closedAt: BigInt(quarn.clock.now()) });
  } catch {
    // An open notice is left alone, so a disk that stays full for an hour brings one notice
    // instead of 720. Once it is closed, the next failure raises it again under the same id.
    if (notice?.state === "open") return;
    notify(quarn, {
      id: FULL,
      title: "There is no room for quarn's data",
      body: "Prints go on, but nothing can be changed until there is room on the disk again.",
      urgent: true,
    });
  }
}

/** Has the person know what befell the data. */
function tellDamage(quarn: Quarn, damage: Damage): void {
  const { folder } = quarn;
  if (damage === "gone")
    notify(quarn, {
      title: "quarn's data was gone",
      body: `The file “records” was missing in ${folder}, so quarn began anew. If you have a copy of it, close quarn and put it back there.`,
      urgent: true,
    });
  else
    notify(quarn, {
      title: "Some of quarn's data was damaged",
      body: `What could still be read is here. The damaged file is kept as “${damage.aside}” in ${folder}.`,
      urgent: true,
    });
}

export const keeping: Feature = {
  services: [],
  start(quarn) {
    const spare = spareFilesOf(quarn);
    const damaged = damagedFilesOf(quarn);
    quarn.blobs.keeper = {
      asked: (hash) => spare.asked(hash),
      came: (hash) => damaged.came(hash),
      lost: (hash, path) => damaged.found(hash, path),
    };
    spare.start();
    const putBack = () =>
      damaged.putBack().catch((error) => console.error("putting damaged files back:", error));
    void putBack();
    quarn.every(PUT_BACK_MS, putBack);
    let told: Damage | undefined;
    const look = () => {
      const { damage } = quarn.records;
      // Damage with a file set aside is compared as an object, so a new find counts as new even if
      // it reads the same.
      if (damage && damage !== told) {
        tellDamage(quarn, damage);
        // Records that were lost cannot say which files they needed, so the files in all places
        // are handed over to be kept.
        spare.keepForLostRecords(quarn.blobs.places.flatMap(filesIn));
      }
      told = damage;
    };
    look();
    quarn.every(AGAIN_MS, () => {
      look();
      damaged.tell();
      settle(quarn);
    });
  },
};
