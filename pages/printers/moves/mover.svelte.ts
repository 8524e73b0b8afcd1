import { message } from "../../data/formats";
import { printers } from "../../server/transport";
import type { Move } from "./moves";

/** Somebody may have a hand in the printer by then. */
const TOO_LATE_MS = 5000;
const NOT_SENT = "It was not sent, as the move before it got no answer.";

/** Sends a printer's moves one after another, in the order they were pressed. */
export class Mover {
  /** Why a move was refused; empty again once the next is pressed. */
  error = $state("");
  /** Moves pressed and not yet answered. */
  pending = $state(0);
  /** Moves answered, taken or refused, since the page opened. */
  answered = $state(0);
  /** The person is asked whether to home the printer. */
  asking = $state(false);

  line: Promise<void> = Promise.resolve();

  constructor(readonly printerId: () => string) {}

  jog(move: Move): Promise<void> {
    // A move that waits its turn still belongs to the printer it was pressed for.
    const request = { printerId: this.printerId(), ...move };
    return this.#send(() => printers.jog(request));
  }

  home(): Promise<void> {
    this.asking = false;
    const request = { printerId: this.printerId() };
    return this.#send(() => printers.home(request));
  }

  #send(call: () => Promise<unknown>): Promise<void> {
    this.error = "";
    this.pending++;
    let waits = true;
    const settle = (refusal = "") => {
      if (refusal) this.error = refusal;
      this.pending--;
      this.answered++;
    };
    const drop = setTimeout(() => {
      waits = false;
      settle(NOT_SENT);
    }, TOO_LATE_MS);
    this.line = this.line.then(async () => {
      if (!waits) return;
      clearTimeout(drop);
      await call().then(
        () => settle(),
        (refusal) => settle(message(refusal)),
      );
    });
    return this.line;
  }
}
