import { type Bed, BedState, type Job, JobState } from "../../../protocol";
import { moveJob } from "../../queue/move-job";
import { live } from "../../server/live.svelte";
import { queue } from "../../server/transport";
import type { BedDocument } from "../document/bed-document.svelte";
import type { Change } from "../document/change";
import { newIn } from "../document/edited-plates.svelte";
import { isRefusal } from "../document/failure-kinds";
import type { Step } from "../document/undo-steps.svelte";
import { cancel, type LostPrint, queueAgain, waitingOf, withPrints } from "./lost-prints";
import { placedAt, type QueuePlace, queueOrder } from "./queue-order";

const idsOf = (plates: readonly Bed[]) => plates.map(({ id }) => id);

/** A document's plates as they stand in the queue, and the view in which the queue is arranged. */
export class QueueView {
  /** The queue is shown to be arranged, not the sets as they are. */
  arranging = $state(false);
  /** Plates in the view of the queue that are not in the queue. */
  fresh = $state.raw<ReadonlySet<string>>(new Set());
  readonly #document: BedDocument;
  /** Prints to queue again as soon as their plates are back. */
  #returning = $state.raw<LostPrint[]>([]);
  /** Prints that went with their plates, which the server may not have heard of. */
  #leaving: LostPrint[] = [];
  /** What waits of each plate that is there, and what did of those that others have deleted. */
  readonly #waiting = new Map<string, LostPrint[]>();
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
    $effect(() => {
      for (const { id, queued } of this.#document.plates) {
        const prints = waitingOf([id], live.queue);
        if (prints.length > 0) this.#waiting.set(id, prints);
        // While others delete a plate, the queue may lose its prints before the plate itself is gone.
        else if (queued === 0) this.#waiting.delete(id);
      }
    });
    $effect(() => () => this.#waiting.clear());
  }

  /** Prints that undo gives back are not all in the queue yet. */
  get givesBack(): boolean {
    return this.#filled(this.#returning).length > 0;
  }

  /** Has the prints of plates that others deleted come back with them. */
  bringBackDeleted({ before, after }: Change): void {
    for (const { id } of newIn(before, after)) {
      this.#returning = [...this.#returning, ...(this.#waiting.get(id) ?? [])];
      this.#waiting.delete(id);
    }
  }

  /**
   * A step keeps the prints that it takes out of the queue, and gives back those that it has kept.
   * `queue` is as it was before.
   */
  stepped(step: Step, { before, after }: Change, queue: readonly Job[]): void {
    const there = new Set(idsOf(this.#printable(after)));
    const gone = idsOf(this.#printable(before)).filter((id) => !there.has(id));
    if (gone.length + step.lost.length === 0) return;
    for (const id of gone) this.#waiting.delete(id);
    const returning = [...this.#returning, ...step.lost];
    // Some of them may be in the queue already, though not where they stood.
    const back = new Set(returning.map(({ job }) => job.bedId));
    const others = queue.filter(
      ({ bedId, state }) => state !== JobState.QUEUED || !back.has(bedId),
    );
    step.lost = waitingOf(gone, withPrints(others, returning)).map((print) =>
      // One that is just being queued again stays the same print.
      Object.assign(returning.find(({ job }) => job === print.job) ?? print, print),
    );
    this.#returning = returning.filter(({ job }) => !gone.includes(job.bedId));
    const leaving = [...this.#leaving, ...step.lost];
    this.#leaving = leaving.filter((print) => !this.#returning.includes(print));
  }

  /** While the queue is arranged, an emptied plate loses its prints. */
  #printable(plates: Bed[]): Bed[] {
    return this.arranging ? plates.filter(({ items }) => items.length > 0) : plates;
  }

  /** Plates that an edit has made stay in the view, though not queued. */
  keepNew({ before, after }: Change): void {
    if (this.arranging) this.#keep(newIn(before, after));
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
    return this.#settle(async () => {
      await this.#queueAgain();
      if (this.arranging) await this.#settleShown();
    });
  }

  /** Gives back prints that had to wait for parts on their plates, which others may have put there. */
  giveBack(): Promise<void> {
    return this.#settle(() => this.#queueAgain());
  }

  #settle(work: () => Promise<void>): Promise<void> {
    // The next one sees in the queue what this one did.
    const settled = this.#settling.then(async () => {
      // A plate may be on its way out, or back: this follows once that is saved too.
      if (this.#document.settled) await work();
    });
    this.#settling = settled.catch(() => {});
    return settled;
  }

  /** Queues what waited for plates that went and are back; for an empty one, once there are parts on it. */
  async #queueAgain(): Promise<void> {
    const returning = this.#returning;
    const filled = this.#filled(returning);
    let refusal: unknown;
    if (filled.length > 0) {
      try {
        await queueAgain(filled, this.#leaving);
      } catch (failure) {
        if (!isRefusal(failure)) throw failure;
        refusal = failure;
      }
      // Until it is known where they stand now, they are remembered where they stood.
      await this.#readQueue();
    }
    // What is refused would be at every save. Where a step has changed this, it is followed by another save.
    if (this.#returning === returning) {
      this.#returning = returning.filter(
        (print) => !filled.includes(print) && this.#document.holds(print.job.bedId),
      );
      this.#leaving = [];
    }
    if (refusal) throw refusal;
  }

  /** Those of these prints whose plates have parts on them. */
  #filled(prints: readonly LostPrint[]): LostPrint[] {
    const filled = this.#document.plates.filter(({ items }) => items.length > 0);
    const ids = new Set(idsOf(filled));
    return prints.filter(({ job }) => ids.has(job.bedId));
  }

  async #readQueue(): Promise<void> {
    await live.refreshQueue();
    const { problem, detail } = live.queueFresh;
    if (problem) throw new Error(detail || problem);
  }

  /**
   * Of the plates shown to be arranged, those that were emptied lose their waiting prints, and those
   * that hold parts and were never queued wait for later.
   */
  async #settleShown(): Promise<void> {
    if (live.queueFresh.problem) await this.#readQueue();
    const shown = this.#document.onServer.filter(({ id }) => !this.hidden.has(id));
    const ofBed = new Map(live.queue.map((job) => [job.bedId, job]));
    const returning = new Set(this.#returning.map(({ job }) => job.bedId));
    const emptied = shown.filter(({ id, items }) => items.length === 0 && ofBed.has(id));
    const waiting = live.queue.filter(
      ({ state, bedId }) => state === JobState.QUEUED && emptied.some(({ id }) => id === bedId),
    );
    const isUnqueued = ({ id, state }: Bed) =>
      state === BedState.HELD && !ofBed.has(id) && !returning.has(id);
    const unqueued = shown.filter((plate) => plate.items.length > 0 && isUnqueued(plate));
    if (waiting.length + unqueued.length === 0) return;
    this.#keep([...unqueued, ...emptied]);
    try {
      await Promise.all(waiting.map(({ id }) => cancel(id)));
      const bedIds = unqueued.map(({ id }) => id);
      if (bedIds.length > 0) await queue.enqueue({ bedIds, count: 1, later: true });
    } finally {
      await live.refreshQueue();
    }
  }
}
