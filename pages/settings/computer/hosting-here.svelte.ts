import { message, pointOf } from "../../data/formats";

/** A quarn that has not announced itself after this long has not started, in milliseconds. */
const PATIENCE = 30_000;

/** The change to a quarn on this computer. Once that runs, the shell has every page begin anew. */
export class HostingHere {
  switching = $state(false);
  problem = $state.raw<{ title: string; details: string[] }>();
  #late: ReturnType<typeof setTimeout> | undefined;

  async start(): Promise<void> {
    this.end();
    this.switching = true;
    this.problem = undefined;
    try {
      await window.quarn.useThisComputer();
      this.#late = setTimeout(
        () =>
          this.#fail(
            "It is tried again and again. Until it runs, another computer’s quarn can be used.",
          ),
        PATIENCE,
      );
    } catch (failure) {
      this.#fail(message(failure));
    }
  }

  #fail(why: string): void {
    this.switching = false;
    this.problem = pointOf("quarn did not start on this computer", why);
  }

  /** Nobody looks any more. */
  end(): void {
    clearTimeout(this.#late);
  }
}
