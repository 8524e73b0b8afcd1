import { forget, recall, remember } from "../../data/page-storage";

/**
 * What a person writes for a printer's changer in place of what is shown. It belongs to the kind of
 * changer it was begun for, whatever others choose meanwhile, and outlives the page until the server has
 * taken it. Made while its component is built.
 */
export class Written {
  text = $state<string>();
  readonly #key: string;

  constructor(what: string, printerId: string, kindId: string) {
    this.#key = `quarn.changer.${what}.${printerId}.${kindId}`;
    this.text = recall(this.#key);
    $effect(() => {
      if (this.text === undefined) forget(this.#key);
      else remember(this.#key, this.text);
    });
  }

  /** Hands a text over with `send`. What is written since stays. */
  async save(text: string, send: () => Promise<boolean>): Promise<void> {
    if (!(await send())) return;
    if (this.text === text) this.text = undefined;
    // Its page may be gone, with the effect that keeps it.
    if (recall(this.#key) === text) forget(this.#key);
  }
}
