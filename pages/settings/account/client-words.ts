import { type Client, ClientKind, ClientUpdateState, type Known } from "../../../protocol";
import type { Look } from "../../data/state-badges";

/** A computer that has said nothing for this long is off, in milliseconds. */
const SILENT_MS = 60_000;

const UPDATES: Partial<Record<ClientUpdateState, Look>> = {
  [ClientUpdateState.PENDING]: { label: "Update pending", tone: "gray" },
  [ClientUpdateState.DOWNLOADING]: { label: "Downloading", tone: "blue" },
  [ClientUpdateState.WAITING]: { label: "Waiting for a safe restart", tone: "orange" },
  [ClientUpdateState.INSTALLING]: { label: "Installing", tone: "blue" },
  [ClientUpdateState.SUCCEEDED]: { label: "Updated", tone: "green" },
  [ClientUpdateState.FAILED]: { label: "Update failed", tone: "red" },
} satisfies Record<Known<ClientUpdateState>, Look>;

/** How a computer's update stands; nothing while there is none. */
export function updateLook({ update }: Client): Look | undefined {
  return update && UPDATES[update.state];
}

export function aboutClient({ kind, platform, version, update }: Client): string {
  if (update?.error) return `Update failed: ${update.error}`;
  return [kind === ClientKind.DESKTOP ? "Desktop" : "Headless", platform, version].join(" · ");
}

/** Whether a computer was heard of shortly before `at`, the moment its account was asked. */
export function isOnline({ lastSeenAt }: Client, at: number): boolean {
  return at - Number(lastSeenAt) < SILENT_MS;
}
