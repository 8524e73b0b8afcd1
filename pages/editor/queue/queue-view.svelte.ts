import { grouped } from "../../../engine/grouped";
import { type Bed, BedState, JobState } from "../../../protocol";
import { moveJob } from "../../queue/move-job";
import { live } from "../../server/live.svelte";
import { queue } from "../../server/transport";
import type { BedDocument } from "../document/bed-document.svelte";
import type { Change } from "../document/change";
import { newIn } from "../document/edited-plates.svelte";
import { isFault, isUnheard } from "../document/failure-kinds";
import { type LostPrint, LostPrints } from "./lost-prints";
import { placedAt, type QueuePlace, queueOrder } from "./queue-order";

/** A document's plates as they stand in the queue, and the view in which the queue is arranged. */
export class QueueView {
  /** The queue is shown to be arranged, not the sets as they are. */
  arranging = $state(false);
  /** Plates in the view of the queue that are not in the queue. */
  fresh = $state.raw<ReadonlySet<string>>(new Set());
  readonly #document: BedDocument;
  readonly #lost = new LostPrints();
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

  /** Remembers what waits of the plates while their page follows it, should others delete them. */
  followQueue(): void {
    $effect(() => this.#lost.see(this.#document.plates, live.queue, (id) => live.bed(id)));
    $effect(() => () => this.#lost.unsee());
  }

  /** Notes what an edit did to the plates: those that it made stay in the view, though not queued. */
  note(edit: Change): void {
    this.#lost.note(edit, live.queue);
    if (this.arranging) this.#keep(newIn(edit.before, edit.after));
  }

  #keep(plates: readonly Bed[]): void {
    if (plates.length > 0) this.fresh = new Set([...this.fresh, ...plates.map(({ id }) => id)]);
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
   * Puts plates in the queue once they are saved: all that hold parts, those picked, or the one open.
   * Those ready start by themselves, the others wait. Gives the plates that are queued.
   */
  async queue(all: boolean, ready: boolean, picked: readonly string[]): Promise<Bed[]> {
    const document = this.#document;
    // Another may be opened while these are being saved.
    const { id: open } = document;
    await document.allSaved();
    const filled = document.plates.filter(({ items }) => items.length > 0);
    const chosen = picked.length > 0 ? filled.filter(({ id }) => picked.includes(id)) : undefined;
    const plates = all ? filled : (chosen ?? document.plates.filter(({ id }) => id === open));
    await queue.enqueue({ bedIds: plates.map(({ id }) => id), count: 1, later: !ready });
    await live.refreshQueue();
    return plates;
  }

  /** Brings the queue into line with the plates as they are saved. */
  settleQueue(): Promise<void> {
    // The next one sees in the queue what this one did.
    const settled = this.#settling.then(async () => {
      await this.#queueAgain();
      if (this.arranging) await this.#settleShown();
    });
    this.#settling = settled.catch(() => {});
    return settled;
  }

  /** Queues what waited for plates that went and are back, at the end of its part of the queue. */
  async #queueAgain(): Promise<void> {
    const prints = this.#lost.back(this.#document.held);
    if (prints.length === 0) return;
    await live.refreshQueue();
    // The plate may be back before the server knew that it had gone.
    const there = new Set(this.queued.map(({ bedId }) => bedId));
    const gone = prints.filter(({ bedId }) => !there.has(bedId));
    try {
      for (const alike of grouped(gone, ({ later, count }) => `${later} ${count}`).values()) {
        const [{ later, count }] = alike as [LostPrint];
        await queue.enqueue({ bedIds: alike.map(({ bedId }) => bedId), later, count });
      }
      this.#lost.forget(prints);
    } catch (failure) {
      // What is refused would be at every save.
      if (!isUnheard(failure) && !isFault(failure)) this.#lost.forget(prints);
      throw failure;
    } finally {
      await live.refreshQueue();
    }
  }

  /**
   * Of the plates shown to be arranged, those that were emptied lose their waiting prints, and those
   * that hold parts and were never queued wait for later.
   */
  async #settleShown(): Promise<void> {
    const shown = this.#document.held.filter(({ id }) => !this.hidden.has(id));
    const ofBed = new Map(live.queue.map((job) => [job.bedId, job]));
    const emptied = shown.filter(({ id, items }) => items.length === 0 && ofBed.has(id));
    const waiting = live.queue.filter(
      ({ state, bedId }) => state === JobState.QUEUED && emptied.some(({ id }) => id === bedId),
    );
    const unqueued = shown.filter(
      ({ id, items, state }) => items.length > 0 && state === BedState.HELD && !ofBed.has(id),
    );
    if (waiting.length + unqueued.length === 0) return;
    this.#keep([...unqueued, ...emptied]);
    try {
      await Promise.all(waiting.map(({ id }) => queue.cancelJob({ jobId: id })));
      const bedIds = unqueued.map(({ id }) => id);
      if (bedIds.length > 0) await queue.enqueue({ bedIds, count: 1, later: true });
    } finally {
      await live.refreshQueue();
    }
  }
}
