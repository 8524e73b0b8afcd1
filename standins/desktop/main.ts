import { spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import Module, { createRequire } from "node:module";
import { dirname, join, resolve } from "node:path";
import { HOST, OnshapeSite } from "../onshape/site";
import { app } from "./app";
import { unpack } from "./archive";
import { running, startChromium } from "./chromium";
import { decode, encode } from "./clone";
import { openControl } from "./control";
import { desk, surroundings } from "./desk";
import { electron } from "./electron";
import { findChromium } from "./find-chromium";
import { type Launch, takeFolder } from "./instance";
import { cutOff, endWithUs, followStarted } from "./keeper";
import { openNetwork, play } from "./network";
import { readOptions } from "./options";
import { serverOf, windowsDrawn } from "./readiness";
import { openLoopback, schemesAreFixed } from "./scheme";
import { keepSessions } from "./session";
import { electronUpdater } from "./updater";
import { BrowserWindow } from "./window";

/** How long a signal leaves the application to end by itself. */
const END_MS = 3000;

const sources = resolve(__dirname, "../..");

/** Ends with one sentence instead of a trace. */
function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

/** Loads the shell as Electron would: its imports find our answers, its launch our surroundings. */
function loadShell(launch: string[]): void {
  const { root, resources } = desk;
  process.argv = [process.execPath, ...(root === sources ? [root] : []), ...launch];
  Object.defineProperty(process, "resourcesPath", { value: resources });
  (globalThis as Record<symbol, unknown>)[Symbol.for("quarn.surroundings")] = surroundings;
  const answers: Record<string, unknown> = { electron, "electron-updater": electronUpdater };
  const loader = Module as unknown as { _load(name: string, ...rest: unknown[]): unknown };
  const load = loader._load;
  loader._load = (name, ...rest) => answers[name] ?? load.call(loader, name, ...rest);
  createRequire(join(root, "package.json"))("./build/shell/main.cjs");
}

/** Starts another process like this one, which does not end with it. */
function startAgain(args: string[]): void {
  const command = [process.execPath, __filename, ...args.filter((one) => one !== sources)];
  spawnSync("sh", ["-c", '"$@" &', "sh", ...command], { stdio: "inherit" });
}

async function main(): Promise<void> {
  const options = readOptions(process.argv.slice(2), sources);
  const { archive, data, drive, headless, dark, launch } = options;
  const root = archive ? join(data, "app.asar") : sources;
  const resources = archive ? dirname(archive) : join(sources, "resources");
  Object.assign(desk, { root, resources, data, drive, headless, dark });
  surroundings.platform = options.platform;
  if (options.installed) surroundings.packaged = true;

  const later = ({ args, folder, data }: Launch) =>
    app.whenReady().then(() => app.emit("second-instance", {}, args, folder, decode(data)));
  const folder = await takeFolder(data, later);
  if ("hand" in folder) {
    console.error("quarn runs already, and was handed what this start was given.");
    let handed = Promise.resolve(true);
    app.lock = (added) => {
      handed = folder.hand({ args: process.argv, folder: process.cwd(), data: encode(added) });
      return false;
    };
    app.end = async (code) => {
      // The other one may have ended since.
      if (!(await handed)) startAgain([...options.own, ...launch]);
      process.exit(code);
    };
    loadShell(launch);
    return;
  }

  if (archive) unpack(archive, root);
  const program = findChromium();
  if (!program) {
    folder.leave();
    fail("quarn needs Chromium or Chrome here. Install one, or name it in QUARN_BROWSER.");
  }
  process.on("exit", () => {
    folder.leave();
    // Windows ends with a program all that it has started.
    if (surroundings.platform === "win32") cutOff();
    for (const launch of app.again) startAgain([...options.own, ...launch]);
  });
  app.end = async (code) => {
    await keepSessions().catch(() => {});
    await running.then(({ profile }) => profile.close()).catch(() => {});
    process.exit(code);
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      app.quit();
      // Asked from outside, it ends even when a window stays open.
      setTimeout(() => BrowserWindow.getAllWindows().length && app.exit(1), END_MS).unref();
    });
  }

  // As Electron does.
  process.on("unhandledRejection", (reason) => console.error("Unhandled rejection:", reason));
  endWithUs();
  followStarted();
  const secret = randomBytes(16).toString("hex");
  process.env.QUARN_SIMULATION_SECRET = secret;
  await Promise.all([openLoopback(), openNetwork()]);
  const onshape = new OnshapeSite();
  play(HOST, () => onshape.open());
  for (const [host, port] of options.hosts) play(host, async () => port);
  // Standard output is for the one line that a driving program reads.
  if (drive) console.log = console.info = console.error;
  loadShell(launch);
  schemesAreFixed();
  const { profile, address } = await startChromium(
    program,
    join(data, "browser"),
    options,
    app.switches,
  );
  profile.on("close", () => {
    if (!app.isQuitting()) fail("Chromium has ended, and quarn with it.");
  });
  app.becomeReady();

  if (!drive) return;
  const desktop = await openControl(secret);
  const server = await serverOf(data);
  await windowsDrawn(data);
  process.stdout.write(`${JSON.stringify({ browser: address, desktop, server, secret })}\n`);
}

main().catch((error: Error) =>
  // What is thrown on purpose is a sentence for whoever started it; a fault shows its trace.
  fail(error.constructor === Error ? error.message : String(error.stack)),
);
