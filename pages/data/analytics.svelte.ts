import type { EventName, EventProperties } from "../../bridge/events";
import { followShell } from "./follow-shell";

/** Whether the person shares how quarn is used. */
class Sharing {
  share = $state(true);
  /** False until the shell has answered: what `share` says is then a guess that nothing may act on. */
  known = $state(false);

  take(share: boolean): void {
    this.share = share;
    this.known = true;
  }
}

export const analytics = new Sharing();

/** Follows the shell's choice; call what it gives back to stop. */
export function watchAnalytics(): () => void {
  const { quarn } = window;
  return followShell(quarn.analytics, quarn.onAnalytics, ({ share }) => analytics.take(share));
}

export function setSharing(share: boolean): void {
  analytics.take(share);
  window.quarn.setAnalytics(share);
}

export function track(event: EventName, properties?: EventProperties): void {
  window.quarn.track(event, properties);
}
