import { BrowserWindow, type BrowserWindowConstructorOptions, type Session } from "electron";
import { offerEditing } from "./text-menu";

/** Refuses pages the camera, notifications and whatever else they may ask for. */
export function denyPermissions(session: Session) {
  session.setPermissionRequestHandler((_page, _permission, answer) => answer(false));
  session.setPermissionCheckHandler(() => false);
}

/** Makes a window for somebody else's sign-in page, which goes only where `mayGo` lets it. */
export function signInPage(
  { webPreferences, ...look }: BrowserWindowConstructorOptions,
  mayGo = (address: string) => address.startsWith("https:"),
): BrowserWindow {
  const window = new BrowserWindow({
    ...look,
    autoHideMenuBar: true,
    webPreferences: {
      ...webPreferences,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
    },
  });
  offerEditing(window);
  window.on("page-title-updated", (event) => event.preventDefault());
  const { webContents } = window;
  webContents.setWindowOpenHandler(() => ({ action: "deny" }));
  const guard = (event: { url: string; preventDefault(): void }) => {
    if (!mayGo(event.url)) event.preventDefault();
  };
  webContents.on("will-navigate", guard);
  webContents.on("will-redirect", guard);
  return window;
}
