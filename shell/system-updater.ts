import { createRequire } from "node:module";
import type { AppUpdater } from "electron-updater";

/** The updater of this kind of build. It takes a while to load, so not before it is needed. */
export const systemUpdater = (): AppUpdater =>
  createRequire(import.meta.url)("electron-updater").autoUpdater;
