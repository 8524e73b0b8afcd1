import type { ChildProcess } from "node:child_process";
import { createInterface } from "node:readline";
import { textIn } from "../files";
import { userFile } from "../installation";
import { objectIn, textOf } from "../json";
import { KeptProgram } from "../kept-program";
import { log } from "../logs";
import { clock } from "../surroundings";
import { startBinary } from "./binary";

/** Where the host serves, and the token that opens it. */
export interface Announcement {
  server: string;
  token: string;
}

/** How long calls wait for a program that has started and says nothing. */
const PATIENCE = 10_000;

const REPAIR = "Install quarn anew, or use another computer's quarn.";

let ready: (announcement: Announcement) => unknown = () => {};
let starting = Promise.resolve();
let settle = () => {};

/**
 * Settles once the program that is starting can be called, has ended, or takes too long. One that
 * ended by itself after it had served is about to start again.
 */
export const hostStarted = () => starting;

function awaitStart() {
  // Whoever has waited since the last one ended goes on waiting.
  const before = settle;
  starting = new Promise((done) => {
    settle = () => {
      settle = () => {};
      before();
      done();
    };
    clock.setTimeout(done, PATIENCE).unref();
  });
}

const note = (text: string | Uint8Array) => log("host.log", text);

/** As much of what a program said last is kept, in characters. */
const LAST_WORDS = 400;

let trouble = "";

/** Why the program does not serve, in sentences; empty while nothing is known to be wrong. */
export const hostTrouble = () => trouble;

const host = new KeptProgram(launch, (error) => {
  note(`quarn host could not be started: ${error}\n`);
  trouble = `Its program could not be started: ${textOf(Object(error).message) || error}. ${REPAIR}`;
});

/** Has this computer be a quarn. `announced` is called at every start of the program. */
export function startHost(announced: typeof ready) {
  ready = announced;
  if (host.runs()) return;
  trouble = "";
  host.start();
}

export function stopHost(): Promise<void> {
  settle();
  return host.stop();
}

export const hostRuns = () => host.runs();

function launch(): ChildProcess | undefined {
  const child = startBinary(["host", "-data", userFile("host"), "-with-app"], note);
  if (!child) trouble = `Its program is missing: a virus scanner may have taken it. ${REPAIR}`;
  if (!child?.stdout) return child;
  let said = "";
  child.stderr?.on("data", (text) => {
    said = `${said}${text}`.slice(-LAST_WORDS);
  });
  let hasServed = false;
  awaitStart();
  createInterface({ input: child.stdout }).on("line", (line) => {
    const server = announcedIn(line);
    if (!server) return;
    hasServed = true;
    void announce(child, server).finally(() => settle());
  });
  child.once("exit", (code) => {
    settle();
    note(`quarn host exited (${code})\n`);
    // It was told to.
    if (!host.runs(child)) return;
    if (hasServed) awaitStart();
    const why = said.trim().split("\n").at(-1)?.replace(/\.$/, "");
    trouble = `Its program ended by itself${why ? `: ${why}` : ` (${code})`}. It is tried again and again.`;
  });
  return child;
}

/** The address a line of the host's output announces, if any. */
export const announcedIn = (line: string) => textOf(objectIn(line)?.server);

async function announce(child: ChildProcess, server: string) {
  const token = textIn(userFile("host", "app.token")).trim();
  // It may have been told to end since it said so.
  if (!token || !host.runs(child)) return;
  trouble = "";
  await ready({ server, token });
}
