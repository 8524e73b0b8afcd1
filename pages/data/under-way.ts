import { SvelteSet } from "svelte/reactivity";

/**
 * What was asked for and is not done yet. It belongs to no page: who leaves the one that it was asked
 * for on, and comes back, finds it under way and cannot ask for the same twice.
 */
export class UnderWay {
  readonly #keys = new SvelteSet<string>();

  get any(): boolean {
    return this.#keys.size > 0;
  }

  /** One of these is. */
  has(...keys: string[]): boolean {
    return keys.some((key) => this.#keys.has(key));
  }

  async run<T>(keys: readonly string[], work: () => Promise<T>): Promise<T> {
    for (const key of keys) this.#keys.add(key);
    try {
      return await work();
    } finally {
      for (const key of keys) this.#keys.delete(key);
    }
  }
}
