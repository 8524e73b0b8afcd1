import { untrack } from "svelte";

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
    // Made apart from whoever asks first, who would not follow a count of its own making.
    untrack(() => $effect.root(() => void this.#counts.set(id, new Count())));
    return this.#count(id);
  }
}
