import { rm } from "node:fs/promises";
import { powerMonitor } from "electron";
import { mayQuit } from "./ask-before-quitting";
import { readJson, replaceFile } from "./files";
import { updateAsksPassword, userFile } from "./installation";
import { windowClosedFor } from "./main-window";
import { openWindow } from "./opening";
import { leave, pageWindow, stay } from "./page-windows";
import { endPrograms } from "./server/programs";
import { saved } from "./unsaved-work";
import type { UpdateRestart } from "./updates";
import { startPrograms } from "./which-quarn";

/** Left for the next start when the application restarts to install an update. */
interface UpdateMarker {
  /** The main window was visible. */
  open: boolean;
}

const marker = () => userFile("update-restart.json");

export const updateRestart: UpdateRestart = {
  windowClosedFor,
  away: () => powerMonitor.getSystemIdleTime() * 1000,
  async busy() {
    try {
      const { isSending } = await import("./quarn-services");
      if (await isSending()) return true;
    } catch {
      // A quarn that is away sends none for this computer to cut off.
    }
    // Last, as it takes the cursor from whoever types.
    return !(await saved());
  },
  async restarting() {
    const open = windowClosedFor() === 0;
    if ((await mayQuit()) === false) return false;
    // From now on nothing more is typed.
    leave();
    pageWindow("window")?.hide();
    // Without the note the next start opens the window, and that will do.
    await replaceFile(marker(), JSON.stringify({ open })).catch(() => {});
    await saved();
    // A package is replaced while the application runs. Other installers end whatever does.
    if (!updateAsksPassword()) await endPrograms();
    return true;
  },
  async staying() {
    // At once: whoever has started it meanwhile is served by this one, and not after its end.
    stay();
    const { open } = (await restarted()) ?? {};
    startPrograms();
    if (open) openWindow();
  },
};

/** The marker of a restart for an update; it counts for one start. */
export async function restarted(): Promise<UpdateMarker | undefined> {
  const found = readJson(marker());
  if (!found) return undefined;
  await rm(marker(), { force: true }).catch(() => {});
  return { open: found.open === true };
}
