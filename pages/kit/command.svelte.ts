import { tick } from "svelte";
import { createSubscriber } from "svelte/reactivity";
import { message } from "../data/formats";
import { refusedHere } from "./floating/refused-here";
import { isOutdated } from "./outdated";
import { pageShown } from "./told-elsewhere";

/**
 * Something that a person asks for, whose refusal stays on show until it is asked for again. One
 * that nobody shows, as its page was left or its sheet closed meanwhile, is said where the person is.
 */
export class Command {
  busy = $state(false);
  #refusal = $state("");
  #refusedAt = 0;
  #isShown = false;
  readonly #show = createSubscriber(() => {
    this.#isShown = true;
    return () => {
      this.#isShown = false;
    };
  });

  /** @param title what its refusal is called, as in "The plate could not be marked" */
  constructor(readonly title: string) {}

  /** Why the last one was refused; empty when it was taken. */
  get refusal(): string {
    this.#show();
    return isOutdated(this.#refusal, this.#refusedAt) ? "" : this.#refusal;
  }

  /** Tells whether it was taken. A failure without words of its own is told in those of `otherwise`. */
  async run(send: () => Promise<unknown>, otherwise = "It did not go through"): Promise<boolean> {
    const page = pageShown();
    this.busy = true;
    this.#refusal = "";
    try {
      await send();
      return true;
    } catch (failure) {
      this.#refusedAt = Date.now();
      this.#refusal = message(failure) || otherwise;
      void this.#tellElsewhere(failure, page);
      return false;
    } finally {
      this.busy = false;
    }
  }

  async #tellElsewhere(failure: unknown, page: string): Promise<void> {
    // What shows it only once it is there has done so by then.
    await tick();
    // The page of a bed that is left is only hidden.
    if (!this.#isShown || pageShown() !== page) refusedHere(failure, this.title);
  }

  /** What was refused is about to be changed. */
  forget(): void {
    this.#refusal = "";
  }
}
