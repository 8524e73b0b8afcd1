import { Command } from "../../kit/command.svelte";
import { settings } from "../../server/transport";

/** The question where quarn's files are to go, and what came of it. */
export class Moving {
  /** The folder that is asked about; empty for quarn's own, nothing while nobody is asked. */
  asked = $state<string>();
  readonly beginning = new Command("The files could not be moved");

  async choose(): Promise<void> {
    this.beginning.forget();
    const folder = await window.quarn.pickFolder();
    if (folder) this.asked = folder;
  }

  keepHere(): void {
    this.beginning.forget();
    this.asked = "";
  }

  close(): void {
    this.asked = undefined;
  }

  /** Begins the move, which then goes on by itself; tells whether it did. */
  async move(): Promise<boolean> {
    const folder = this.asked;
    if (folder === undefined || this.beginning.busy) return false;
    const begun = await this.beginning.run(() => settings.moveStorage({ folder }));
    if (begun) this.close();
    return begun;
  }
}
