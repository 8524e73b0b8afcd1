import { refusalText, refuse } from "./floating/refusals";
import { dismissAt } from "./floating/shown-refusal.svelte";

/** How long an answer may take before its control shows a spinner. */
const SPIN_AFTER = 120;

/** Runs what a control does, and tells the control how it stands. One for each control. */
export class Attempt {
  #stage = $state.raw<"idle" | "out" | "slow">("idle");
  #out = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** An answer is still awaited. */
  get pending(): boolean {
    return this.#stage !== "idle";
  }

  /** An answer has been awaited long enough to say so. */
  get spinning(): boolean {
    return this.#stage === "slow";
  }

  /** A failure is said at the element `at`, unless that is no longer shown. */
  run(handler: () => unknown, at?: Element | null): void {
    dismissAt(at);
    const result = handler();
    if (!thenable(result)) return;
    if (this.#out++ === 0) {
      this.#stage = "out";
      this.#timer = setTimeout(() => {
        this.#stage = "slow";
      }, SPIN_AFTER);
    }
    result.then(
      () => this.#settle(),
      (failure) => {
        this.#settle();
        const text = refusalText(failure);
        if (text && at?.checkVisibility()) refuse(at, text);
      },
    );
  }

  #settle(): void {
    if (--this.#out > 0) return;
    clearTimeout(this.#timer);
    this.#stage = "idle";
  }
}

function thenable(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as PromiseLike<unknown> | null | undefined)?.then === "function";
}
