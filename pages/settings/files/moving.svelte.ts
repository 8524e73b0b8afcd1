import { message } from "../../data/formats";
import { settings } from "../../server/transport";

/** The question where quarn's files are to go, and what came of it. */
export class Moving {
  /** The folder that is asked about; empty for quarn's own, nothing while nobody is asked. */
  asked = $state<string>();
  busy = $state(false);
  error = $state("");

  async choose(): Promise<void> {
    this.error = "";
    const folder = await window.quarn.pickFolder();
    if (folder) this.asked = folder;
  }

  keepHere(): void {
    this.error = "";
    this.asked = "";
  }

  close(): void {
    this.asked = undefined;
  }

  /** Begins the move, which then goes on by itself; tells whether it did. */
  async move(): Promise<boolean> {
    const folder = this.asked;
    if (folder === undefined || this.busy) return false;
    this.busy = true;
    this.error = "";
    try {
      await settings.moveStorage({ folder });
      this.asked = undefined;
      return true;
    } catch (refusal) {
      this.error = message(refusal);
      return false;
    } finally {
      this.busy = false;
    }
  }
}
