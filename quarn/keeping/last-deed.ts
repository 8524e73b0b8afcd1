import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Quarn } from "../quarn";
import { numberOf } from "../settings/file-folders";

const noteIn = ({ folder }: Quarn) => join(folder, "last deed");

const lastDeed = (quarn: Quarn) => quarn.note("last deed", "");

/** What the records know of it, where the files are by them, and in which folder of data they lie. */
export const deedKnown = (quarn: Quarn) => ({
  id: lastDeed(quarn).value,
  in: numberOf(quarn.folder),
  storage: quarn.storage.value,
});

/** The same as it was noted beside the records. */
export function deedNoted(quarn: Quarn): ReturnType<typeof deedKnown> | undefined {
  try {
    return JSON.parse(readFileSync(noteIn(quarn), "utf8"));
  } catch {
    return undefined;
  }
}

/**
 * Part of a change that cannot be taken back, as it starts a print or moves the files. It is also noted
 * beside the records, as a person may put back an earlier copy of those.
 */
export function noteDeed(quarn: Quarn): void {
  lastDeed(quarn).value = randomUUID();
  quarn.records.afterwards(() => {
    try {
      // Nobody waits until a slow disk has it: records that are taken for an earlier copy do no harm.
      writeFileSync(noteIn(quarn), JSON.stringify(deedKnown(quarn)), { mode: 0o600 });
    } catch (error) {
      console.error(`what was done last is noted only in the records: ${error}`);
    }
  });
}
