import { app } from "./app";
import { asked, desk, surroundings } from "./desk";
import { cutOff } from "./keeper";
import { Emitter, strict } from "./strict";

/** Electron's own updater, which only tells here that an update is about to end the application. */
export const nativeUpdater = new Emitter("autoUpdater", ["before-quit-for-update"]);

const EVENTS = [
  "checking-for-update",
  "update-available",
  "update-not-available",
  "update-downloaded",
  "download-progress",
  "error",
];

/** The updater of an installed build: what it finds is told by the program that drives it. */
class Updater extends Emitter {
  autoDownload = true;
  autoInstallOnAppQuit = true;
  logger: unknown = null;
  private downloaded = false;
  /** Told before the application looked for updates: it finds it then. */
  private readonly ahead: (() => void)[] = [];

  constructor() {
    super("autoUpdater", EVENTS);
  }

  setFeedURL(options: unknown): void {
    asked("setFeedURL", options);
  }
  async checkForUpdates(): Promise<null> {
    asked("checkForUpdates");
    for (const tell of this.ahead.splice(0)) tell();
    return null;
  }
  quitAndInstall(isSilent = false, isForceRunAfter = false): void {
    asked("quitAndInstall", isSilent, isForceRunAfter);
    if (!this.downloaded) {
      this.emit("error", new Error("No update available, can't quit and install"));
      return;
    }
    console.error("The update would be installed now, and quarn started again.");
    // The installer of Windows waits a moment, and then ends what lies where it writes.
    if (surroundings.platform === "win32") cutOff(desk.resources);
    setImmediate(() => {
      nativeUpdater.emit("before-quit-for-update");
      app.quit();
    });
  }

  tell(event: string, version = ""): void {
    const tells: Record<string, () => void> = {
      checking: () => this.emit("checking-for-update"),
      none: () => this.emit("update-not-available", { version }),
      error: () => this.emit("error", new Error(version || "The update failed.")),
      downloaded: () => {
        this.downloaded = true;
        this.emit("update-available", { version });
        this.emit("download-progress", { percent: 100 });
        this.emit("update-downloaded", { version });
      },
    };
    const tell = tells[event];
    if (!tell) throw new Error(`An updater has no event "${event}".`);
    if (this.listenerCount("error")) tell();
    else this.ahead.push(tell);
  }
}

export const updater = new Updater();

/** What the shell gets when it imports `electron-updater`. */
export const electronUpdater = strict("electron-updater", { autoUpdater: updater });
