/*
 * Keeps one record for each computer that calls a quarn, in a table keyed by the id that `access`
 * gives for its credential. A computer registers first and beats from then on: each beat stores
 * its version and how its update goes, and hands back the stored record, so an update asked for in
 * between reaches it with the next beat. Revoking marks the record instead of removing it.
 */
import { create } from "@bufbuild/protobuf";
import { Code } from "@connectrpc/connect";
import {
  type Client,
  ClientSchema,
  ClientUpdateSchema,
  ClientUpdateState,
  type HeartbeatClientRequest,
  type RegisterClientRequest,
} from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { found, refusal } from "../refusals";
import { messages } from "../table";
import { VERSION } from "../version";

/** Computers that told of themselves, each by the credential it calls with. */
export const clientsOf = once((quarn) => quarn.records.table("clients", messages(ClientSchema)));

export const allClients = (quarn: Quarn): Client[] => clientsOf(quarn).list();

/**
 * Built from the request alone: nothing of a record already stored under this id is carried over,
 * neither `update` nor `revoked`.
 */
export function register(quarn: Quarn, credential: string | null, asked: RegisterClientRequest) {
  const { kind, name, platform, version } = asked;
  const id = quarn.access.idOf(credential);
  const lastSeenAt = BigInt(quarn.clock.now());
  clientsOf(quarn).put(create(ClientSchema, { id, kind, name, platform, version, lastSeenAt }));
}

export function heartbeat(
  quarn: Quarn,
  credential: string | null,
  { version, updateState, updateError, updateOperationId }: HeartbeatClientRequest,
): Client {
  const clients = clientsOf(quarn);
  const client = found(clients.get(quarn.access.idOf(credential)), "this computer");
  // Comes before the write, so a refused beat leaves `lastSeenAt` as it was.
  if (client.revoked) throw refusal("This computer was signed out", Code.Unauthenticated);
  // A report counts only for the update it names. With "b" pending, a late word that "a" succeeded
  // leaves "b" pending.
  const update =
    client.update && client.update.operationId === updateOperationId
      ? { ...client.update, state: updateState, error: updateError }
      : client.update;
  return clients.put({ ...client, version, update, lastSeenAt: BigInt(quarn.clock.now()) });
}

/** The version that updates bring. */
export const newest = (quarn: Quarn) => quarn.note("newest version", VERSION);

export function requestUpdate(quarn: Quarn, operationId: string): void {
  const clients = clientsOf(quarn);
  const version = newest(quarn).value;
  const requestedAt = BigInt(quarn.clock.now());
  const state = ClientUpdateState.PENDING;
  for (const client of clients.list()) {
    // Others get a new update in place of any earlier one, even one still under way.
    if (client.revoked || client.version === version) continue;
    const update = create(ClientUpdateSchema, {
      operationId,
      version,
      state,
      requestedAt,
    });
    clients.put({ ...client, update });
  }
}

/** The computer no longer belongs to the account, and may not call any more. */
export function revoke(quarn: Quarn, id: string): void {
  const client = found(clientsOf(quarn).get(id), "the computer");
  clientsOf(quarn).put({ ...client, revoked: true });
  quarn.access.forget(id);
}
