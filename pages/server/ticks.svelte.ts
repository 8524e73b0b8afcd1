import { detached } from "./slot.svelte";

class Count {
  value = $state(0);
}

/** Counts by id. Who reads the count of one id hears of that id alone. */
export class Ticks {
  readonly #counts = new Map<string, Count>();

  get(id: string): number {
    return this.#count(id).value;
  }

  tick(id: string): void {
    this.#count(id).value++;
  }

  #count(id: string): Count {
    const found = this.#counts.get(id);
    if (found) return found;
    // Who asks first would not follow a count of its own making.
    const count = detached(() => new Count());
    this.#counts.set(id, count);
    return count;
  }
}
