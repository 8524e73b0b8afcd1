import { crc32 } from "node:zlib";

/** One record as it is kept: its table, its id, and its bytes, or none once it is deleted. */
export interface Kept {
  table: string;
  id: string;
  bytes: Uint8Array | undefined;
}

/** A frame's length and checksum, each in four bytes. */
const HEAD = 8;
/** The lengths of a change's table, id and bytes. */
const LEAST = 12;
const GONE = 0xffffffff;

/** Writes changes as one frame, which is read whole or not at all. */
export function encode(changes: Kept[]): Buffer {
  const sizeOf = ({ table, id, bytes }: Kept) =>
    LEAST + Buffer.byteLength(table) + Buffer.byteLength(id) + (bytes?.length ?? 0);
  const frame = Buffer.allocUnsafe(changes.reduce((size, kept) => size + sizeOf(kept), HEAD));
  let at = HEAD;
  for (const { table, id, bytes } of changes) {
    for (const text of [table, id]) {
      const length = frame.write(text, at + 4);
      frame.writeUInt32LE(length, at);
      at += 4 + length;
    }
    at = frame.writeUInt32LE(bytes ? bytes.length : GONE, at);
    if (bytes) frame.set(bytes, at);
    at += bytes?.length ?? 0;
  }
  frame.writeUInt32LE(frame.length - HEAD, 0);
  frame.writeUInt32LE(crc32(frame.subarray(HEAD)), 4);
  return frame;
}

function decode(body: Buffer): Kept[] {
  const changes: Kept[] = [];
  let at = 0;
  const take = (length: number) => {
    at += length;
    return body.subarray(at - length, at);
  };
  const number = () => take(4).readUInt32LE();
  while (at < body.length) {
    const table = take(number()).toString();
    const id = take(number()).toString();
    const length = number();
    changes.push({ table, id, bytes: length === GONE ? undefined : new Uint8Array(take(length)) });
  }
  return changes;
}

/** Where a frame at `at` would end by what it says itself; 0 when none can begin there. */
function endAt(bytes: Buffer, at: number): number {
  if (at + HEAD + LEAST > bytes.length) return 0;
  const length = bytes.readUInt32LE(at);
  return length < LEAST ? 0 : at + HEAD + length;
}

const isWhole = (bytes: Buffer, at: number, end: number) =>
  end > 0 &&
  end <= bytes.length &&
  crc32(bytes.subarray(at + HEAD, end)) === bytes.readUInt32LE(at + 4);

/** The next whole frame after a damaged one; none when nothing more can be read. */
function nextWhole(bytes: Buffer, from: number): number | undefined {
  for (let at = from; at + HEAD + LEAST <= bytes.length; at++) {
    const end = endAt(bytes, at);
    if (!end || end > bytes.length) continue;
    // A frame begins with a table's name. Where none stands, its bytes need not be summed up.
    const name = bytes.readUInt32LE(at + HEAD);
    if (
      name === 0 ||
      name > 40 ||
      !/^[a-z ]+$/.test(bytes.toString("latin1", at + 12, at + 12 + name))
    )
      continue;
    if (isWhole(bytes, at, end)) return at;
  }
  return undefined;
}

/**
 * Reads every whole frame. What a crash left half written at the end is no damage: nobody was told
 * that it was kept. `size` is where the readable part ends.
 */
export function readFrames(bytes: Buffer): {
  changes: Kept[][];
  isDamaged: boolean;
  size: number;
} {
  const changes: Kept[][] = [];
  let isDamaged = false;
  let at = 0;
  while (at < bytes.length) {
    const end = endAt(bytes, at);
    if (isWhole(bytes, at, end)) {
      changes.push(decode(bytes.subarray(at + HEAD, end)));
      at = end;
      continue;
    }
    const next = nextWhole(bytes, at + 1);
    if (next === undefined) {
      isDamaged ||= end > 0 && end <= bytes.length;
      break;
    }
    isDamaged = true;
    at = next;
  }
  isDamaged ||= changes.length === 0 && bytes.length > 0;
  return { changes, isDamaged, size: at };
}
