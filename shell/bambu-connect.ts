import { join } from "node:path";
import { app, shell } from "electron";
import { track } from "./analytics";
import { discard } from "./discard";
import { messageOf } from "./forwarding/network-errors";
import { serverFetch } from "./forwarding/server-fetch";
import { saveBody } from "./save-body";

/** The printer maker's own program, for printers that the quarn cannot command itself. */
const LINKS = "bambu-connect://";
/** How the names of sliced files end. */
const SLICED = /(\.gcode)?\.3mf$/i;

export const hasBambuConnect = () => app.getApplicationNameForProtocol(LINKS) !== "";

/** Gives a job's sliced file to Bambu Connect. Answers why not, or an empty text. */
export async function handOff(jobId: string): Promise<string> {
  if (!hasBambuConnect()) return "Bambu Connect is not installed on this computer.";
  try {
    const { queue } = await import("./quarn-services");
    const { sha256, name } = await queue.handOff({ jobId });
    const answer = await serverFetch(`/blobs/${sha256}`);
    if (!answer.ok) {
      discard(answer);
      return `The sliced file could not be fetched (${answer.status}).`;
    }
    // Disks take names of up to 255 letters.
    const plain = name
      .replace(/[^A-Za-z0-9_ .-]/g, "")
      .replace(SLICED, "")
      .slice(0, 120);
    const fileName = `${plain.trim() ? plain : "Print"}.gcode.3mf`;
    // In a folder of its own: another print may come down to the same name, as one in Cyrillic does.
    const folder = join(app.getPath("temp"), "quarn-bambu-connect", sha256.slice(0, 12));
    const path = join(folder, fileName);
    await saveBody(answer, sha256, path);
    await shell.openExternal(importLink(path, name));
    track("print_handed_to_bambu_connect");
    return "";
  } catch (failure) {
    return messageOf(failure);
  }
}

function importLink(path: string, name: string): string {
  const query = new URLSearchParams({ path, name, version: "1.0.0" });
  // Bambu Connect takes a "+" for itself, not for a space.
  return `${LINKS}import-file?${query.toString().replaceAll("+", "%20")}`;
}
