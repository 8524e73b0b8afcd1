import { BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";
import type { Navigation, PageCommand } from "../bridge/navigation";
import { reload } from "./ask-before-quitting";
import { openWindow } from "./opening";
import { pageWindow, tell } from "./page-windows";
import { surroundings } from "./surroundings";

type Item = MenuItemConstructorOptions;

const separator: Item = { type: "separator" };

/** What such a command does in any other window, as one to sign in. */
const ELSEWHERE: Partial<Record<PageCommand, (window: BrowserWindow) => void>> = {
  ":undo": ({ webContents }) => webContents.undo(),
  ":redo": ({ webContents }) => webContents.redo(),
  ":delete": ({ webContents }) => webContents.delete(),
  ":close-tab": (window) => window.close(),
};

/** Gives a command to the window that has the focus; the main window's page knows them all. */
const send = (label: string, accelerator: string | undefined, command: PageCommand): Item => ({
  label,
  accelerator,
  click() {
    const window = BrowserWindow.getFocusedWindow();
    if (window && window !== pageWindow("window")) ELSEWHERE[command]?.(window);
    else tell("window", "navigate", command);
  },
});

/** Shows the main window at a route. */
const openAt = (label: string, accelerator: string | undefined, route: Navigation): Item => ({
  label,
  accelerator,
  click: () => openWindow(route),
});

/** The system's own command would not ask about what the page has not saved. */
function reloadFocused() {
  const window = BrowserWindow.getFocusedWindow();
  if (window) void reload(window);
}

function menuTemplate(): Item[] {
  const mac = surroundings.platform === "darwin";
  return [
    { role: mac ? "appMenu" : "fileMenu" },
    {
      label: "Edit",
      submenu: [
        // The page knows what to take back: a field its own typing, an editor its last change.
        send("Undo", "CmdOrCtrl+Z", ":undo"),
        send("Redo", "Shift+CmdOrCtrl+Z", ":redo"),
        // What many press for it elsewhere.
        ...(mac ? [] : [{ ...send("Redo", "Ctrl+Y", ":redo"), visible: false }]),
        separator,
        { role: "cut" },
        { role: "copy" },
        { role: "paste" },
        { role: "pasteAndMatchStyle" },
        send("Delete", undefined, ":delete"),
        { role: "selectAll" },
      ],
    },
    {
      label: "View",
      submenu: [
        openAt("Printers", "CmdOrCtrl+1", "/printers"),
        openAt("Queue", "CmdOrCtrl+2", "/queue"),
        openAt("Library", "CmdOrCtrl+3", "/library"),
        openAt("History", "CmdOrCtrl+4", "/history"),
        openAt("Notifications", "CmdOrCtrl+5", "/notifications"),
        separator,
        openAt("New Bed", "CmdOrCtrl+N", "/bed/new"),
        separator,
        send("Back", "CmdOrCtrl+[", ":back"),
        send("Forward", "CmdOrCtrl+]", ":forward"),
        separator,
        openAt("Design System", undefined, "/design"),
        { label: "Reload", accelerator: "CmdOrCtrl+R", click: reloadFocused },
        { role: "toggleDevTools" },
      ],
    },
    {
      label: "Window",
      submenu: [
        { role: "minimize" },
        // The others have no such thing.
        ...(mac ? [{ role: "zoom" } as const] : []),
        separator,
        send("Close Tab", "CmdOrCtrl+W", ":close-tab"),
        ...(mac ? [separator, { role: "front" } as const] : []),
      ],
    },
  ];
}

export const makeMenu = () => Menu.setApplicationMenu(Menu.buildFromTemplate(menuTemplate()));
