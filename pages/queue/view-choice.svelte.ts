import { recall, remember } from "../data/page-storage";

const KEY = "quarn.queue.view";

export type QueueView = "stack" | "pipeline";

/** How the queue is shown, also after a restart. */
export class Choice2 {
  view = $state<QueueView>(recall(KEY) === "pipeline" ? "pipeline" : "stack");

  set(view: QueueView): void {
    this.view = view;
    remember(KEY, view);
  }
}

export const queueView = new Choice2();
