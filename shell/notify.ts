import { Notification } from "electron";
import { openWindow } from "./opening";
import { surroundings } from "./surroundings";

/**
 * Kept for as long as they can be clicked, since the click on one that nobody holds is lost; by the ids
 * of what they tell of.
 */
const shown = new Map<string, Notification>();

/** Linux alone reads the text under the title as markup. */
const plain = (text: string) =>
  surroundings.platform === "linux"
    ? text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;")
    : text;

export function notify(title: string, body: string, id: string) {
  if (!Notification.isSupported()) return;
  const notice = new Notification({ title, body: plain(body) });
  shown.set(id, notice);
  notice.on("close", ({ reason }) => {
    // On Windows it has only moved to the Action Center.
    if (reason !== "timedOut") shown.delete(id);
  });
  notice.on("click", () => {
    shown.delete(id);
    openWindow("/notifications");
  });
  notice.on("failed", (_event, why) => {
    shown.delete(id);
    console.error("A notification could not be shown:", why);
  });
  notice.show();
}

/** Takes those from the system's list that tell of anything but these. */
export function keepNotices(ids: unknown) {
  if (!Array.isArray(ids)) return;
  for (const [id, notice] of shown) {
    if (ids.includes(id)) continue;
    shown.delete(id);
    notice.close();
  }
}
