import { unzipSync } from "fflate";

/** What one archive may hold, so that a small file cannot fill the memory. */
const MOST_FILES = 5000;
const MOST_BYTES = 512 * 2 ** 20;

/** The files of a zip that are wanted, unpacked in memory. */
export function unpack(
  bytes: Uint8Array,
  wanted: (name: string) => boolean,
): Map<string, Uint8Array> {
  let files = 0;
  let total = 0;
  try {
    const found = unzipSync(bytes, {
      filter: ({ name, originalSize }) => {
        if (name.endsWith("/") || !wanted(name)) return false;
        files += 1;
        total += originalSize;
        if (files > MOST_FILES || total > MOST_BYTES) throw new TooMuch();
        return true;
      },
    });
    return new Map(Object.entries(found));
  } catch (error) {
    if (error instanceof TooMuch) throw error;
    throw new Error("the zip is damaged");
  }
}

class TooMuch extends Error {
  constructor() {
    super("the zip holds too much to unpack");
  }
}
