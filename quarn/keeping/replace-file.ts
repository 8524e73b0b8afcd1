import { renameSync, writeFileSync } from "node:fs";

/** Writes a small file that only its owner can read: it is there whole or as it was. */
export function replaceFile(path: string, text: string): void {
  writeFileSync(`${path}.new`, text, { mode: 0o600, flush: true });
  renameSync(`${path}.new`, path);
}
