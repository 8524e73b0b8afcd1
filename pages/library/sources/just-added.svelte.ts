/** How long a thing says that it was added, in milliseconds. */
const SAID_MS = 2500;

/** What was added a moment ago, each since it was last added. */
export class JustAdded {
  #since = $state.raw<ReadonlyMap<string, number>>(new Map());
  #adds = 0;

  has(id: string): boolean {
    return this.#since.has(id);
  }

  mark(ids: readonly string[]): void {
    const add = ++this.#adds;
    this.#since = new Map([...this.#since, ...ids.map((id) => [id, add] as const)]);
    setTimeout(() => {
      this.#since = new Map([...this.#since].filter(([, one]) => one !== add));
    }, SAID_MS);
  }
}
