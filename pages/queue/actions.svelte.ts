import type { Job } from "../../protocol";
import { Command } from "../kit/command.svelte";
import { live } from "../server/live.svelte";
import { printers, queue } from "../server/transport";
import { moveJob } from "./move-job";

/** What a person does to the queue, and why the last of it failed. */
export class QueueActions {
  readonly last = new Command();
  /** Prints being moved up to Ready. */
  arriving = $state.raw<string[]>([]);

  take({ id }: Job): Promise<void> {
    return this.#act(() => queue.cancelJob({ jobId: id }));
  }

  /** Lets prints start although the printers have reported codes. */
  clear({ waitingOnCodes }: Job): Promise<void> {
    return this.#act(() =>
      Promise.all(waitingOnCodes.map((printerId) => printers.clearErrors({ printerId }))),
    );
  }

  hand({ id }: Job): Promise<void> {
    return this.#act(async () => {
      const why = await window.quarn.handOff(id);
      if (why) throw new Error(why);
    });
  }

  /** Settles once the page shows what came of it. */
  async #act(send: () => Promise<unknown>): Promise<void> {
    if (!(await this.last.run(send))) return;
    await Promise.all([live.refreshQueue(), live.refreshBeds()]);
  }

  /** Moves a print before another one, or with an empty `before` to the end of its group. */
  async move(id: string, before: string, later: boolean): Promise<void> {
    if (!later) this.arriving = [...this.arriving, id];
    await this.last.run(() => moveJob(id, before, later));
    if (!later) this.arriving = this.arriving.toSpliced(this.arriving.indexOf(id), 1);
  }
}
