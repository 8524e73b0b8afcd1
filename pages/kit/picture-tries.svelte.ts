import { shop } from "./shop";

/**
 * Whether a picture could not be loaded. Every new one is tried, whatever became of the last, and that
 * again at a new connection. One that failed may also have been lost in a gap that ended none: it is
 * tried once more when quarn is next heard.
 */
export class PictureTries {
  readonly #src: () => string | undefined;
  /** When quarn had last been heard as each try failed. */
  #failures = $derived.by((): number[] => {
    void [this.#src(), shop().connected];
    return [];
  });

  constructor(src: () => string | undefined) {
    this.#src = src;
  }

  get failed(): boolean {
    const { length, 0: heard } = this.#failures;
    return length > 1 || (length === 1 && heard === shop().heardAt);
  }

  readonly fail = () => {
    this.#failures = [...this.#failures, shop().heardAt];
  };
}
