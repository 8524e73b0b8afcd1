import type { ChildProcess } from "node:child_process";
import { readFile } from "node:fs/promises";
import { createInterface } from "node:readline";
import { userFile } from "../installation";
import { objectIn, textOf } from "../json";
import { KeptProgram } from "../kept-program";
import { programLog } from "../logs";
import { clock } from "../surroundings";
import { startBinary } from "./binary";

/** Where the host serves, and the token that opens it. */
export interface Announcement {
  server: string;
  token: string;
}

/** How long calls wait for a program that has started and says nothing. */
const PATIENCE = 10_000;

let ready: (announcement: Announcement) => unknown = () => {};
let starting = Promise.resolve();

/** Settles once the program that is starting can be called, has ended, or takes too long. */
export const hostStarted = () => starting;

const log = () => programLog("host.log");

const host = new KeptProgram(launch, (error) => {
  log().write(`quarn host could not be started: ${error}\n`);
});

/** Has this computer be a quarn. `announced` is called at every start of the program. */
export function startHost(announced: typeof ready) {
  ready = announced;
  if (!host.runs()) host.start();
}

export const stopHost = () => host.stop();
export const hostRuns = () => host.runs();

function launch(): ChildProcess | undefined {
  const child = startBinary(["host", "-data", userFile("host"), "-with-app"], log);
  if (!child?.stdout) return child;
  let started = () => {};
  starting = new Promise((done) => {
    started = done;
    clock.setTimeout(done, PATIENCE).unref();
  });
  createInterface({ input: child.stdout }).on("line", (line) => {
    const server = announcedIn(line);
    if (server) void announce(child, server).finally(started);
  });
  child.once("exit", (code) => {
    started();
    log().write(`quarn host exited (${code})\n`);
  });
  return child;
}

/** The address a line of the host's output announces, if any. */
export const announcedIn = (line: string) => textOf(objectIn(line)?.server);

async function announce(child: ChildProcess, server: string) {
  const token = await readFile(userFile("host", "app.token"), "utf8").catch(() => "");
  // While the token was read, this host may have been told to end.
  if (token.trim() && host.runs(child)) await ready({ server, token: token.trim() });
}
