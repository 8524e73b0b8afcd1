import { message } from "../data/formats";

/** Something that a person asks for, whose refusal stays on show until it is asked for again. */
export class Command {
  busy = $state(false);
  /** Why the last one was refused; empty when it was taken. */
  refusal = $state("");

  /** Tells whether it was taken. A failure without words of its own is told in those of `otherwise`. */
  async run(send: () => Promise<unknown>, otherwise = "It did not go through"): Promise<boolean> {
    this.busy = true;
    this.refusal = "";
    try {
      await send();
      return true;
    } catch (refusal) {
      this.refusal = message(refusal) || otherwise;
      return false;
    } finally {
      this.busy = false;
    }
  }

  /** What was refused is about to be changed. */
  forget(): void {
    this.refusal = "";
  }
}
