import { message } from "../data/formats";

/** Something asked of the server, whose refusal stays on show until it is asked again. */
export class Command {
  busy = $state(false);
  /** Why the last one was refused; empty when it was taken. */
  refusal = $state("");

  /** Tells whether it was taken. */
  async run(send: () => Promise<unknown>): Promise<boolean> {
    this.busy = true;
    this.refusal = "";
    try {
      await send();
      return true;
    } catch (refusal) {
      this.refusal = message(refusal);
      return false;
    } finally {
      this.busy = false;
    }
  }
}
