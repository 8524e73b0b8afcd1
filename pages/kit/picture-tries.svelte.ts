import { shop } from "./shop";

/**
 * Whether a picture could not be loaded. Every new one is tried, whatever became of the last, and that
 * again once quarn is back.
 */
export class PictureTries {
  readonly #src: () => string | undefined;
  failed = $derived.by(() => {
    void [this.#src(), shop().connected];
    return false;
  });

  constructor(src: () => string | undefined) {
    this.#src = src;
  }
}
