import { crc32 } from "node:zlib";

/** One record as it is kept: its table, its id, and its bytes, or none once it is deleted. */
export interface Kept {
  table: string;
  id: string;
  bytes: Uint8Array | undefined;
}

/** Whole frames of one table, whose name is its id: read once that table is asked for. */
export const BUNDLE = "bundle";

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

function decode(bytes: Buffer, from: number, end: number, changes: Kept[]): void {
  let at = from;
  const text = () => {
    const start = at + 4;
    at = start + bytes.readUInt32LE(at);
    return bytes.toString("utf8", start, at);
  };
  while (at < end) {
    const table = text();
    const id = text();
    const length = bytes.readUInt32LE(at);
    at += 4;
    if (length === GONE) {
      changes.push({ table, id, bytes: undefined });
    } else {
      // Views of the whole, since thousands of copies take their time.
      const own = new Uint8Array(bytes.buffer, bytes.byteOffset + at, length);
      changes.push({ table, id, bytes: own });
      at += length;
    }
  }
}

/** Wraps frames of one table into one, which is checked and skipped as a whole. */
export const bundle = (table: string, frames: Buffer[]): Buffer =>
  encode([{ table: BUNDLE, id: table, bytes: Buffer.concat(frames) }]);

/** What stands in a bundle, which was checked already. */
export function unbundle({ buffer, byteOffset, length }: Uint8Array): Kept[] {
  const bytes = Buffer.from(buffer, byteOffset, length);
  const changes: Kept[] = [];
  for (let at = 0; at < length; ) {
    const end = at + HEAD + bytes.readUInt32LE(at);
    decode(bytes, at + HEAD, end, changes);
    at = end;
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
 * Reads every whole frame; of a damaged bundle, those in it that still are. What a crash left half
 * written at the end is no damage: nobody was told that it was kept. `size` is where the readable part
 * ends.
 */
export function readFrames(bytes: Buffer): { changes: Kept[]; isDamaged: boolean; size: number } {
  const changes: Kept[] = [];
  let isDamaged = false;
  let at = 0;
  while (at < bytes.length) {
    const end = endAt(bytes, at);
    if (isWhole(bytes, at, end)) {
      decode(bytes, at + HEAD, end, changes);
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
