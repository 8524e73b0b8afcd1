import { type Bed, type Job, JobState } from "../../../protocol";
import type { Change } from "../document/change";

/** Prints of a bed in one part of the queue. */
export interface LostPrint {
  bedId: string;
  later: boolean;
  count: number;
}

/** What waits of a bed, with the parts that lie on it. */
interface Waiting {
  parts: string;
  prints: LostPrint[];
  /** The bed as the list of all told of it then, perhaps from before these prints were queued. */
  told?: Bed;
}

/** The prints that waited for plates which were taken away or emptied, should they come back. */
export class LostPrints {
  /** By bed: what waits now. */
  readonly #waiting = new Map<string, Waiting>();
  readonly #lost = new Map<string, Waiting>();
  #back = new Set<string>();

  /**
   * Notes what waits now; `told` gives a bed as the list of all tells of it. When others delete a bed,
   * the queue may have lost its prints before anybody knows.
   */
  see(plates: readonly Bed[], queue: readonly Job[], told: (bedId: string) => Bed | undefined) {
    const there = new Set(plates.map(({ id }) => id));
    for (const [id, waiting] of this.#waiting) {
      if (there.has(id)) continue;
      this.#lost.set(id, waiting);
      this.#waiting.delete(id);
    }
    for (const plate of plates) {
      const prints = printsOf(plate.id, queue);
      const bed = told(plate.id);
      const before = this.#waiting.get(plate.id);
      if (prints.length > 0)
        this.#waiting.set(plate.id, { parts: partsOn(plate), prints, told: bed });
      else if (before && bed?.queued === 0 && bed !== before.told) this.#waiting.delete(plate.id);
    }
  }

  /** What waits is no longer followed. */
  unsee(): void {
    this.#waiting.clear();
  }

  /** Notes what an edit takes away and brings back. */
  note({ before, after }: Change, queue: readonly Job[]): void {
    const [was, is] = [before, after].map(
      (plates) => new Map(plates.map((plate) => [plate.id, partsOn(plate)])),
    ) as [Map<string, string>, Map<string, string>];
    for (const [id, parts] of was) {
      if (!parts || is.get(id)) continue;
      const isComingBack = this.#back.delete(id);
      const prints = printsOf(id, queue);
      if (prints.length > 0) this.#lost.set(id, { parts, prints });
      else if (!isComingBack) this.#lost.delete(id);
      this.#waiting.delete(id);
    }
    // With other parts on, nobody has said that it is to be printed.
    for (const [id, parts] of is)
      if (parts && !was.get(id) && this.#lost.get(id)?.parts === parts) this.#back.add(id);
  }

  /** The prints to queue again, of plates that are back as they were. */
  back(plates: readonly Bed[]): LostPrint[] {
    return plates.flatMap(({ id }) => (this.#back.has(id) && this.#lost.get(id)?.prints) || []);
  }

  /** They are in the queue. */
  forget(prints: readonly LostPrint[]): void {
    for (const { bedId } of prints) {
      this.#lost.delete(bedId);
      this.#back.delete(bedId);
    }
  }
}

const partsOn = ({ items }: Bed) =>
  items
    .map(({ id }) => id)
    .sort()
    .join();

function printsOf(bedId: string, queue: readonly Job[]): LostPrint[] {
  const waiting = queue.filter((job) => job.bedId === bedId && job.state === JobState.QUEUED);
  return [false, true].flatMap((later) => {
    const count = waiting.filter((job) => job.later === later).length;
    return count > 0 ? [{ bedId, later, count }] : [];
  });
}
