import { message } from "../../data/formats";
import type { EditedPlates } from "./edited-plates.svelte";
import type { Saving } from "./saving.svelte";

/** Reads a document's plates from the server, and never over a change that is on its way there. */
export class Reading {
  /** Why the last one failed. */
  problem = $state("");
  /** What was read last was let go, for changes were on their way. */
  waits = false;
  readonly #plates: EditedPlates;
  readonly #saving: Saving;
  #running: Promise<void> | undefined;
  #again = false;

  constructor(plates: EditedPlates, saving: Saving) {
    this.#plates = plates;
    this.#saving = saving;
  }

  read(): Promise<void> {
    this.#again = true;
    this.#running ??= this.#read();
    return this.#running;
  }

  async #read(): Promise<void> {
    const [plates, saving] = [this.#plates, this.#saving];
    while (this.#again) {
      this.#again = false;
      const { onServer } = plates;
      try {
        const list = await plates.read();
        await plates.turn(async () => {
          this.waits = !saving.settled;
          if (this.waits) return;
          if (plates.onServer === onServer) await plates.take(list);
          // Asked before a save and answered after it, this would take the save back.
          else this.#again = true;
        });
        this.problem = "";
        // The server is there again: what is not saved need not wait for its next try.
        if (saving.isUnheard) void saving.save();
      } catch (failure) {
        this.problem = message(failure);
      }
    }
    // At once: who asks by now would be given a read that is over.
    this.#running = undefined;
  }
}
