import { message } from "../../data/formats";
import { printers } from "../../server/transport";
import type { Move } from "./moves";

/** What waits behind a move that is not answered for so long is dropped: somebody may have a hand in the printer by then. */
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
  /** How many were pressed since the page opened, and up to which of them none is sent any more. */
  #pressed = 0;
  #dropped = 0;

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
    const place = ++this.#pressed;
    this.line = this.line.then(async () => {
      if (place <= this.#dropped) return;
      const late = setInterval(() => this.#dropAfter(place), TOO_LATE_MS);
      await call().then(
        () => this.#settle(1),
        (refusal) => this.#settle(1, message(refusal)),
      );
      clearInterval(late);
    });
    return this.line;
  }

  #dropAfter(place: number): void {
    const waiting = this.#pressed - Math.max(place, this.#dropped);
    if (waiting === 0) return;
    this.#dropped = this.#pressed;
    this.#settle(waiting, NOT_SENT);
  }

  #settle(count: number, refusal = ""): void {
    if (refusal) this.error = refusal;
    this.pending -= count;
    this.answered += count;
  }
}
