import type { Job } from "../../protocol";
import { UnderWay } from "../data/under-way";
import { Command } from "../kit/command.svelte";
import { say } from "../kit/say";
import { live } from "../server/live.svelte";
import { printers, queue } from "../server/transport";
import { forecast } from "./forecast.svelte";
import { moveJob } from "./move-job";
import { placeWords } from "./row-words";

/** What is being done to which print. */
const acting = new UnderWay();

/** What a person does to the queue, and why the last of it failed. */
export class QueueActions {
  readonly last = new Command("The queue could not be changed");
  /** Prints being moved up to Ready. */
  arriving = $state.raw<string[]>([]);

  take(job: Job): Promise<void> {
    return this.#act("take", job, async () => {
      await queue.cancelJob({ jobId: job.id });
      say(`${job.name} is off the queue`);
    });
  }

  /** Lets prints start although the printers have reported codes. */
  clear(job: Job): Promise<void> {
    return this.#act("clear", job, () =>
      Promise.all(job.waitingOnCodes.map((printerId) => printers.clearErrors({ printerId }))),
    );
  }

  hand(job: Job): Promise<void> {
    return this.#act("hand", job, async () => {
      const why = await window.quarn.handOff(job.id);
      if (why) throw new Error(why);
    });
  }

  /** Settles once the page shows what came of it. Pressed again meanwhile, it is done once. */
  async #act(deed: string, { id, bedId }: Job, send: () => Promise<unknown>): Promise<void> {
    const key = `${deed} ${id}`;
    if (acting.has(key)) return;
    await acting.run([key], async () => {
      if (!(await this.last.run(send))) return;
      await Promise.all([live.refreshQueue(), bedId && live.refreshBeds([bedId])]);
    });
  }

  /** Moves a print before another one, or with an empty `before` to the end of its group. */
  async move(id: string, before: string, later: boolean): Promise<void> {
    if (!later) this.arriving = [...this.arriving, id];
    const job = live.queue.find((one) => one.id === id);
    const bed = live.bed(job?.bedId ?? "");
    const moving = this.last.run(() => moveJob(id, before, later));
    // It shows at once, and a refusal says so itself.
    if (job && bed) say(placeWords(live.queue, id, bed.title, job.later));
    await moving;
    // The move showed before the server had it, and so may have been planned without.
    void forecast.refresh();
    if (!later) this.arriving = this.arriving.toSpliced(this.arriving.indexOf(id), 1);
  }
}
