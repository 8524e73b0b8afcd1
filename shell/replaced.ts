import { statSync } from "node:fs";
import { app, type BrowserWindow, dialog } from "electron";
import { pageWindow } from "./page-windows";
import { startAnew } from "./quitting";

/**
 * A package that is installed by hand replaces the program while it runs. What it reads from then on is
 * cut out of the new files at the old places.
 */

/** Tells the program's files from those that come in their place; empty where there are none. */
function filesNow(): string {
  // Electron would take them for a folder.
  process.noAsar = true;
  try {
    const { ino, mtimeMs, size } = statSync(app.getAppPath());
    return [ino, mtimeMs, size].join();
  } catch {
    return "";
  } finally {
    process.noAsar = false;
  }
}

/** Those that this program was loaded from: one that is replaced as it starts would know only the others. */
const ours = filesNow();

/** Offers to start anew once the program was replaced; whoever loads a page from then on has it do so. */
export function followReplacement() {
  if (!app.isPackaged) return;
  const isReplaced = () => ![ours, ""].includes(filesNow());
  let isOffered = false;
  app.on("browser-window-focus", (_event, window) => {
    if (isOffered || window !== pageWindow("window") || !isReplaced()) return;
    isOffered = true;
    void offer(window);
  });
  for (const name of ["window", "panel"] as const) {
    pageWindow(name)?.webContents.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument && isReplaced()) void startAnew();
    });
  }
}

async function offer(window: BrowserWindow) {
  const { response } = await dialog.showMessageBox(window, {
    type: "info",
    title: "quarn",
    message: "Another version of quarn was installed while this one ran",
    detail: "Until quarn restarts, pages that you have not opened yet may fail.",
    buttons: ["Restart quarn", "Later"],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  });
  if (response === 0) await startAnew();
}
