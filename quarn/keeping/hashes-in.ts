import { createReadStream } from "node:fs";

/** The letters of a SHA-256 in hexadecimal digits. */
const LENGTH = 64;
/** As many letters hold one in bytes that are written as base64. */
const WRAPPED = 86;
/** A run of digits so long is no hash with something beside it. */
const NO_HASH = 1024;

/** The letters of base64, among which are the hexadecimal digits. */
const IS_LETTER = Uint8Array.from({ length: 256 }, (_, code) =>
  /[A-Za-z0-9+/]/.test(String.fromCharCode(code)) ? 1 : 0,
);

/**
 * Adds the hashes that stand in a record's bytes, whatever kind of record it is: as text, or in bytes
 * that are themselves written as base64. It may find some that are none, but misses none.
 */
export function addHashesIn(bytes: Uint8Array, hashes: Set<string>): void {
  // A run of letters that is long enough holds one of these places.
  for (let at = LENGTH - 1; at < bytes.length; ) {
    if (!IS_LETTER[bytes[at] as number]) {
      at += LENGTH;
      continue;
    }
    let start = at;
    while (start > 0 && IS_LETTER[bytes[start - 1] as number]) start--;
    let end = at + 1;
    while (end < bytes.length && IS_LETTER[bytes[end] as number]) end++;
    if (end - start >= LENGTH) addFrom(bytes.subarray(start, end), hashes);
    at = end + LENGTH;
  }
}

function addFrom(letters: Uint8Array, hashes: Set<string>): void {
  const text = Buffer.from(letters.buffer, letters.byteOffset, letters.length).toString("latin1");
  // What stands beside a hash may look like a digit too.
  for (const [digits] of text.matchAll(/[0-9a-f]{64,}/g))
    for (let i = 0; i <= Math.min(digits.length, NO_HASH) - LENGTH; i++)
      hashes.add(digits.slice(i, i + LENGTH));
  if (text.length >= WRAPPED) addHashesIn(Buffer.from(text, "base64"), hashes);
}

/** The same for a whole file. */
export async function addHashesOn(path: string, hashes: Set<string>): Promise<void> {
  let rest = Buffer.alloc(0);
  for await (const chunk of createReadStream(path, { highWaterMark: 2 ** 20 })) {
    const bytes = Buffer.concat([rest, chunk]);
    let end = bytes.length;
    // What the next piece goes on with is read with that.
    while (end > 0 && IS_LETTER[bytes[end - 1] as number]) end--;
    addHashesIn(bytes.subarray(0, end), hashes);
    rest = bytes.subarray(end);
  }
  addHashesIn(rest, hashes);
}
