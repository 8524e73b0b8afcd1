import { existsSync } from "node:fs";
import { driveOf } from "../blobs";
import type { Feature } from "../feature";
import { notify } from "../notices/notifications";
import { doubtPlates } from "../printers/plate-clear";
import type { Quarn } from "../quarn";
import { deedKnown, deedNoted, noteDeed } from "./last-deed";

/** The files are where they went since, and perhaps where the records have them. */
function findFiles({ blobs, storage }: Quarn, since: Quarn["storage"]["value"]): void {
  const known = [blobs.folder, ...blobs.others].filter((one) => existsSync(one) || driveOf(one));
  const others = new Set([...since.others, ...known]);
  others.delete(since.folder || blobs.own);
  storage.value = { ...since, others: [...others] };
}

/**
 * A person may put back an earlier copy of the records, or have a copy of all data go on by itself, and a
 * power cut may take their end. They do not know what has been printed since, so nothing starts before
 * somebody has looked at the plates.
 */
export const earlierCopy: Feature = {
  services: [],
  start(quarn) {
    const noted = deedNoted(quarn);
    const known = deedKnown(quarn);
    if (noted?.id === known.id && noted.in === known.in) return;
    quarn.change(() => {
      if (noted) findFiles(quarn, noted.storage);
      noteDeed(quarn);
      if (!noted) return;
      if (!known.id && !quarn.records.damagedFile)
        notify(quarn, {
          title: "quarn's data was gone",
          body: `The file “records” was missing in ${quarn.folder}, so quarn began anew. If you have a copy of it, close quarn and put it back there.`,
          urgent: true,
        });
      else if (doubtPlates(quarn))
        notify(quarn, {
          title: "Look whether the plates are clear",
          body: "quarn goes on with earlier data, which does not know what was printed since. Look at each printer, and mark its plate clear if it is. What was printed since may also wait in the queue again.",
          urgent: true,
        });
    });
  },
};
