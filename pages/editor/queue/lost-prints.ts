import { type Bed, type Job, JobState } from "../../../protocol";
import type { Change } from "../document/change";

/** Prints of a bed in one part of the queue. */
export interface LostPrint {
  bedId: string;
  later: boolean;
  count: number;
}

/** The prints that waited for plates which a person took away or emptied, should they come back. */
export class LostPrints {
  /** By bed, with the parts that lay on it. */
  readonly #lost = new Map<string, { parts: string; prints: LostPrint[] }>();
  #back = new Set<string>();

  /** Notes what an edit takes away and brings back. */
  note({ before, after }: Change, queue: readonly Job[]): void {
    const filled = new Map(after.map((plate) => [plate.id, partsOn(plate)]));
    for (const plate of before) {
      const parts = partsOn(plate);
      if (!parts || filled.get(plate.id)) continue;
      this.#back.delete(plate.id);
      const prints = printsOf(plate.id, queue);
      if (prints.length > 0) this.#lost.set(plate.id, { parts, prints });
    }
    // With other parts on, nobody has said that it is to be printed.
    for (const [id, parts] of filled)
      if (parts && this.#lost.get(id)?.parts === parts) this.#back.add(id);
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
