import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

type Entry = { files: Record<string, Entry> } | { size: number; offset: string };

/**
 * Unpacks an application's archive, which Electron reads as a folder with the same name. Neither Node
 * nor Chromium can do that.
 */
export function unpack(archive: string, to: string): void {
  const content = readFileSync(archive);
  const [headerSize, textSize] = [content.readUInt32LE(4), content.readUInt32LE(12)];
  const write = (entry: Entry, path: string) => {
    if ("files" in entry) {
      mkdirSync(path, { recursive: true });
      for (const [name, inside] of Object.entries(entry.files)) write(inside, join(path, name));
    } else {
      const start = 8 + headerSize + Number(entry.offset);
      writeFileSync(path, content.subarray(start, start + entry.size));
    }
  };
  rmSync(to, { recursive: true, force: true });
  write(JSON.parse(content.toString("utf8", 16, 16 + textSize)), to);
}
