import { type Bed, BedState, JobState, type Target } from "../../protocol";
import { message } from "../data/formats";
import { moveJob } from "../queue/move-job";
import { live } from "../server/live.svelte";
import { beds, folders, queue } from "../server/transport";
import { PartEditor } from "./part-editor.svelte";
import { placedAt } from "./queue-order";
import { type SettingsChoice, withChoice } from "./settings-choice";
import { timed } from "./timed";

/**
 * A bed as it is edited, with the beds opened together with it. What is done to it is done in the
 * order asked and shows at once: its promise ends then, and fails with why it could not be done.
 */
export class Editor extends PartEditor {
  #settling: Promise<unknown> = Promise.resolve();

  /** Names the plate open, or another one. */
  async rename(name: string, bedId = this.id): Promise<void> {
    if (!this.holds(bedId)) await this.load();
    if (!this.holds(bedId)) throw new Error(this.error || "This bed is gone");
    await this.act("", (plates) =>
      plates.map((plate) =>
        plate.id === bedId ? { ...plate, name, title: name || plate.title } : plate,
      ),
    );
  }

  /** Gives the plates acted on the settings that were chosen, and only those, or other printers. */
  settings({ chosen, target }: { chosen?: SettingsChoice; target?: Target }): Promise<void> {
    const { acting } = this;
    const run = (plates: Bed[]) =>
      plates.map((plate) => {
        if (!acting.includes(plate.id)) return plate;
        const aimed = target ? { ...plate, target } : plate;
        return chosen ? withChoice(aimed, chosen, live.catalog) : aimed;
      });
    return timed("option", () => this.act("", run));
  }

  deletePlate(id: string): Promise<void> {
    let known: Set<string> | undefined;
    return this.act("deleted a plate", (plates) =>
      plates.flatMap((plate) => {
        if (plate.id !== id) return plate;
        known ??= new Set(plate.items.map((item) => item.id));
        // Parts that others put on it meanwhile were not meant.
        const items = plate.items.filter((item) => !known?.has(item.id));
        return items.length > 0 ? { ...plate, items } : [];
      }),
    );
  }

  /** Moves other beds into the folder of the plate open, where they become plates beside it. */
  async addPlates(bedIds: string[]): Promise<void> {
    const toFolderId = this.bed?.folderId;
    if (!toFolderId)
      throw new Error(
        "A bed at the top has no folder to add plates to: move it into a folder first",
      );
    await this.allSaved();
    await folders.move({ bedIds, toFolderId });
    await this.load();
  }

  /** Gives a new bed that holds what the plate open holds. */
  async copy(): Promise<Bed | undefined> {
    const { id: bedId } = this;
    await this.allSaved();
    return (await beds.copyBed({ bedId })).bed;
  }

  /**
   * Puts plates in the queue once they are saved: all that hold parts, those chosen together, or the
   * one open. Those ready start by themselves, the others wait. Gives the plates that are queued.
   */
  async queue(all: boolean, ready: boolean): Promise<Bed[]> {
    // Others may be opened while these are being saved.
    const { id: open, picked } = this;
    await this.allSaved();
    const filled = this.plates.filter(({ items }) => items.length > 0);
    const chosen = picked.length > 0 ? filled.filter(({ id }) => picked.includes(id)) : undefined;
    const plates = all ? filled : (chosen ?? this.plates.filter(({ id }) => id === open));
    await queue.enqueue({ bedIds: plates.map(({ id }) => id), count: 1, later: !ready });
    await live.refreshQueue();
    return plates;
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

  protected override saved(): Promise<void> {
    if (!this.arranging) return Promise.resolve();
    // The next one sees in the queue what this one did.
    const settled = this.#settling.then(() => this.settleQueue());
    this.#settling = settled;
    return settled;
  }

  /**
   * Brings the queue into line with the plates that are shown to be arranged: those that were emptied
   * lose their waiting prints, and those that hold parts and were never queued wait for later.
   */
  async settleQueue(): Promise<void> {
    const shown = this.held.filter(({ id }) => !this.hidden.has(id));
    const ofBed = new Map(live.queue.map((job) => [job.bedId, job]));
    const emptied = shown.filter(({ id, items }) => items.length === 0 && ofBed.has(id));
    const waiting = live.queue.filter(
      ({ state, bedId }) => state === JobState.QUEUED && emptied.some(({ id }) => id === bedId),
    );
    const unqueued = shown.filter(
      ({ id, items, state }) => items.length > 0 && state === BedState.HELD && !ofBed.has(id),
    );
    if (waiting.length + unqueued.length === 0) return;
    const bedIds = unqueued.map(({ id }) => id);
    this.fresh = new Set([...this.fresh, ...bedIds, ...emptied.map(({ id }) => id)]);
    try {
      await Promise.all(waiting.map(({ id }) => queue.cancelJob({ jobId: id })));
      if (bedIds.length > 0) await queue.enqueue({ bedIds, count: 1, later: true });
    } catch (failure) {
      this.refused = message(failure);
    }
    await live.refreshQueue();
  }
}
