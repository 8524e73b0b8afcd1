import { rm } from "node:fs/promises";
import { powerMonitor } from "electron";
import { readJson, replaceFile } from "./files";
import { userFile } from "./installation";
import { windowClosedFor } from "./main-window";
import { isUnsaved } from "./unsaved";
import type { UpdateMoment } from "./updates";

/** Left for the next start when the application restarts to install an update. */
export interface UpdateMarker {
  /** The main window was visible. */
  open: boolean;
}

const marker = () => userFile("update-restart.json");

export const updateMoment: UpdateMoment = {
  windowClosedFor,
  away: () => powerMonitor.getSystemIdleTime() * 1000,
  async busy() {
    if (isUnsaved()) return true;
    try {
      const { isSending } = await import("./quarn-services");
      return await isSending();
    } catch {
      return false;
    }
  },
  restarting: () => replaceFile(marker(), JSON.stringify({ open: windowClosedFor() === 0 })),
  staying: () => rm(marker(), { force: true }),
};

/** The marker of a restart for an update; it counts for one start. */
export async function restarted(): Promise<UpdateMarker | undefined> {
  const found = await readJson(marker());
  if (!found) return undefined;
  await rm(marker(), { force: true }).catch(() => {});
  return { open: found.open === true };
}
