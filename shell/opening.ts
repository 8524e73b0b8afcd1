import { app } from "electron";
import type { Navigation } from "../bridge/navigation";
import { AT_LOGIN, filesIn, type Launch, linkIn, openingAt, routeOf, type Start } from "./launch";
import { argsOf } from "./long-launch";
import { reloadWindow, showWindow } from "./main-window";
import { isLeaving, tell } from "./page-windows";
import { surroundings } from "./surroundings";

/** What is to be opened. Until the start is over it is only held, and `showAtStart` settles it. */

let started = false;
let link = "";
let wanted: Navigation | "" | undefined;
/** Files that the main window's page has not taken yet. */
let opened: string[] = [];

/** What the page was given since the start, while it may still have to start anew. */
let given: { route?: Navigation; files: string[] } | undefined = { files: [] };

export function openWindow(route?: Navigation) {
  if (isLeaving()) return;
  if (started) show(route);
  else wanted = route ?? wanted ?? "";
}

/** Opens what a launch asks for, and tells whether that was anything. */
export async function openAsked(launch: Launch): Promise<boolean> {
  const args = argsOf(launch);
  const files = await filesIn(args, launch.folder);
  const address = linkIn(args);
  if (files.length > 0) openFiles(files);
  else if (address) openLink(address);
  return files.length > 0 || address !== "";
}

export function openLink(address: string) {
  const route = routeOf(address);
  if (!route) return;
  if (started) openWindow(route);
  else link = address;
}

export function openFiles(paths: string[]) {
  if (paths.length === 0) return;
  opened.push(...paths);
  if (!started) return;
  openWindow();
  tell("window", "opened");
}

/** Each file is handed over once. */
export function takeOpened(): string[] {
  const files = opened;
  opened = [];
  given?.files.push(...files);
  return files;
}

export const startedAtLogin = () =>
  process.argv.includes(AT_LOGIN) ||
  (surroundings.platform === "darwin" && app.getLoginItemSettings().wasOpenedAtLogin);

/** Ends the start: opens the main window if it should open. `home` is its route if none was asked. */
export function showAtStart(home: Navigation, afterUpdate?: Start["afterUpdate"]) {
  started = true;
  const opening = openingAt(home, {
    files: opened,
    link,
    afterUpdate,
    wanted,
    atLogin: startedAtLogin(),
    platform: surroundings.platform,
  });
  if (opening) show(opening.route, opening.minimized);
}

function show(route?: Navigation, minimized?: boolean) {
  if (given && route) given.route = route;
  void showWindow(route, minimized);
}

/** From now on a page that starts anew does so with nothing open. */
export function forgetGiven() {
  given = undefined;
}

/** What a page was given that had no quarn yet waits for the page that has one. */
export function giveAgain() {
  opened.unshift(...(given?.files ?? []));
  given = undefined;
}

/** Has the main window's page start anew, with everything it was given since the start. */
export function reloadWithGiven() {
  void reloadWindow(() => {
    // Read only now: the page may have taken its files on its way out.
    const { route, files } = given ?? { files: [] };
    given = undefined;
    opened.unshift(...files);
    // A route brings the page's own places to the front, and the files come in front of those.
    if (route) tell("window", "navigate", route);
    if (files.length > 0) tell("window", "opened");
  });
}
