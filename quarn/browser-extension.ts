// The browser starts this program for the extension, and exchanges messages with it over its
// standard input and output: four bytes of length, then JSON.
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { call, userData } from "./connection";

const LARGEST = 1024 * 1024;

/** The browsers by what their programs are called; the first that fits counts. */
const BROWSERS: readonly (readonly [RegExp, string])[] = [
  [/brave/i, "Brave"],
  [/edge/i, "Edge"],
  [/vivaldi/i, "Vivaldi"],
  [/\barc\b/i, "Arc"],
  [/chromium/i, "Chromium"],
  [/chrome.*canary/i, "Chrome Canary"],
  [/chrome.*beta/i, "Chrome Beta"],
];

interface Message {
  /** The extension's version: every message says it. */
  version?: string;
  /** An Onshape part to bring into the library. */
  bring?: Record<string, string>;
}

function browser(): string {
  const about = ["-o", "command=", "-p", String(process.ppid)];
  const program = execFileSync("ps", about, { encoding: "utf8" });
  return BROWSERS.find(([pattern]) => pattern.test(program))?.[1] ?? "Chrome";
}

/** The application shows when the extension was last heard of. */
function noteContact(version: string): void {
  const path = join(userData(), "browser-extension-seen.json");
  let seen = {};
  try {
    seen = JSON.parse(readFileSync(path, "utf8"));
  } catch {
    // There was no contact yet.
  }
  const next = { ...seen, [browser()]: { version, at: Date.now() } };
  writeFileSync(`${path}.new`, JSON.stringify(next), { mode: 0o600 });
  renameSync(`${path}.new`, path);
}

async function answer({ version, bring }: Message): Promise<object> {
  try {
    if (version) noteContact(version);
  } catch (error) {
    // Nothing that is brought depends on it.
    console.error(`the extension's contact could not be noted: ${error}`);
  }
  if (!bring) return { ok: true };
  const parts = [{ onshape: bring, copies: 1 }];
  await call("LibraryService/BringParts", { parts, requestId: randomUUID() });
  return { ok: true };
}

function send(message: object): void {
  const body = Buffer.from(JSON.stringify(message));
  const length = Buffer.alloc(4);
  length.writeUInt32LE(body.length);
  process.stdout.write(Buffer.concat([length, body]));
}

export async function serveExtension(): Promise<void> {
  let waiting = Buffer.alloc(0);
  for await (const chunk of process.stdin) {
    waiting = Buffer.concat([waiting, chunk]);
    while (waiting.length >= 4) {
      const end = 4 + waiting.readUInt32LE();
      if (end > LARGEST) throw new Error("the browser sent too long a message");
      if (waiting.length < end) break;
      const text = waiting.subarray(4, end).toString();
      waiting = waiting.subarray(end);
      try {
        send(await answer(JSON.parse(text)));
      } catch (error) {
        send({ error: error instanceof Error ? error.message : String(error) });
      }
    }
  }
}
