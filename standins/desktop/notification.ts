/*
 * Keeps the notifications on the screen in one list, oldest first, and turns a person's touch into
 * their events. Showing adds to the list and closing takes out, so the positions that
 * touchNotification takes shift down once an older one has closed.
 */
import type { NotificationConstructorOptions } from "electron";
import { asked } from "./desk";
import { checkOptions, Emitter } from "./strict";

const shown: Notification[] = [];

export class Notification extends Emitter {
  readonly title: string;
  readonly body: string;

  constructor(options: NotificationConstructorOptions = {}) {
    super("Notification", ["show", "click", "close", "failed"]);
    checkOptions("Notification", options, ["title", "body", "silent", "icon", "urgency"]);
    this.title = options.title ?? "";
    this.body = options.body ?? "";
  }

  static isSupported = (): boolean => true;

  show(): void {
    // Showing one again keeps its position, but still reports it and emits the event.
    if (!shown.includes(this)) shown.push(this);
    asked("notification", { title: this.title, body: this.body });
    this.emit("show", {});
  }
  close(): void {
    const at = shown.indexOf(this);
    // One that is not on the list closes silently, so "close" is not emitted twice in a row.
    if (at < 0) return;
    shown.splice(at, 1);
    this.emit("close", {});
  }
}

/**
 * The person clicks or closes one of the notifications on the screen, the oldest being 0, or it moves
 * to where those are gathered that nobody has touched.
 */
export function touchNotification(event: string, index: number): void {
  // A timeout emits "close" but leaves the notification listed, so the same index can still click
  // it.
  const one = shown[index];
  if (!one) throw new Error(`There is no notification ${index}.`);
  if (event === "click") one.emit("click", {});
  else if (event === "close") one.close();
  else if (event === "timeout") one.emit("close", { reason: "timedOut" });
  else throw new Error(`A notification can be clicked or closed, but has no "${event}".`);
}
