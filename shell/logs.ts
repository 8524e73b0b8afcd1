import { createWriteStream, mkdirSync, statSync, type WriteStream } from "node:fs";
import { userFile } from "./installation";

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
