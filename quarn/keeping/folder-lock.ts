import { createHash } from "node:crypto";
import { once } from "node:events";
import { closeSync, constants, openSync, statSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";

/** A program that was told to end is given this long. */
const PATIENCE_MS = 15_000;
const AGAIN_MS = 100;

/** macOS: nobody else may open the file so, until it is closed. */
const EXCLUSIVE = 0x20;

type Release = () => void;

/** Holds the file itself; nothing when somebody else does. */
function lockFile(path: string): Release | undefined {
  try {
    const how = constants.O_RDWR | constants.O_CREAT | constants.O_NONBLOCK | EXCLUSIVE;
    const file = openSync(path, how, 0o600);
    return () => closeSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EAGAIN") return undefined;
    throw error;
  }
}

/** Holds a name that only one program on this computer can have, and that is in no folder. */
async function lockName(folder: string): Promise<Release | undefined> {
  // The same folder by whatever path.
  const { dev, ino } = statSync(folder, { bigint: true });
  const name = `quarn-${createHash("sha256").update(`${dev} ${ino}`).digest("hex").slice(0, 32)}`;
  const holder = createServer((asking) => asking.destroy()).unref();
  holder.listen(process.platform === "win32" ? `\\\\.\\pipe\\${name}` : `\0${name}`);
  try {
    await once(holder, "listening");
    return () => holder.close();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return undefined;
    throw error;
  }
}

/**
 * Holds a folder, so that no second program works on the same data. The system itself lets go of it
 * when this one ends, however it ends.
 */
export async function holdFolder(folder: string, patience = PATIENCE_MS): Promise<Release> {
  const giveUp = Date.now() + patience;
  for (;;) {
    const isMac = process.platform === "darwin";
    const release = isMac ? lockFile(join(folder, "lock")) : await lockName(folder);
    if (release) return release;
    if (Date.now() > giveUp)
      throw new Error(`Another quarn already works on the data in ${folder}`);
    await setTimeout(AGAIN_MS);
  }
}
