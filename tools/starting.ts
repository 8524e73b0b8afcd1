import type { ChildProcess } from "node:child_process";
import { appendFileSync, statSync } from "node:fs";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";

/** A program that fails this soon never came up. */
const AT_ONCE_MS = 5000;

/** A line of Chromium's, with its process, the time and a place in its code; or one of its stack. */
const CHROMIUM = /^\[[\d:]+\/[\d.]+:[A-Z]+:|^#\d+ 0x/;

/** So much of them is kept. */
const LARGEST = 5_000_000;

/** Shows what a program says, but for what only the authors of Chromium can use: that goes to a file. */
export function sift(said: Readable, file: string): void {
  createInterface({ input: said }).on("line", (line) => {
    if (!CHROMIUM.test(line)) console.error(line);
    else if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) < LARGEST)
      appendFileSync(file, `${line}\n`);
  });
}

/** One way to start the application. */
export interface Way {
  start(): ChildProcess | Promise<ChildProcess>;
  /** Said when the way before it failed. */
  instead?: string;
}

/** How a program ended, or why it never began. */
interface End {
  code: number | null;
  signal: NodeJS.Signals | null;
  error?: Error;
}

const ended = (child: ChildProcess) =>
  new Promise<End>((done) => {
    child.once("error", (error) => done({ code: 1, signal: null, error }));
    child.once("exit", (code, signal) => done({ code, signal }));
  });

/** Runs a program to its end, by the first way on which it comes up for as long as that `isWanted`. */
export async function run(
  ways: Way[],
  isWanted: () => boolean,
  started: (child: ChildProcess) => void,
): Promise<End> {
  let end: End = { code: 1, signal: null };
  for (const [at, way] of ways.entries()) {
    if (at > 0 && way.instead) console.error(way.instead);
    const child = await way.start();
    const since = Date.now();
    started(child);
    end = await ended(child);
    if (end.code === 0 || !isWanted() || Date.now() - since > AT_ONCE_MS) break;
  }
  return end;
}
