import type { OnshapeQueueSnapshot } from "../../../bridge/records";
import { now, watchClock } from "../../data/clock.svelte";
import { followShell } from "../../data/follow-shell";

/** How long the queue stays on show after it went idle. */
const LINGER_MS = 4000;

/** This computer's queue of requests to Onshape, as the shell last told it. */
class Watch {
  current = $state.raw<OnshapeQueueSnapshot>();
  /** When it was last told of a request in hand or held; 0 when never. */
  busyAt = $state(0);
  /** The person looks at it. */
  open = $state(false);
  /** What Onshape still asks to be spared. */
  held = $derived((this.current?.held ?? []).filter(({ until }) => until > now.ms));
  shown = $derived.by(() => {
    if (!this.current) return false;
    const { now: sent, waiting } = this.current;
    const busy = sent !== undefined || waiting.length > 0 || this.held.length > 0;
    return busy || this.open || Math.abs(now.ms - this.busyAt) < LINGER_MS;
  });

  take(snapshot: OnshapeQueueSnapshot): void {
    this.current = snapshot;
    const { now: sent, waiting, held } = snapshot;
    if (sent || waiting.length > 0 || held.length > 0) this.busyAt = Date.now();
  }
}

export const onshapeQueue = new Watch();

/** Follows the shell's queue; its ages go on for as long as it is on show. */
export function watchOnshapeQueue(): () => void {
  const { quarn } = window;
  const unfollow = followShell(quarn.onshapeQueue, quarn.onOnshapeQueue, (snapshot) =>
    onshapeQueue.take(snapshot),
  );
  const still = $effect.root(() => {
    $effect(() => (onshapeQueue.shown ? watchClock() : undefined));
  });
  return () => {
    unfollow();
    still();
  };
}
