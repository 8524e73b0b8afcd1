import type { Navigation } from "../bridge/navigation";
import { track } from "./analytics";
import { isLeaving, makePage, pageWindow, plainBackground, tell } from "./page-windows";
import { hidePanel } from "./panel";
import { clock, surroundings } from "./surroundings";

let loaded: Promise<void> = Promise.resolve();
let closedAt = clock.elapsed();

/** Settles once the window's page has loaded and was told its route. */
export const windowLoaded = () => loaded;

/** Under X11 a minimised window counts as visible. */
function isInSight(): boolean {
  const window = pageWindow("window");
  return Boolean(window?.isVisible() && !window.isMinimized());
}

/** How long the main window has been out of sight, in milliseconds. */
export const windowClosedFor = () => (isInSight() ? 0 : clock.elapsed() - closedAt);

/** Shows the main window, at a route or with a command when there is one. */
export async function showWindow(to?: Navigation, minimized = false) {
  hidePanel();
  if (!isInSight()) track("window_opened");
  const window = pageWindow("window") ?? makeWindow();
  await loaded;
  // A window that is being closed by then would take the program down with it.
  if (isLeaving() || window.isDestroyed()) return;
  if (to) tell("window", "navigate", to);
  if (minimized) {
    window.showInactive();
    window.minimize();
    return;
  }
  if (window.isMinimized()) window.restore();
  // On Linux it would stay unseen on the workspace where it was left; this brings it to the current one.
  if (surroundings.platform === "linux") window.setVisibleOnAllWorkspaces(false);
  window.show();
  window.focus();
}

function makeWindow() {
  const mac = surroundings.platform === "darwin";
  const made = makePage("window", {
    width: 1200,
    height: 780,
    minWidth: 860,
    minHeight: 540,
    title: "quarn",
    // Else its page would wait for the graphics process before it runs its first script.
    paintWhenInitiallyHidden: false,
    ...(mac
      ? {
          // The page's sidebar runs under the window's buttons.
          titleBarStyle: "hidden",
          trafficLightPosition: { x: 16, y: 18 },
          vibrancy: "sidebar",
          visualEffectState: "followWindow",
          backgroundColor: "#00000000",
        }
      : { autoHideMenuBar: true, backgroundColor: plainBackground() }),
  });
  loaded = made.load();
  // All that calls are made with is loaded at the first one. Nobody waits for that while the page's
  // process starts; as soon as it has, it asks for its preload.
  void fetch("data:,");
  const outOfSight = () => {
    closedAt = clock.elapsed();
  };
  made.window.on("hide", outOfSight);
  made.window.on("minimize", outOfSight);
  // The side buttons of a mouse and such keys, where the system makes commands of them.
  made.window.on("app-command", (_event, command) => {
    if (command === "browser-backward") tell("window", "navigate", ":back");
    if (command === "browser-forward") tell("window", "navigate", ":forward");
  });
  // Of these keys Linux makes another command at the release.
  made.window.webContents.on("before-input-event", (event, { type, key }) => {
    const isCommand = key === "BrowserBack" || key === "BrowserForward";
    if (isCommand && type === "keyUp" && surroundings.platform === "linux") event.preventDefault();
  });
  return made.window;
}

/**
 * Has the main window's page start anew, and calls `then` when it is there again. A page that is
 * still on its way is waited for, since it would miss the word.
 */
export async function reloadWindow(then: () => void) {
  await loaded;
  const contents = pageWindow("window")?.webContents;
  contents?.once("did-navigate", () => contents.once("did-finish-load", then));
  tell("window", "navigate", ":reload");
}
