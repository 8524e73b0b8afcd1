/*
 * Plays Electron's `app` for the application, without Electron. The program that starts the
 * application sets `lock` and `end` and calls `becomeReady`; from then on events, windows and
 * quitting follow one another here. Quitting is a chain that can be refused at each link:
 * `before-quit`, the closing of every window, then `will-quit`, and only then `exit`. The
 * `quitting` flag holds the chain together, since the windows' report that all are closed means
 * something else while it is set.
 */
import { existsSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { LoginItemSettings, RelaunchOptions, Settings } from "electron";
import { asked, desk, surroundings } from "./desk";
import { addShortcut } from "./shortcut";
import { allowed, Emitter, unsupported } from "./strict";
import { BrowserWindow } from "./window";

const EVENTS = [
  "ready",
  "open-url",
  "open-file",
  "activate",
  "second-instance",
  "browser-window-created",
  "session-created",
  "window-all-closed",
  "before-quit",
  "browser-window-created",
  "session-created",
  "will-quit",
  "quit",
];

/**
 * Functions, so that the data folder and the home are looked up at each call and not when this
 * module loads.
 */
const FOLDERS: Record<string, () => string> = {
  userData: () => desk.data,
  home: homedir,
  temp: tmpdir,
  appData: () => join(desk.data, ".."),
  downloads: () => join(homedir(), "Downloads"),
  desktop: () => join(homedir(), "Desktop"),
  documents: () => join(homedir(), "Documents"),
};

/** Whether the desktop finds the entry that the application's package names, and that takes the links. */
function isInMenu(protocol: string): boolean {
  const { name, desktopName = `${name}.desktop` } = packageFile();
  const { XDG_DATA_HOME, XDG_DATA_DIRS } = process.env;
  const folders = [
    XDG_DATA_HOME || join(homedir(), ".local/share"),
    ...(XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":"),
  ];
  // For a package and protocol both named "quarn", an entry at
  // ~/.local/share/applications/quarn.desktop counts if it contains "x-scheme-handler/quarn;". The
  // semicolon keeps a longer name such as "quarn-dev" from matching.
  return folders.some((folder) => {
    const file = join(folder, "applications", desktopName);
    return existsSync(file) && readFileSync(file, "utf8").includes(`x-scheme-handler/${protocol};`);
  });
}

interface Package {
  name: string;
  productName?: string;
  version: string;
  desktopName?: string;
}

function packageFile(): Package {
  // Read at each call, so a changed package file shows at once.
  return JSON.parse(readFileSync(join(desk.root, "package.json"), "utf8"));
}

const onlyOn = (platform: NodeJS.Platform, name: string) => {
  if (surroundings.platform !== platform) unsupported(`app.${name} on ${surroundings.platform}`);
};

class App extends Emitter {
  private ready = false;
  private quitting = false;
  private loginItem: Settings = { openAtLogin: false };
  private readonly protocols = new Set<string>();
  /** What the application is to be started with once it has ended. */
  readonly again: string[][] = [];
  /** Command-line switches for Chromium, read when it starts. */
  readonly switches: string[] = [];
  /** Set by the program that starts the application. */
  lock: (additionalData: unknown) => boolean = () => true;
  end: (code: number) => void = () => {};

  constructor() {
    super("app", EVENTS);
    // With the last window gone, a quit under way goes on to its end. Otherwise the application
    // decides if it listens for `window-all-closed`, and without a listener it quits.
    BrowserWindow.onAllClosed = () => {
      if (this.quitting) this.leave();
      else if (this.listenerCount("window-all-closed")) this.emit("window-all-closed");
      else this.quit();
    };
  }

  /** Chromium runs: windows can open. */
  becomeReady(): void {
    // Set before the event, so that a listener that asks `isReady` or `whenReady` finds it true.
    this.ready = true;
    if (surroundings.platform === "win32" && !this.isPackaged) addShortcut(this.getPath("appData"));
    this.emit("ready", {}, {});
  }
  isQuitting = (): boolean => this.quitting;
  isReady = (): boolean => this.ready;
  whenReady = (): Promise<void> =>
    this.ready ? Promise.resolve() : new Promise((done) => this.once("ready", () => done()));

  requestSingleInstanceLock = (additionalData?: Record<string, unknown>): boolean =>
    this.lock(additionalData);

  quit(): void {
    // A second call during a quit does nothing, so `before-quit` is not sent twice.
    if (this.quitting || !allowed(this, "before-quit")) return;
    // Must be set before the windows close, because the handler for the last one reads it to
    // choose between leaving and `window-all-closed`.
    this.quitting = true;
    const windows = BrowserWindow.getAllWindows();
    if (!windows.length) this.leave();
    // One that stays open keeps the application running.
    else if (!windows.every((window) => window.closes())) this.quitting = false;
  }
  private leave(): void {
    // Even with all windows closed a listener can still refuse. The flag is then cleared, so that
    // a later `quit` starts the chain anew.
    if (allowed(this, "will-quit")) this.exit(0);
    else this.quitting = false;
  }
  /**
   * Called directly, it asks nobody: neither `before-quit` nor `will-quit` is sent, and windows
   * are not closed first.
   */
  exit(code = 0): void {
    this.quitting = true;
    this.emit("quit", {}, code);
    this.end(code);
  }
  /** Called as often as it is asked for, each time with the arguments of another start. */
  relaunch({ args }: RelaunchOptions = {}): void {
    // Without arguments the next start gets those of this one, less the program's own path at the
    // front.
    this.again.push(args ?? process.argv.slice(1));
  }

  getVersion = (): string => packageFile().version;
  getName = (): string => packageFile().productName ?? packageFile().name;
  getAppPath = (): string => desk.root;
  getPath(name: string): string {
    return FOLDERS[name]?.() ?? unsupported(`app.getPath("${name}")`);
  }
  getLocale = (): string => Intl.DateTimeFormat().resolvedOptions().locale;
  get isPackaged(): boolean {
    return surroundings.packaged ?? false;
  }
  isInApplicationsFolder(): boolean {
    onlyOn("darwin", "isInApplicationsFolder");
    return this.isPackaged;
  }
  setAppUserModelId(id: string): void {
    onlyOn("win32", "setAppUserModelId");
    asked("setAppUserModelId", id);
  }
  setLoginItemSettings(settings: Settings): void {
    // As in Electron, Linux has no login items and says nothing of it.
    if (surroundings.platform === "linux") return;
    // Kept because `getLoginItemSettings` answers from it; no real login item is read.
    this.loginItem = settings;
    asked("setLoginItemSettings", settings);
  }
  getLoginItemSettings(): LoginItemSettings {
    const openAtLogin = this.loginItem.openAtLogin ?? false;
    return {
      openAtLogin,
      // Only macOS tells that it opened the application at login.
      wasOpenedAtLogin: surroundings.platform === "darwin" && process.argv.includes("--at-login"),
      status: openAtLogin ? "enabled" : "not-registered",
      executableWillLaunchAtLogin: openAtLogin,
      launchItems: [],
    };
  }
  setAsDefaultProtocolClient(protocol: string): boolean {
    // There a menu entry with the application's name takes the links, and without one nothing does.
    if (surroundings.platform === "linux" && !isInMenu(protocol)) return false;
    asked("setAsDefaultProtocolClient", protocol);
    this.protocols.add(protocol);
    return true;
  }
  isDefaultProtocolClient = (protocol: string): boolean => this.protocols.has(protocol);
  getApplicationNameForProtocol = (url: string): string =>
    desk.links[new URL(url).protocol.slice(0, -1)] ?? "";

  readonly commandLine = {
    appendSwitch: (name: string, value?: string): void => {
      // "ozone-platform" with "x11" becomes "--ozone-platform=x11". Just a missing value leaves
      // out the equals sign; an empty text keeps it.
      this.switches.push(value === undefined ? `--${name}` : `--${name}=${value}`);
    },
  };
}

export const app = new App();
