interface Held<T> {
  read: Promise<T>;
  /** Once it has been read. */
  value?: T;
  bytes: number;
}

interface Bounds<T> {
  number: number;
  bytes: number;
  sizeOf: (value: T) => number;
  /** What must not go yet. */
  stays?: (value: T) => boolean;
  /** Told of each that went, once it has been read. */
  gone?: (value: T) => void;
}

/** What was read last, by name. The oldest goes first when there is too much; failures go at once. */
export class Recent<T> {
  readonly #held = new Map<string, Held<T>>();
  readonly #bounds: Bounds<T>;

  constructor(bounds: Bounds<T>) {
    this.#bounds = bounds;
  }

  get(name: string): Promise<T> | undefined {
    return this.#held.get(name)?.read;
  }

  now(name: string): T | undefined {
    return this.#held.get(name)?.value;
  }

  put(name: string, read: Promise<T>): Promise<T> {
    const held: Held<T> = { read, bytes: 0 };
    this.#held.set(name, held);
    this.#trim();
    read.then(
      (value) => {
        if (this.#held.get(name) !== held) return this.#bounds.gone?.(value);
        held.value = value;
        held.bytes = this.#bounds.sizeOf(value);
        this.#trim();
      },
      () => this.#held.get(name) === held && this.#held.delete(name),
    );
    return read;
  }

  /** Hands it over and forgets it. */
  take(name: string): Promise<T> | undefined {
    const read = this.get(name);
    this.#held.delete(name);
    return read;
  }

  #trim(): void {
    const { number, bytes: most, stays, gone } = this.#bounds;
    let bytes = 0;
    for (const held of this.#held.values()) bytes += held.bytes;
    const newest = [...this.#held.keys()].at(-1);
    for (const [name, { value, bytes: size }] of this.#held) {
      const tooMany = this.#held.size > number;
      if (!tooMany && bytes <= most) return;
      // Dropping what is still being read would not make room.
      if (name === newest || (!tooMany && !size) || (value && stays?.(value))) continue;
      this.#held.delete(name);
      bytes -= size;
      if (value) gone?.(value);
    }
  }
}
