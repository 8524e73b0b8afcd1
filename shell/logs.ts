import { createWriteStream, mkdirSync, statSync, type WriteStream } from "node:fs";
import { mkdir, stat, writeFile } from "node:fs/promises";
import { inTurn } from "./files";
import { userFile } from "./installation";
import { clock } from "./surroundings";

const LARGEST = 5 * 1024 * 1024;

const open = new Map<string, WriteStream>();

/** A log of what another program says. It stays open for the run; grown too large, it starts anew. */
export function programLog(name: string): WriteStream {
  const known = open.get(name);
  if (known) return known;
  mkdirSync(userFile("logs"), { recursive: true });
  const file = userFile("logs", name);
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  const log = createWriteStream(file, { flags: size > LARGEST ? "w" : "a" });
  log.on("error", () => {}); // With a full disk the program goes on without its log.
  open.set(name, log);
  return log;
}

/** Adds a sentence with its time to a log; one grown too large starts anew with it. */
export function logLine(name: string, sentence: string) {
  const file = userFile("logs", name);
  const line = `${new Date(clock.now()).toISOString()} ${sentence}\n`;
  inTurn(async () => {
    await mkdir(userFile("logs"), { recursive: true });
    const size = await stat(file).then(
      (found) => found.size,
      () => 0,
    );
    await writeFile(file, line, { flag: size > LARGEST ? "w" : "a" });
  }).catch(() => {});
}
