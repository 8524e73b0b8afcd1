/*
 * Lets the person sign in to Onshape in a window that uses the session from onshapeSession, so the
 * cookies it gets serve later requests. The variable open holds the one window there may be. Each
 * arrival at a page goes to arrived, which asks checkLogin and closes the window once somebody is
 * signed in. Loading fills in what savedSignIn kept, or shows a page saying that Onshape cannot be
 * reached.
 */
import { BrowserWindow } from "electron";
import { openExternal } from "../pages";
import { savedSignIn } from "./kept-sign-in";
import { checkLogin, login } from "./login";
import { isOnshape, onshapeSession } from "./session";
import { fill, signInPage } from "./sign-in-form";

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
  // Looked up again after the wait, since another call may have opened the window meanwhile.
  if (state === "signed-in" || show()) return;
  const window = new BrowserWindow({
    width: 480,
    height: 700,
    title: "Sign in to Onshape",
    show: false,
    autoHideMenuBar: true,
    webPreferences: {
      session: onshapeSession(),
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
    },
  });
  open = window;
  // Keeps the title given above instead of the page's own.
  window.on("page-title-updated", (event) => event.preventDefault());
  window.once("ready-to-show", () => show(window));
  window.on("closed", () => {
    open = undefined;
    // After a sign-in, arrived closes the window with the state already known, so only a window
    // closed without one needs a check.
    if (login().state !== "signed-in") void checkLogin();
  });
  const { webContents } = window;
  webContents.setWindowOpenHandler(({ url }) => {
    openExternal(url);
    return { action: "deny" };
  });
  const guard = (event: { url: string; preventDefault(): void }) => {
    // Holds for links and redirects. The data page in load still opens, as loadURL does not raise
    // will-navigate.
    if (!event.url.startsWith("https://")) event.preventDefault();
  };
  webContents.on("will-navigate", guard);
  webContents.on("will-redirect", guard);
  webContents.on("did-navigate", (_event, url) => void arrived(window, url));
  // Pages that change their address without loading anew would otherwise go unnoticed.
  webContents.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (isMainFrame) void arrived(window, url);
  });
  await load(window);
}

/** Past the sign-in page, the person may have signed in. */
async function arrived(window: BrowserWindow, address: string) {
  if (!isOnshape(address) || new URL(address).pathname.startsWith("/signin")) return;
  const { state } = await checkLogin();
  // The person may have closed the window during the check.
  if (state !== "signed-in" || window.isDestroyed()) return;
  window.close();
  // Writes the cookies to disk now rather than at the next regular time.
  await onshapeSession().cookies.flushStore();
}

const UNREACHABLE = `<!doctype html><meta name="color-scheme" content="light dark">
<body style="font: 15px/1.5 system-ui; margin: 40% 3rem; text-align: center">
Onshape cannot be reached. Close this window, and try again once this computer is online.`;

async function load(window: BrowserWindow) {
  const kept = await savedSignIn();
  try {
    await window.loadURL(signInPage(kept?.email));
  } catch (error) {
    // A page that sends itself on has only left. One that never came would never show its window.
    if ((error as { code?: string }).code !== "ERR_ABORTED" && !window.isDestroyed()) {
      await window.loadURL(`data:text/html,${encodeURIComponent(UNREACHABLE)}`).catch(() => {});
      return;
    }
  }
  if (kept?.password && !window.isDestroyed()) await fill(window.webContents, kept.password);
}
