import { randomUUID } from "node:crypto";
import { ConnectError, createClient } from "@connectrpc/connect";
import { app } from "electron";
import { ClientKind, ClientService, type ClientUpdate, ClientUpdateState } from "../protocol";
import { config } from "./config";
import { transport } from "./forwarding/transport";
import { clock, type Timer } from "./surroundings";
import {
  allowAnotherTry,
  beforeInstall,
  checkForUpdates,
  installAsked,
  onReady,
  setFleetGate,
  updateState,
} from "./updates";

/**
 * This computer's regular word to the account service. Through the answers all computers of the
 * account are updated together: those without a window first, the desktops when nobody is disturbed.
 */

const HEARTBEAT_MS = 20_000;
/** How long this computer waits at most for those without a window. */
const HEADLESS_WAIT_MS = 5 * 60_000;

const clients = createClient(ClientService, transport);

const nothingAsked = () => ({
  /** The update that the service asked for, empty when none, and when that was first heard. */
  operationId: "",
  heardAt: 0,
  status: ClientUpdateState.UNSPECIFIED,
  updateError: "",
  /** Computers without a window are still updating. */
  blocked: false,
  /** The person asked for the update here, and does not want to wait. */
  asked: false,
  beating: false,
});

/** Replaced at every sign-out, so that a late answer changes nothing any more. */
let fleet = nothingAsked();
let timer: Timer | undefined;

export function startClientHeartbeat() {
  clock.clear(timer);
  setFleetGate(
    () => !config().account || (fleet.status === ClientUpdateState.WAITING && !fleet.blocked),
  );
  beforeInstall(async () => {
    const { operationId } = fleet;
    if (config().account && operationId) await tell(ClientUpdateState.INSTALLING, operationId);
  });
  onReady(() => {
    if (fleet.asked) void heartbeat();
  });
  timer = clock.setInterval(heartbeat, HEARTBEAT_MS);
  void heartbeat();
}

export function stopClientHeartbeat() {
  clock.clear(timer);
  timer = undefined;
  fleet = nothingAsked();
}

const tell = (updateState: ClientUpdateState, updateOperationId: string, updateError = "") =>
  clients.heartbeatClient({
    version: app.getVersion(),
    updateState,
    updateError,
    updateOperationId,
  });

export async function heartbeat(): Promise<void> {
  const { account, token } = config();
  const now = fleet;
  if (!account || !token || now.beating) return;
  now.beating = true;
  try {
    const { client } = await tell(now.status, now.operationId, now.updateError);
    // What went wrong with a beat is told once: the update itself may be well.
    if (now.status !== ClientUpdateState.FAILED) now.updateError = "";
    if (client?.update?.operationId) await follow(now, client.update);
  } catch (error) {
    now.updateError = ConnectError.from(error).rawMessage;
  } finally {
    now.beating = false;
  }
}

/** Takes the update that the service asks for one step further. */
async function follow(now: typeof fleet, update: ClientUpdate) {
  const isThis = update.version === app.getVersion();
  if (update.operationId !== now.operationId) {
    now.operationId = update.operationId;
    now.heardAt = clock.elapsed();
    now.updateError = "";
    now.status = ClientUpdateState.DOWNLOADING;
    if (!isThis) void checkForUpdates();
  }
  if (isThis || update.state === ClientUpdateState.SUCCEEDED) {
    now.status = ClientUpdateState.SUCCEEDED;
    now.blocked = false;
    // The next update may be somebody else's wish, which must not interrupt anybody here.
    now.asked = false;
    return;
  }
  const { ready, error, checking } = updateState();
  if (error) {
    // When it comes after all, nobody waits for it any more.
    now.asked = false;
    return fail(now, error);
  }
  // An earlier version may be there while this one is still on its way.
  if (!ready || checking) return;
  if (ready !== update.version) {
    fail(now, "The available desktop release does not match the requested version.");
    return;
  }
  now.blocked = await waitsForOthers(now, update);
  now.status = ClientUpdateState.WAITING;
  now.updateError = "";
  if (now.asked) await installAsked();
}

function fail(now: typeof fleet, error: string) {
  now.status = ClientUpdateState.FAILED;
  now.updateError = error;
  now.blocked = false;
}

async function waitsForOthers(now: typeof fleet, { operationId }: ClientUpdate) {
  const others = await clients.listClients({});
  const { SUCCEEDED, FAILED } = ClientUpdateState;
  return (
    !now.asked &&
    clock.elapsed() - now.heardAt < HEADLESS_WAIT_MS &&
    others.clients.some(
      ({ kind, revoked, update }) =>
        kind === ClientKind.HEADLESS &&
        !revoked &&
        update?.operationId === operationId &&
        ![SUCCEEDED, FAILED].includes(update.state),
    )
  );
}

/** Asks for the newest version on all of the account's computers, here without waiting for others. */
export async function requestQuarnUpdate(): Promise<void> {
  const now = fleet;
  await clients.requestClientUpdate({ operationId: randomUUID() });
  allowAnotherTry();
  now.asked = true;
  await heartbeat();
}
