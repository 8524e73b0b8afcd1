/** How long a notification that popped out stays. */
const STAY_MS = 6000;
/** A timer may fire a little early. */
const EARLY_MS = 50;

/** Since when each notification has been on show; those only counted are on show too. */
export class Stays {
  readonly #since = new Map<string, number>();

  /** How long until the first of these has been on show long enough. */
  left(ids: string[], now: number): number {
    return Math.min(...ids.map((id) => this.#began(id, now))) + STAY_MS - now;
  }

  /** Those that have been. */
  over(ids: string[], now: number): string[] {
    return ids.filter((id) => this.#began(id, now) + STAY_MS <= now + EARLY_MS);
  }

  /** All of them start again. */
  restart(ids: string[], now: number): void {
    for (const id of ids) this.#since.set(id, now);
  }

  #began(id: string, now: number): number {
    const since = this.#since.get(id) ?? now;
    this.#since.set(id, since);
    return since;
  }
}
