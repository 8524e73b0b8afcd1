import { app } from "./app";
import { ipcMain } from "./ipc";
import { protocol } from "./scheme";
import { strict } from "./strict";
import { BrowserWindow } from "./window";

/** What the shell gets when it imports `electron`. */
export const electron = strict("electron", { app, BrowserWindow, ipcMain, protocol });
