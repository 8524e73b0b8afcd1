import { randomBytes } from "node:crypto";
import { renameSync, writeFileSync } from "node:fs";
import Module from "node:module";
import { join } from "node:path";
import * as electron from "electron";
import { openControl } from "./control";
import { computer, surroundings } from "./desk";
import { answerDialogs } from "./dialogs";
import { stayHere } from "./network";
import { serverOf, tokenIn, windowsDrawn } from "./readiness";
import { ClickableTray, holdBackFromSystem } from "./system";
import { updater } from "./updater";

const { app, nativeTheme } = electron;

/** Where an application that can be driven says so, in its data folder. */
export interface Driven {
  process: number;
  /** Where it is told what the person and the system do. */
  desktop: string;
  /** Its quarn; empty where there is none yet. */
  server: string;
  secret: string;
}

/** Has the application find some of ours where it looks for Electron's. */
function replaceModules() {
  const answers: Record<string, unknown> = {
    electron: Object.create(electron, { Tray: { value: ClickableTray } }),
    "electron-updater": { autoUpdater: updater },
  };
  const loader = Module as unknown as { _load(name: string, ...rest: unknown[]): unknown };
  const load = loader._load;
  loader._load = (name, ...rest) => answers[name] ?? load.call(loader, name, ...rest);
}

const tokenAtStart = tokenIn(app.getPath("userData"));

async function tellReady() {
  // A later launch has handed over what it was given, and ends.
  if (!app.hasSingleInstanceLock()) return;
  const data = app.getPath("userData");
  const secret = process.env.QUARN_SIMULATION_SECRET ?? "";
  const desktop = await openControl(secret);
  const server = await serverOf(data);
  await windowsDrawn(data, tokenAtStart);
  const driven: Driven = { process: process.pid, desktop, server, secret };
  const file = join(data, "driven.json");
  writeFileSync(`${file}.new`, JSON.stringify(driven), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}

Reflect.set(globalThis, Symbol.for("quarn.surroundings"), surroundings);
process.env.QUARN_SIMULATION_SECRET ??= randomBytes(16).toString("hex");
stayHere();
answerDialogs();
holdBackFromSystem();
replaceModules();
nativeTheme.themeSource = computer.dark ? "dark" : "light";
void app.whenReady().then(tellReady);
