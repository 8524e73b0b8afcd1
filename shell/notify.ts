import { Notification } from "electron";
import { openWindow } from "./opening";

/** Kept while they are shown, since the click on one that nobody holds is lost. */
const shown = new Set<Notification>();

export function notify(title: string, body: string) {
  if (!Notification.isSupported()) return;
  const notice = new Notification({ title, body });
  shown.add(notice);
  notice.on("close", () => shown.delete(notice));
  notice.on("click", () => openWindow("/notifications"));
  notice.show();
}
