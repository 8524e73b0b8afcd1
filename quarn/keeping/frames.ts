import { crc32 } from "node:zlib";
import { type Pieces, piecesOf } from "./pieces";

/** One record as it is kept: its table, its id, and its bytes, or none once it is deleted. */
export interface Kept {
  table: string;
  id: string;
  bytes: Uint8Array | undefined;
  /** Is told where its bytes lie, each time they are written. */
  placed?: ((at: number) => void) | undefined;
}

/** The same where it was found. */
export interface Found extends Kept {
  /** Where its bytes lie. Those of a bundle are read only when somebody asks for them. */
  at: number;
  length: number;
}

/** Whole frames of one table, whose name is its id: read once that table is asked for. */
export const BUNDLE = "bundle";

/** A frame's length and checksum, each in four bytes. */
const HEAD = 8;
/** The lengths of a change's table, id and bytes. */
const LEAST = 12;
const GONE = 0xffffffff;
const LONGEST_NAME = 40;

/** Where the bytes of a frame's only change begin in it. */
export const startIn = ({ table, id }: Pick<Kept, "table" | "id">) =>
  HEAD + LEAST + Buffer.byteLength(table) + Buffer.byteLength(id);

/** Writes changes as one frame, which is read whole or not at all. */
export function encode(kept: readonly Kept[]): Buffer {
  // Some are read for that.
  const changes = kept.map(({ table, id, bytes }) => ({ table, id, bytes }));
  const sizeOf = ({ table, id, bytes }: Kept) =>
    LEAST + Buffer.byteLength(table) + Buffer.byteLength(id) + (bytes?.length ?? 0);
  const frame = Buffer.allocUnsafe(changes.reduce((size, one) => size + sizeOf(one), HEAD));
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

/** Tells where the bytes of changes lie in their frame, which lies at `at`. */
export function tellPlaces(changes: readonly Kept[], at: number): void {
  let next = at + HEAD;
  for (const change of changes) {
    const start = next + startIn(change) - HEAD;
    next = start + (change.bytes?.length ?? 0);
    change.placed?.(start);
  }
}

/** The changes in a whole frame, which lies at `at`. */
function decode(frame: Buffer, at: number): Found[] {
  const changes: Found[] = [];
  let next = HEAD;
  const text = () => {
    const start = next + 4;
    next = start + frame.readUInt32LE(next);
    return frame.toString("utf8", start, next);
  };
  while (next < frame.length) {
    const table = text();
    const id = text();
    const written = frame.readUInt32LE(next);
    const length = written === GONE ? 0 : written;
    next += 4;
    // Views of the whole, since thousands of copies take their time.
    const own = new Uint8Array(frame.buffer, frame.byteOffset + next, length);
    changes.push({ table, id, at: at + next, length, bytes: written === GONE ? undefined : own });
    next += length;
  }
  return changes;
}

/** Wraps frames of one table into one, which is skipped as a whole. */
export const bundle = (table: string, frames: Buffer[]): Buffer =>
  encode([{ table: BUNDLE, id: table, bytes: Buffer.concat(frames) }]);

/**
 * What stands in a bundle, whose whole frame this is and whose bytes begin at `start`: in a damaged one,
 * what can still be read. Its changes lie where they do in those bytes.
 */
export function unbundle(frame: Buffer, start: number): { changes: Found[]; isDamaged: boolean } {
  const inside = frame.subarray(start);
  if (!isWhole(piecesOf(frame), 0, frame.length))
    return { ...readFrames(piecesOf(inside)), isDamaged: true };
  const changes: Found[] = [];
  for (let at = 0; at < inside.length; ) {
    const end = at + HEAD + inside.readUInt32LE(at);
    for (const change of decode(inside.subarray(at, end), at)) changes.push(change);
    at = end;
  }
  return { changes, isDamaged: false };
}

/** Where a frame at `at` would end by what it says itself; 0 when none can begin there. */
function endAt(pieces: Pieces, at: number): number {
  if (at + HEAD + LEAST > pieces.size) return 0;
  const length = pieces.read(at, 4).readUInt32LE(0);
  return length < LEAST ? 0 : at + HEAD + length;
}

function isWhole(pieces: Pieces, at: number, end: number): boolean {
  if (end === 0 || end > pieces.size) return false;
  const frame = pieces.read(at, end - at);
  return crc32(frame.subarray(HEAD)) === frame.readUInt32LE(4);
}

/** The bundle that a frame holds by all that it says of itself: its table's name stands there twice. */
function bundleAt(pieces: Pieces, at: number, end: number): Found | undefined {
  const head = pieces.read(at, HEAD + LEAST + BUNDLE.length + LONGEST_NAME);
  const textAt = (from: number) => {
    const length = head.length < from + 4 ? 0 : head.readUInt32LE(from);
    return length > LONGEST_NAME ? "" : head.toString("utf8", from + 4, from + 4 + length);
  };
  if (end > pieces.size || textAt(HEAD) !== BUNDLE) return undefined;
  const id = textAt(HEAD + 4 + BUNDLE.length);
  const start = startIn({ table: BUNDLE, id });
  const length = end - at - start;
  if (!id || length < HEAD + LEAST || head.readUInt32LE(start - 4) !== length) return undefined;
  const first = pieces.read(at + start + HEAD, 4 + LONGEST_NAME);
  const isNamed = first.toString("utf8", 4, 4 + first.readUInt32LE(0)) === id;
  return isNamed ? { table: BUNDLE, id, at: at + start, length, bytes: undefined } : undefined;
}

/** So many bytes are searched at once. */
const SEARCHED = 2 ** 20;

/** The next whole frame after a damaged one; none when nothing more can be read. */
function nextWhole(pieces: Pieces, from: number): number | undefined {
  const most = HEAD + 4 + LONGEST_NAME;
  for (let start = from; start + HEAD + LEAST <= pieces.size; start += SEARCHED) {
    // With enough of what follows to tell whether a frame begins at the last of them.
    const piece = pieces.read(start, SEARCHED + most);
    for (let i = 0; i < SEARCHED && i + HEAD + LEAST <= piece.length; i++) {
      const length = piece.readUInt32LE(i);
      const end = start + i + HEAD + length;
      if (length < LEAST || end > pieces.size) continue;
      // A frame begins with a table's name. Where none stands, its bytes need not be summed up.
      const name = piece.readUInt32LE(i + HEAD);
      if (name === 0 || name > LONGEST_NAME) continue;
      if (!/^[a-z ]+$/.test(piece.toString("latin1", i + 12, i + 12 + name))) continue;
      if (isWhole(pieces, start + i, end)) return start + i;
    }
  }
  return undefined;
}

/**
 * Finds every whole frame, and in a damaged bundle those that still are. What a crash left half written
 * at the end is no damage: nobody was told that it was kept. `size` is where the readable part ends.
 */
export function readFrames(pieces: Pieces): {
  changes: Found[];
  isDamaged: boolean;
  size: number;
} {
  const changes: Found[] = [];
  let isDamaged = false;
  let at = 0;
  while (at < pieces.size) {
    const end = endAt(pieces, at);
    const bundle = end > 0 && bundleAt(pieces, at, end);
    if (bundle) changes.push(bundle);
    else if (isWhole(pieces, at, end))
      for (const change of decode(pieces.read(at, end - at), at)) changes.push(change);
    else {
      const next = nextWhole(pieces, at + 1);
      if (next === undefined) {
        isDamaged ||= end > 0 && end <= pieces.size;
        break;
      }
      isDamaged = true;
      at = next;
      continue;
    }
    at = end;
  }
  isDamaged ||= changes.length === 0 && pieces.size > 0;
  return { changes, isDamaged, size: at };
}
