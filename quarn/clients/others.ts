/*
 * Plays further computers so that an account has something to show. They are stored in the same
 * table as real ones, so update requests and revocations reach them in the same way. Each beat
 * then renews those that are on and takes a requested update one step along `STEPS`.
 */
import { create } from "@bufbuild/protobuf";
import { type Client, ClientKind, ClientSchema, ClientUpdateState } from "../../protocol";
import type { Quarn } from "../quarn";
import { VERSION } from "../version";
import { clientsOf, newest } from "./clients";

const HOUR = 3_600_000;

/** The other computers of a demonstration's account; those without hours are switched on. */
const OTHERS = [
  { id: "workshop", kind: ClientKind.HEADLESS, name: "Workshop", version: "0.0.9" },
  { id: "shelf", kind: ClientKind.HEADLESS, name: "Shelf", version: "0.0.9", full: true },
  { id: "studio", kind: ClientKind.DESKTOP, name: "Studio", version: VERSION, hours: 30 },
];

const { PENDING, DOWNLOADING, WAITING, INSTALLING, SUCCEEDED, FAILED } = ClientUpdateState;
/**
 * The order counts, since the next state is found by position. FAILED is left out, so a failed
 * update has no next step.
 */
const STEPS = [PENDING, DOWNLOADING, WAITING, INSTALLING, SUCCEEDED];

export function addOthers(quarn: Quarn): void {
  for (const { id, kind, name, version, hours = 0 } of OTHERS) {
    const platform = kind === ClientKind.DESKTOP ? "darwin" : "linux";
    const lastSeenAt = BigInt(quarn.clock.now() - hours * HOUR);
    clientsOf(quarn).put(create(ClientSchema, { id, kind, name, platform, version, lastSeenAt }));
  }
}

/** Has those that are on tell of themselves, a step further with the update they were asked for. */
export function beatOthers(quarn: Quarn): void {
  const clients = clientsOf(quarn);
  for (const { id, hours, full = false } of OTHERS) {
    const client = clients.get(id);
    // Hours mark a computer as switched off: Studio stays last seen 30 hours before it was added,
    // and its update waits.
    if (!client || client.revoked || hours) continue;
    const lastSeenAt = BigInt(quarn.clock.now());
    clients.put({ ...client, ...updated(client, full, newest(quarn).value), lastSeenAt });
  }
}

function updated({ update, version }: Client, full: boolean, to: string): Partial<Client> {
  const at = update ? STEPS.indexOf(update.state) : -1;
  const state = STEPS[at + 1];
  // PENDING is at 0 and moves to DOWNLOADING; SUCCEEDED is at 4 and finds nothing at 5. Without
  // the test of `at`, a failed update, at -1, would begin again at PENDING.
  if (!update || at < 0 || !state) return {};
  if (full && state === WAITING)
    return { update: { ...update, state: FAILED, error: "There is no room left on its disk" } };
  return { version: state === SUCCEEDED ? to : version, update: { ...update, state } };
}
