import type * as Electron from "electron";
import type { AppUpdater } from "electron-updater";
import { app } from "./app";
import { dialog } from "./dialog";
import { ipcMain } from "./ipc";
import { Menu, MenuItem } from "./menu";
import { net } from "./net";
import { Notification } from "./notification";
import { safeStorage } from "./safe-storage";
import { protocol } from "./scheme";
import { type Session, session } from "./session";
import { strict } from "./strict";
import { clipboard, nativeTheme, powerMonitor, shell, systemPreferences } from "./system";
import { nativeImage, screen, Tray } from "./tray";
import { nativeUpdater as autoUpdater, type updater } from "./updater";
import { BrowserWindow } from "./window";

/**
 * The keys are the names that an importer of `electron` uses, which is why nativeUpdater goes in
 * as autoUpdater.
 */
const answered = {
  app,
  autoUpdater,
  BrowserWindow,
  clipboard,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  nativeImage,
  net,
  session,
  nativeTheme,
  Notification,
  powerMonitor,
  protocol,
  safeStorage,
  screen,
  shell,
  systemPreferences,
  Tray,
};

/** What the shell gets when it imports `electron`. */
export const electron = strict("electron", answered);

/**
 * What Electron's objects and ours both have, where ours takes or gives something else. `Own` names
 * what hands out another object of ours, which is compared by itself.
 */
type Drift<Ours, Theirs, Own = never> = {
  /**
   * Each shared member maps to never if its type fits and to its own name if not, and the index
   * below joins the results into a union. Were ours to have `getName(): number` where Electron's
   * gives a string, the union would be "getName". Members that only one side has are not compared,
   * so leaving one out is no error here.
   */
  [K in keyof Ours & keyof Theirs]: Ours[K] extends Theirs[K] ? never : K;
}[Exclude<keyof Ours & keyof Theirs, Own | keyof NodeJS.EventEmitter>];
/**
 * Only never satisfies this constraint, so one leftover name stops the compiler, and its message
 * shows that name.
 */
type None<T extends never> = T;

/** Fails to compile, naming the member, when something here no longer fits Electron's own types. */
export interface Fits {
  app: None<Drift<typeof app, Electron.App, "commandLine">>;
  commandLine: None<Drift<typeof app.commandLine, Electron.CommandLine>>;
  /**
   * The names in the third argument are left out of the comparison; webContents gets its own on
   * the next entry.
   */
  window: None<Drift<BrowserWindow, Electron.BrowserWindow, "webContents">>;
  contents: None<
    Drift<BrowserWindow["webContents"], Electron.WebContents, "mainFrame" | "session">
  >;
  clipboard: None<Drift<typeof clipboard, Electron.Clipboard>>;
  dialog: None<Drift<typeof dialog, Electron.Dialog>>;
  ipcMain: None<Drift<typeof ipcMain, Electron.IpcMain, "handle">>;
  menu: None<Drift<Menu, Electron.Menu, "append" | "items">>;
  item: None<Drift<MenuItem, Electron.MenuItem, "submenu" | "role">>;
  image: None<Drift<ReturnType<typeof nativeImage.createEmpty>, Electron.NativeImage>>;
  theme: None<Drift<typeof nativeTheme, Electron.NativeTheme>>;
  notification: None<Drift<Notification, Electron.Notification>>;
  power: None<Drift<typeof powerMonitor, Electron.PowerMonitor>>;
  protocol: None<Drift<typeof protocol, Electron.Protocol>>;
  safeStorage: None<Drift<typeof safeStorage, Electron.SafeStorage>>;
  screen: None<Drift<typeof screen, Electron.Screen>>;
  session: None<Drift<Session, Electron.Session, "cookies" | "webRequest" | "protocol">>;
  cookies: None<Drift<Session["cookies"], Electron.Cookies>>;
  webRequest: None<Drift<Session["webRequest"], Electron.WebRequest>>;
  net: None<Drift<typeof net, Electron.Net, "request">>;
  request: None<Drift<ReturnType<typeof net.request>, Electron.ClientRequest, "end">>;
  /**
   * This one is measured against electron-updater's AppUpdater, not against Electron's own
   * autoUpdater.
   */
  updater: None<Drift<typeof updater, AppUpdater, "logger">>;
  shell: None<Drift<typeof shell, Electron.Shell>>;
  preferences: None<Drift<typeof systemPreferences, Electron.SystemPreferences>>;
  tray: None<Drift<Tray, Electron.Tray, "setImage" | "setContextMenu" | "popUpContextMenu">>;
}
