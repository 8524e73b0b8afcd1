import { type Bed, JobState } from "../../../protocol";
import { moveJob } from "../../queue/move-job";
import { live } from "../../server/live.svelte";
import { queue } from "../../server/transport";
import type { BedDocument } from "../document/bed-document.svelte";
import type { Change } from "../document/change";
import { newIn } from "../document/edited-plates.svelte";
import { isRefusal } from "../document/failure-kinds";
import { placedAt, type QueuePlace, queueOrder } from "./queue-order";

/** A document's plates as they stand in the queue, and the view in which the queue is arranged. */
export class QueueView {
  /** The queue is shown to be arranged, not the sets as they are. */
  arranging = $state(false);
  /** Plates that are not in the queue yet, with how often they will be once they hold parts. */
  fresh = $state.raw<ReadonlyMap<string, number>>(new Map());
  /** New plates are still to be queued, which nobody would do if the page went now. */
  owes = $state(false);
  /** Plates that were queued here once: those that come back have the prints that are left of these. */
  readonly #settled = new Set<string>();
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
      .filter(({ id }) => places.has(id) || this.fresh.has(id))
      .toSorted((a, b) => placeOf(a) - placeOf(b));
  });
  readonly hidden: ReadonlySet<string> = $derived.by(() => {
    const shown = new Set(this.shown);
    return new Set(this.#document.plates.filter((plate) => !shown.has(plate)).map(({ id }) => id));
  });

  constructor(document: BedDocument) {
    this.#document = document;
  }

  /**
   * Notes how often plates that an edit has made are to be queued: what was laid on them from another
   * plate prints as often as before. In the view, others are queued once they hold parts.
   */
  planPrints({ before, after }: Change): void {
    const made = newIn(before, after).filter(({ id }) => !this.#settled.has(id));
    if (made.length === 0) return;
    const counts = made.map(({ id, items: [first] }): [string, number] => {
      const from = before.find(({ items }) => items.some((item) => item.id === first?.id));
      const [ready, later] = from ? this.prints(from.id) : [0, Number(this.arranging)];
      return [id, ready + later];
    });
    this.fresh = new Map([...this.fresh, ...counts].filter(([, count]) => count > 0));
    this.owes = this.fresh.size > 0;
  }

  /** How many prints of a plate are ready, and how many wait for later, or soon will. */
  prints(id: string): [ready: number, later: number] {
    const jobs = live.queue.filter((job) => job.bedId === id && job.state === JobState.QUEUED);
    if (jobs.length === 0) return [0, this.fresh.get(id) ?? 0];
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
    this.#settling = settled.catch((failure) => {
      this.owes = !isRefusal(failure);
    });
    return settled;
  }

  /** Has new plates that hold parts wait for later. */
  async #settle(): Promise<void> {
    if (this.fresh.size === 0) return;
    // With a plate that undo brought back, its prints are there again.
    await this.#readQueue();
    // What is done meanwhile is followed by a save of its own, and by this.
    if (!this.#document.settled) return;
    const isQueued = (id: string) => live.queue.some(({ bedId }) => bedId === id);
    const bedIds = this.#document.onServer
      .filter(({ id, items }) => items.length > 0 && !isQueued(id))
      .flatMap(({ id }) => Array<string>(this.fresh.get(id) ?? 0).fill(id));
    if (bedIds.length > 0)
      await queue.enqueue({ bedIds, count: 1, later: true }).finally(() => live.refreshQueue());
    // Once it was queued, a plate leaves the view as any other does: when it prints.
    for (const id of this.fresh.keys()) if (isQueued(id)) this.#settled.add(id);
    this.fresh = new Map([...this.fresh].filter(([id]) => !isQueued(id)));
    this.owes = false;
  }

  async #readQueue(): Promise<void> {
    await live.refreshQueue();
    const { problem, detail } = live.queueFresh;
    if (problem) throw new Error(detail || problem);
  }
}
