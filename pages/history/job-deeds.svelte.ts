import type { Job } from "../../protocol";
import { beingQueued } from "../beds/being-queued";
import { track } from "../data/analytics.svelte";
import { sentence } from "../data/formats";
import { router } from "../data/router.svelte";
import { UnderWay } from "../data/under-way";
import { Command } from "../kit/command.svelte";
import { toast } from "../kit/floating/toasts.svelte";
import { toldElsewhere } from "../kit/told-elsewhere";
import { live } from "../server/live.svelte";
import { queue } from "../server/transport";
import { calledBed } from "./job-words";

/** The prints being marked failed, by their ids. */
export const beingMarked = new UnderWay();

/** What a person does about a print that has ended. */
export class JobDeeds {
  readonly marking = new Command("The print could not be marked failed");
  /** It was marked failed here, whatever the last read says. */
  marked = $state(false);
  /** What went wrong, as the person types it. */
  why = $state("");
  /** Whether it is printed again once it is marked failed. */
  retry = $state(true);

  /** Queues its bed once more, before the others. `sliceId` is of the slice that was printed. */
  async printAgain(job: Job, sliceId = ""): Promise<void> {
    const bedIds = [job.bedId];
    if (beingQueued.has(...bedIds)) return;
    const asNow = sayChanged(job, sliceId);
    const send = () => queue.enqueue({ bedIds, count: 1, front: true });
    await beingQueued.run(bedIds, () =>
      toldElsewhere(send, `${sentence(calledBed(job))} could not be queued`),
    );
    track("bed_queued", { beds: 1, from: "print" });
    sayQueued(`Queued ready: ${calledBed(job)}${asNow}`);
  }

  /** Records that it failed, whatever its printer said; tells whether the server took that. */
  async markFailed(job: Job, printable: boolean, sliceId = ""): Promise<boolean> {
    if (beingMarked.has(job.id) || this.marked) return false;
    const mark = { jobId: job.id, note: this.why, retry: this.retry && printable };
    const asNow = sayChanged(job, sliceId);
    const send = async () => {
      const { retry } = await queue.markFailed(mark);
      this.marked = true;
      track("print_marked_failed", { retry });
      if (retry) sayQueued(`Queued again: ${calledBed(job)}${asNow}`);
    };
    return beingMarked.run([job.id], () => this.marking.run(send));
  }
}

/** What its bed prints now may be something else. */
function sayChanged({ bedId }: Job, sliceId: string): string {
  const bed = live.bed(bedId);
  return bed && sliceId && (bed.stale || bed.sliceId !== sliceId) ? ", as its bed is now" : "";
}

function sayQueued(text: string): void {
  toast({ text, tone: "success", onclick: () => router.go("/queue") });
}
