import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  openSync,
  readSync,
  statSync,
  writeSync,
} from "node:fs";
import { encode, readFrames } from "./frames";
import { piecesOf } from "./pieces";

/** Always as long, so that each note takes the place of the one before. */
const written = (size: number) =>
  encode([{ table: "size", id: String(size).padStart(16, "0"), bytes: undefined }]);

/** How much of a file is safe on the disk, noted beside it: no file can tell that its end is missing. */
export class SafeSize {
  readonly #file: number;

  constructor(path: string) {
    this.#file = openSync(path, constants.O_RDWR | constants.O_CREAT, 0o600);
  }

  /** 0 when nothing is known. */
  read(): number {
    const bytes = written(0);
    const length = readSync(this.#file, bytes, 0, bytes.length, 0);
    return Number(readFrames(piecesOf(bytes.subarray(0, length))).changes[0]?.id ?? 0);
  }

  /** Whether the file was changed since by somebody who notes no sizes: a person put back a copy of it. */
  isOlderThan(path: string): boolean {
    return fstatSync(this.#file).mtimeMs < statSync(path).ctimeMs;
  }

  note(size: number): void {
    const bytes = written(size);
    writeSync(this.#file, bytes, 0, bytes.length, 0);
  }

  /** The file is about to be another, which may be shorter: that must never pass for damage. */
  forget(): void {
    this.note(0);
    fsyncSync(this.#file);
  }

  close(): void {
    closeSync(this.#file);
  }
}
