import { type Bed, JobState } from "../../../protocol";
import { moveJob } from "../../queue/move-job";
import { live } from "../../server/live.svelte";
import { queue } from "../../server/transport";
import type { BedDocument } from "../document/bed-document.svelte";
import type { Change } from "../document/change";
import { newIn } from "../document/edited-plates.svelte";
import { placedAt, type QueuePlace, queueOrder } from "./queue-order";

/** A document's plates as they stand in the queue, and the view in which the queue is arranged. */
export class QueueView {
  /** The queue is shown to be arranged, not the sets as they are. */
  arranging = $state(false);
  /** How often plates made here are still to be queued, once they hold parts; 0 when they have been. */
  #due = $state.raw<ReadonlyMap<string, number>>(new Map());
  readonly #document: BedDocument;
  #settling: Promise<unknown> = Promise.resolve();

  /** The beds of the queue, each at its first print. */
  readonly queued: QueuePlace[] = $derived(queueOrder(live.queue));
  /** The plates of the view, in its order. */
  readonly shown: Bed[] = $derived.by(() => {
    const { plates } = this.#document;
    if (!this.arranging) return plates;
    const places = new Map(this.queued.map(({ bedId }, i) => [bedId, i]));
    const placeOf = ({ id }: Bed) => places.get(id) ?? places.size;
    return plates
      .filter(({ id }) => places.has(id) || this.#due.get(id))
      .toSorted((a, b) => placeOf(a) - placeOf(b));
  });
  readonly hidden: ReadonlySet<string> = $derived.by(() => {
    const shown = new Set(this.shown);
    return new Set(this.#document.plates.filter((plate) => !shown.has(plate)).map(({ id }) => id));
  });
  /** Parts lie on plates that are still to be queued, which nobody would do if the page went now. */
  readonly owes: boolean = $derived.by(() =>
    this.#document.plates.some(({ id, items }) => items.length > 0 && this.#due.get(id)),
  );

  constructor(document: BedDocument) {
    this.#document = document;
  }

  /**
   * Notes how often plates that an edit has made are to be queued: what was laid on them from another
   * plate prints as often as before. In the view, others are queued once they hold parts.
   */
  planPrints({ before, after }: Change): void {
    const due = new Map(this.#due);
    for (const { id, items } of newIn(before, after)) {
      // One that was queued and comes back has the prints that are left of these.
      if (due.get(id) === 0) continue;
      const from = before.find((plate) => plate.items.some((item) => item.id === items[0]?.id));
      const [ready, later] = from ? this.prints(from.id) : [0, Number(this.arranging)];
      if (ready + later > 0) due.set(id, ready + later);
      else due.delete(id);
    }
    this.#due = due;
  }

  /** How many prints of a plate are ready, and how many wait for later, or soon will. */
  prints(id: string): [ready: number, later: number] {
    const jobs = live.queue.filter((job) => job.bedId === id && job.state === JobState.QUEUED);
    if (jobs.length === 0) return [0, this.#due.get(id) ?? 0];
    const later = jobs.filter((job) => job.later).length;
    return [jobs.length - later, later];
  }

  /** A plate's place in the queue, counted from 1; 0 when it is not there. */
  numberOf(id: string): number {
    return this.queued.findIndex(({ bedId }) => bedId === id) + 1;
  }

  queuePart(id: string): "" | "Ready" | "Later" {
    const place = this.queued.find(({ bedId }) => bedId === id);
    if (!place) return "";
    return place.later ? "Later" : "Ready";
  }

  async renumber(id: string, number: number): Promise<void> {
    const move = placedAt(this.queued, id, number);
    if (move) await moveJob(move.jobId, move.before, move.later);
  }

  /**
   * Puts plates in the queue once they are saved. Those ready start by themselves, the others wait.
   * Gives those that are queued, without any that are gone by then.
   */
  async queue(ids: readonly string[], ready: boolean): Promise<Bed[]> {
    const document = this.#document;
    await document.allSaved();
    const plates = document.plates.filter(({ id, items }) => ids.includes(id) && items.length > 0);
    if (plates.length === 0) throw new Error("It was deleted or emptied meanwhile");
    await queue.enqueue({ bedIds: plates.map(({ id }) => id), count: 1, later: !ready });
    // Until its new state shows, a plate looks as if it could still be queued.
    await Promise.all([live.refreshQueue(), document.load()]);
    return plates;
  }

  /** Brings the queue into line with the plates as they are saved. */
  settleQueue(): Promise<void> {
    // The next one sees in the queue what this one did.
    const settled = this.#settling.then(() => this.#settle());
    this.#settling = settled.catch(() => {});
    return settled;
  }

  /** Has new plates that hold parts wait for later. */
  async #settle(): Promise<void> {
    if (!this.owes) return;
    // With a plate that undo brought back, its prints are there again.
    await this.#readQueue();
    // What is done meanwhile is followed by a save of its own, and by this.
    if (!this.#document.settled) return;
    const isQueued = (id: string) => live.queue.some(({ bedId }) => bedId === id);
    const bedIds = this.#document.onServer
      .filter(({ id, items }) => items.length > 0 && !isQueued(id))
      .flatMap(({ id }) => Array<string>(this.#due.get(id) ?? 0).fill(id));
    if (bedIds.length > 0)
      await queue.enqueue({ bedIds, count: 1, later: true }).finally(() => live.refreshQueue());
    // Once it was queued, a plate leaves the view as any other does: when it prints.
    const isDone = (id: string) => isQueued(id) || bedIds.includes(id);
    this.#due = new Map(Array.from(this.#due, ([id, count]) => [id, isDone(id) ? 0 : count]));
  }

  async #readQueue(): Promise<void> {
    await live.refreshQueue();
    const { problem, detail } = live.queueFresh;
    if (problem) throw new Error(detail || problem);
  }
}
