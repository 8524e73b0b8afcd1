import { unzipSync } from "fflate";
import { Unreadable } from "./unreadable";

/** What one archive may hold, so that a small file cannot fill the memory. */
const MOST_FILES = 5000;
const MOST_BYTES = 512 * 2 ** 20;

/** The files of a zip that are wanted, unpacked in memory. */
export function unpack(
  bytes: Uint8Array,
  wanted: (name: string) => boolean,
  mostBytes = MOST_BYTES,
): Map<string, Uint8Array> {
  let files = 0;
  let total = 0;
  try {
    const found = unzipSync(bytes, {
      filter: ({ name, size, originalSize }) => {
        if (name.endsWith("/") || !wanted(name)) return false;
        files += 1;
        // Either may be a lie: one is what is read, the other what is made room for.
        total += Math.max(size, originalSize);
        if (files > MOST_FILES || total > mostBytes)
          throw new Unreadable("the zip holds too much to unpack");
        return true;
      },
    });
    return new Map(Object.entries(found));
  } catch (error) {
    if (error instanceof Unreadable) throw error;
    throw new Unreadable("the zip is damaged");
  }
}
