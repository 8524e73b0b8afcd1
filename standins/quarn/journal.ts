import {
  closeSync,
  existsSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  renameSync,
  writeSync,
} from "node:fs";
import { crc32 } from "node:zlib";

/** One record as it is kept: its table, its id, and its bytes, or none once it is deleted. */
export interface Kept {
  table: string;
  id: string;
  bytes: Uint8Array | undefined;
}

const HEAD = 8;
const GONE = 0xffffffff;

function encode(changes: Kept[]): Buffer {
  const sizeOf = ({ table, id, bytes }: Kept) =>
    12 + Buffer.byteLength(table) + Buffer.byteLength(id) + (bytes?.length ?? 0);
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

/** Writes all of it: a single write may take less. */
function write(file: number, bytes: Uint8Array): void {
  let at = 0;
  while (at < bytes.length) at += writeSync(file, bytes, at);
}

/**
 * A file to which every change is appended as one checked frame, so that after a crash each change
 * is there whole or not at all. Now and then it is written anew with only what still holds.
 */
export class Journal {
  readonly #path: string;
  #file: number;
  #size: number;
  /** The size at which it is worth writing anew. */
  #limit = 0;

  private constructor(path: string, file: number, size: number) {
    this.#path = path;
    this.#file = file;
    this.#size = size;
  }

  static open(path: string): { journal: Journal; changes: Kept[][] } {
    const changes: Kept[][] = [];
    const bytes = existsSync(path) ? readFileSync(path) : Buffer.alloc(0);
    let size = 0;
    while (size + HEAD <= bytes.length) {
      const end = size + HEAD + bytes.readUInt32LE(size);
      const body = bytes.subarray(size + HEAD, end);
      if (end > bytes.length || crc32(body) !== bytes.readUInt32LE(size + 4)) break;
      changes.push(decode(body));
      size = end;
    }
    const file = openSync(path, "a", 0o600);
    // What a crash left half written.
    if (size < bytes.length) ftruncateSync(file, size);
    return { journal: new Journal(path, file, size), changes };
  }

  append(changes: Kept[]): void {
    const frame = encode(changes);
    try {
      write(this.#file, frame);
    } catch (error) {
      // Later frames must not follow a torn one.
      ftruncateSync(this.#file, this.#size);
      throw error;
    }
    this.#size += frame.length;
  }

  /** Whether most of the file tells of what no longer holds. */
  get isStale(): boolean {
    return this.#size > this.#limit;
  }

  rewrite(everything: Iterable<Kept>): void {
    const fresh = `${this.#path}.new`;
    const file = openSync(fresh, "w", 0o600);
    let size = 0;
    let batch: Kept[] = [];
    const flush = () => {
      const frame = encode(batch);
      write(file, frame);
      size += frame.length;
      batch = [];
    };
    for (const kept of everything) if (batch.push(kept) === 1000) flush();
    if (batch.length) flush();
    fsyncSync(file);
    closeSync(file);
    // Some systems rename nothing onto a file that is open.
    closeSync(this.#file);
    try {
      renameSync(fresh, this.#path);
      this.#size = size;
    } finally {
      this.#file = openSync(this.#path, "a", 0o600);
    }
    this.#limit = 2 * size + 16 * 1024 * 1024;
  }

  close(): void {
    closeSync(this.#file);
    // Another file may get this number next.
    this.#file = -1;
  }
}
