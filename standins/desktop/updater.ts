import { EventEmitter } from "node:events";
import { app, autoUpdater } from "electron";
import { asked } from "./desk";

/** The updater of an installed build. What it finds is told by a test: there is no feed to ask. */
class Updater extends EventEmitter {
  autoDownload = true;
  autoInstallOnAppQuit = true;
  /** Told before the application looked for updates: it finds it then. */
  private readonly ahead: string[] = [];

  async checkForUpdates(): Promise<null> {
    for (const version of this.ahead.splice(0)) this.emit("update-downloaded", { version });
    return null;
  }
  quitAndInstall(...how: unknown[]): void {
    asked("quitAndInstall", ...how);
    setImmediate(() => {
      autoUpdater.emit("before-quit-for-update");
      app.quit();
    });
  }
  downloaded(version: string): void {
    if (!this.emit("update-downloaded", { version })) this.ahead.push(version);
  }
}

export const updater = new Updater();
