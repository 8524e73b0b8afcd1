import type { BrowserWindow } from "electron";
import { openExternal } from "../page-windows";
import { signInPage } from "../sign-in-page";
import { savedSignIn } from "./kept-login";
import { checkLogin, login } from "./login";
import { fill, signInAddress } from "./login-form";
import { isOnshape, onshapeSession } from "./session";

/** A press opens one address; a page that wants more within this time is not followed. */
const APART_MS = 1000;

let open: BrowserWindow | undefined;

function show(window = open): boolean {
  window?.show();
  window?.focus();
  return Boolean(window);
}

/** Shows Onshape's own sign-in page, unless somebody is signed in. */
export async function openSignIn(): Promise<void> {
  if (show()) return;
  const { state } = await checkLogin();
  if (state === "signed-in" || show()) return;
  const window = signInPage({
    width: 480,
    height: 700,
    title: "Sign in to Onshape",
    show: false,
    webPreferences: { session: onshapeSession() },
  });
  open = window;
  window.once("ready-to-show", () => show(window));
  window.on("closed", () => {
    open = undefined;
    if (login().state !== "signed-in") void checkLogin();
  });
  const { webContents } = window;
  let openedAt = Number.NEGATIVE_INFINITY;
  webContents.setWindowOpenHandler(({ url }) => {
    const now = performance.now();
    if (window.isFocused() && now - openedAt >= APART_MS) {
      openedAt = now;
      openExternal(url);
    }
    return { action: "deny" };
  });
  webContents.on("did-navigate", (_event, url) => void arrived(window, url));
  webContents.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (isMainFrame) void arrived(window, url);
  });
  await load(window);
}

/** Past the sign-in page, the person may have signed in. */
async function arrived(window: BrowserWindow, address: string) {
  if (!isOnshape(address) || new URL(address).pathname.startsWith("/signin")) return;
  const { state } = await checkLogin();
  if (state !== "signed-in" || window.isDestroyed()) return;
  window.close();
  await onshapeSession().cookies.flushStore();
}

const UNREACHABLE = `<!doctype html><meta name="color-scheme" content="light dark">
<body style="font: 15px/1.5 system-ui; margin: 40% 3rem; text-align: center">
Onshape cannot be reached. Close this window, and try again once this computer is online.`;

async function load(window: BrowserWindow) {
  const kept = await savedSignIn();
  try {
    await window.loadURL(signInAddress(kept?.email));
  } catch (error) {
    // A page that sends itself on has only left. One that never came would never show its window.
    if ((error as { code?: string }).code !== "ERR_ABORTED" && !window.isDestroyed()) {
      await window.loadURL(`data:text/html,${encodeURIComponent(UNREACHABLE)}`).catch(() => {});
      return;
    }
  }
  if (kept?.password && !window.isDestroyed()) await fill(window.webContents, kept.password);
}
