import type { Job } from "../../protocol";
import { message } from "../data/formats";
import { live } from "../server/live.svelte";
import { printers, queue } from "../server/transport";
import { moveJob } from "./move-job";

/** What a person does to the queue, and why the last of it failed. */
export class QueueActions {
  error = $state("");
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
    this.error = "";
    try {
      await send();
    } catch (failure) {
      this.error = message(failure);
      return;
    }
    await Promise.all([live.refreshQueue(), live.refreshBeds()]);
  }

  /** Moves a print before another one, or with an empty `before` to the end of its part. */
  async move(id: string, before: string, later: boolean): Promise<void> {
    this.error = "";
    if (!later) this.arriving = [...this.arriving, id];
    try {
      await moveJob(id, before, later);
    } catch (refusal) {
      this.error = message(refusal);
    }
    if (!later) this.arriving = this.arriving.toSpliced(this.arriving.indexOf(id), 1);
  }
}
