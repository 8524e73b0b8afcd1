/*
 * Asks for a homing run and counts, in reactive state, the requests still out and those that
 * ended, failed ones included.
 */
import { printers } from "../data/transport";

/** Sends a printer's moves one after another. */
export class Mover {
  pending = $state(0);
  answered = $state(0);
  asking = $state(false);

  constructor(readonly printerId: () => string) {}

  async home(): Promise<void> {
    this.asking = false;
    this.pending++;
    try {
      await printers.home({ printerId: this.printerId() });
    } finally {
      this.pending--;
      this.answered++;
    }
  }
}
