import { BrowserWindow, type BrowserWindowConstructorOptions, nativeTheme, shell } from "electron";
import type { Pushes } from "../bridge/bridge";
import { type PushName, pushes } from "../bridge/channels";
import type { Navigation } from "../bridge/navigation";
import { endStreams } from "./forwarding/scheme";
import { built } from "./installation";
import { clock, surroundings } from "./surroundings";
import { offerEditing } from "./text-menu";
import { noteUnsaved } from "./unsaved-work";

/** Both pages are one document, which draws what its name asks for. */
const DOCUMENT = "pages://quarn/index.html";
type PageName = "window" | "panel";

/** Before a lost page is loaded again; should it be lost at each start, it is at least not in a rush. */
const RECOVER_MS = 1000;

const pages = new Map<PageName, BrowserWindow>();
/** Where the pages that are starting anew are to go once they hear again. */
const held = new Map<PageName, Navigation[]>();
let leaving = false;

/** The window of a page, while it exists. */
export const pageWindow = (name: PageName): BrowserWindow | undefined => pages.get(name);

/** From now on the windows really close. */
export function leave() {
  leaving = true;
  const ours = [...pages.values()];
  // A foreign page, as a sign-in shows, could refuse to go, and the application would never end.
  for (const window of BrowserWindow.getAllWindows()) {
    if (!ours.includes(window)) window.destroy();
  }
}

/** The application goes on after all. */
export function stay() {
  leaving = false;
}

export const isLeaving = () => leaving;

/** Tells one page something; nothing happens while it does not exist. */
export function tell<Name extends PushName>(page: PageName, name: Name, ...args: Pushes[Name]) {
  const [to] = name === "navigate" ? (args as Pushes["navigate"]) : [];
  const waiting = held.get(page);
  if (to && to !== ":reload" && waiting) {
    waiting.push(to);
    return;
  }
  pages.get(page)?.webContents.send(pushes[name], ...args);
  if (to === ":reload") hold(page);
}

/** The document that goes would take with it where the page is sent from now on. */
function hold(page: PageName) {
  if (!held.has(page)) held.set(page, []);
}

function release(page: PageName) {
  const waiting = held.get(page) ?? [];
  held.delete(page);
  for (const to of waiting) tell(page, "navigate", to);
}

/** Tells every page. */
export function broadcast<Name extends PushName>(name: Name, ...args: Pushes[Name]) {
  for (const page of pages.keys()) tell(page, name, ...args);
}

/** A colour like the pages' own, for the moment before they have drawn. */
export const plainBackground = () => (nativeTheme.shouldUseDarkColors ? "#1f1f1f" : "#f5f5f5");

/** Opens an address in the default browser; only the web's own, as others may start programs. */
export function openExternal(address: unknown) {
  if (typeof address === "string" && address.startsWith("https://")) {
    shell.openExternal(address).catch(() => {});
  }
}

/**
 * Makes the window of a page, not yet shown. Closing it only hides it until the application leaves.
 * `load` settles when the page has first loaded, or could not.
 */
export function makePage(name: PageName, look: BrowserWindowConstructorOptions) {
  const window = new BrowserWindow({
    ...look,
    show: false,
    webPreferences: {
      preload: built("shell", "preload.cjs"),
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
    },
  });
  pages.set(name, window);
  window.on("closed", () => pages.delete(name));
  window.on("close", (event) => {
    if (leaving) return;
    event.preventDefault();
    hide(window);
  });
  // As the window is never made again, a page whose process was lost would stay blank.
  window.webContents.on("render-process-gone", () => {
    hold(name);
    clock.setTimeout(() => window.isDestroyed() || window.webContents.reload(), RECOVER_MS);
  });
  guard(window);
  offerEditing(window);
  return {
    window,
    load: () =>
      load(window, name).catch((error) => {
        if (!leaving) console.error(`${name}:`, error);
      }),
  };
}

function hide(window: BrowserWindow) {
  if (surroundings.platform === "darwin" && window.isFullScreen()) {
    // Hidden at once, it would leave a black screen behind.
    window.once("leave-full-screen", () => window.hide());
    window.setFullScreen(false);
  } else {
    window.hide();
  }
}

/** Keeps the window on the packaged document, since whatever it shows gets the bridge. */
function guard({ webContents }: BrowserWindow) {
  webContents.setWindowOpenHandler(({ url }) => {
    openExternal(url);
    return { action: "deny" };
  });
  webContents.on("will-navigate", (event) => {
    if (!isDocument(event.url)) event.preventDefault();
  });
}

function load(window: BrowserWindow, name: PageName): Promise<void> {
  window.webContents.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    // Elsewhere the page never gets, so it stays and goes on listening.
    if (!isMainFrame || isSameDocument || !isDocument(url)) return;
    endStreams(name);
    hold(name);
  });
  // What the former document held has gone with it.
  window.webContents.on("did-navigate", () => noteUnsaved(window, ""));
  window.webContents.on("dom-ready", () => release(name));
  return window.loadURL(`${DOCUMENT}#${name}`);
}

const isDocument = (address: string) => address.split("#", 1)[0] === DOCUMENT;

interface Sender {
  sender: Electron.WebContents;
  senderFrame: Electron.WebFrameMain | null;
}

/** The window of the page that sent a message; none when it was anything but one of our pages. */
export function senderWindow({ sender, senderFrame }: Sender): BrowserWindow | undefined {
  if (!senderFrame || senderFrame.parent || !isDocument(senderFrame.url)) return undefined;
  return [...pages.values()].find(({ webContents }) => webContents === sender);
}
