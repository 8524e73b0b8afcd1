import { fstatSync, readSync } from "node:fs";

/** Bytes that are read piece by piece: there may be more of them than memory holds. */
export interface Pieces {
  size: number;
  /** Fewer than asked for only where they end. */
  read(at: number, length: number): Buffer;
}

export const piecesOf = (bytes: Buffer): Pieces => ({
  size: bytes.length,
  read: (at, length) => bytes.subarray(at, at + length),
});

/** Reads these bytes of a file, or those of them that there are. */
export function readAt(file: number, at: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafeSlow(length);
  let done = 0;
  while (done < length) {
    const read = readSync(file, bytes, done, length - done, at + done);
    if (read === 0) break;
    done += read;
  }
  return bytes.subarray(0, done);
}

const AT_LEAST = 2 ** 16;

/** Those of an open file as it is now. What is read one after the other is read together. */
export function piecesIn(file: number): Pieces {
  const { size } = fstatSync(file);
  let last: Buffer = Buffer.alloc(0);
  let from = 0;
  return {
    size,
    read(at, length) {
      const end = Math.min(at + length, size);
      if (at < from || end > from + last.length) {
        last = readAt(file, at, Math.min(Math.max(length, AT_LEAST), size - at));
        from = at;
      }
      return last.subarray(at - from, end - from);
    },
  };
}
