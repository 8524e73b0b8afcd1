interface Change<T> {
  apply: (value: T) => T;
  /** How many reads had begun when the server took it; more than there can be until then. */
  reads: number;
}

/**
 * What a person changes, laid over what the server last said: it shows at once, until a read that
 * began after the server took it has come, or until the server refuses it.
 */
export class ChangesAhead<T> {
  #changes = $state.raw<Change<T>[]>([]);
  #reads = 0;

  over(said: T): T {
    return this.#changes.reduce((value, { apply }) => apply(value), said);
  }

  /** Gives the number of a read that begins now. */
  beginRead(): number {
    return ++this.#reads;
  }

  /** What was read holds all that the server had taken when it began. */
  endRead(read: number): void {
    this.#drop(({ reads }) => reads < read);
  }

  /** Shows a change and sends it; a refusal takes it back and is passed on. */
  async make(apply: (value: T) => T, send: () => Promise<unknown>): Promise<void> {
    const change: Change<T> = { apply, reads: Number.POSITIVE_INFINITY };
    this.#changes = [...this.#changes, change];
    try {
      await send();
    } catch (refusal) {
      this.#drop((other) => other === change);
      throw refusal;
    }
    change.reads = this.#reads;
  }

  #drop(isDone: (change: Change<T>) => boolean): void {
    if (this.#changes.some(isDone))
      this.#changes = this.#changes.filter((change) => !isDone(change));
  }
}
