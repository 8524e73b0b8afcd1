import { Notification } from "electron";
import { openWindow } from "./opening";
import { surroundings } from "./surroundings";

/** Kept for as long as they can be clicked, since the click on one that nobody holds is lost. */
const shown = new Set<Notification>();

/** Linux alone reads the text under the title as markup. */
const plain = (text: string) =>
  surroundings.platform === "linux"
    ? text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;")
    : text;

export function notify(title: string, body: string) {
  if (!Notification.isSupported()) return;
  const notice = new Notification({ title, body: plain(body) });
  shown.add(notice);
  notice.on("close", ({ reason }) => {
    // On Windows it has only moved to the Action Center.
    if (reason !== "timedOut") shown.delete(notice);
  });
  notice.on("click", () => {
    shown.delete(notice);
    openWindow("/notifications");
  });
  notice.on("failed", (_event, why) => {
    shown.delete(notice);
    console.error("A notification could not be shown:", why);
  });
  notice.show();
}
