import type { Feature } from "../feature";
import { notify } from "../notices/notifications";
import type { Quarn } from "../quarn";

const AGAIN_MS = 5000;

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
    if (notice?.state === "open") return;
    notify(quarn, {
      id: FULL,
      title: "There is no room for quarn's data",
      body: "Prints go on, but nothing can be changed until there is room on the disk again.",
      urgent: true,
    });
  }
}

/** How the person hears of what befell the data. */
export const keeping: Feature = {
  services: [],
  start(quarn) {
    if (quarn.records.damaged)
      notify(quarn, {
        title: "Some of quarn's data was damaged",
        body: `What could still be read is here. The damaged file is kept as “${quarn.records.damaged}” in ${quarn.folder}.`,
        urgent: true,
      });
    quarn.every(AGAIN_MS, () => settle(quarn));
  },
};
