import { mkdir, stat, writeFile } from "node:fs/promises";
import { userFile } from "./installation";
import { clock } from "./surroundings";

const LARGEST = 5 * 1024 * 1024;

let last = Promise.resolve();

/** Adds to a log; one grown too large starts anew with that. */
export function log(name: string, text: string | Uint8Array) {
  last = last
    .then(async () => {
      await mkdir(userFile("logs"), { recursive: true });
      const file = userFile("logs", name);
      const size = await stat(file).then(
        (found) => found.size,
        () => 0,
      );
      await writeFile(file, text, { flag: size > LARGEST ? "w" : "a" });
    })
    // With a full disk all goes on without its logs.
    .catch(() => {});
}

/** Adds a sentence with its time. */
export const logLine = (name: string, sentence: string) =>
  log(name, `${new Date(clock.now()).toISOString()} ${sentence}\n`);
