import { spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { app, session, shell } from "electron";
import { flushAnalytics } from "./analytics";
import { image } from "./app-image";
import { mayQuit } from "./ask-before-quitting";
import { stopClientApi } from "./client-api";
import { AT_LOGIN, type Launch, thisLaunch } from "./launch";
import { switchesIn } from "./long-launch";
import { isLeaving, leave } from "./page-windows";
import { endPrograms } from "./server/programs";
import { surroundings } from "./surroundings";

let programsEnded = false;

/** Electron does not hear of it while it still tells that it was about to quit. */
const quitAgain = () => setImmediate(() => app.quit());

/** Holds up the end for as long as a page has work that would be lost with it; tells whether it does. */
function holdUp(event: { preventDefault(): void }): boolean {
  // Once that is decided, nobody is asked again.
  const answer = isLeaving() ? undefined : mayQuit();
  if (!answer) return false;
  event.preventDefault();
  void answer.then((quits) => {
    if (!quits) return;
    leave();
    quitAgain();
  });
  return true;
}

function end() {
  leave();
  void flushAnalytics();
  void endPrograms();
}

/** Has the application end only once all work is saved and its programs have ended. */
export function followQuitting() {
  app.on("before-quit", (event) => {
    if (!holdUp(event)) end();
  });
  // Windows ends a session without asking anybody to quit.
  app.on("browser-window-created", (_event, window) => {
    window.on("query-session-end", holdUp);
    window.on("session-end", end);
  });
  app.on("will-quit", (event) => {
    stopClientApi();
    if (programsEnded) return removeShortcut();
    // Windows would cut them off with the application, in the middle of what they write.
    event.preventDefault();
    void endPrograms()
      .then(endReads)
      .then(() => {
        programsEnded = true;
        quitAgain();
      });
  });
}

const isReading = () => process.getActiveResourcesInfo().some((what) => what.startsWith("FSReq"));

const pause = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

/**
 * Node ends only once every read is answered. One that a dead drive keeps would hold up the end for
 * ever, and with it each later start: so the process is then ended from outside.
 */
async function endReads() {
  for (let left = 10; left > 0 && isReading(); left--) await pause(100);
  if (!isReading()) return;
  // What the pages keep is written by another process.
  session.defaultSession.flushStorageData();
  await pause(500);
  app.on("quit", () => process.kill(process.pid, "SIGKILL"));
}

/**
 * Takes Electron's own program out of the start menu of Windows, where it puts itself for the sake of
 * its notifications. An installed build has its own place there.
 */
function removeShortcut() {
  if (surroundings.platform !== "win32" || app.isPackaged) return;
  const menu = join(app.getPath("appData"), "Microsoft/Windows/Start Menu/Programs");
  const shortcut = join(menu, "Electron.lnk");
  try {
    if (shell.readShortcutLink(shortcut).target === process.execPath) rmSync(shortcut);
  } catch {
    // There is none.
  }
}

/** Waits for the process that its first argument names, and becomes the program of the others. */
const AFTERWARDS = '(while kill -0 "$0" 2>/dev/null; do sleep 0.1; done; exec "$@") &';

/** Ends, once all work is saved or given up, and starts again with nothing to open. */
export async function startAnew() {
  if ((await mayQuit()) === false) return;
  const launch = thisLaunch();
  launchAgain({ ...launch, args: switchesIn(launch).filter((one) => one !== AT_LOGIN) });
  leave();
  app.quit();
}

/** Has a launch that came while the application ends happen after that. */
export function launchAgain({ program, args, folder }: Launch) {
  if (image() || (app.isPackaged && surroundings.platform === "linux")) {
    // Electron's own way leaves the program no right to mount the image that it is in, and fails where a
    // package was replaced.
    const command = ["-c", AFTERWARDS, String(process.pid), program, ...args];
    spawn("sh", command, { cwd: folder, detached: true, stdio: "ignore" }).unref();
  } else {
    process.chdir(folder);
    app.relaunch({ execPath: program, args });
  }
}
