/*
 * Answers the calls about a quarn's computers by handing them to the functions of clients.ts and
 * putting what comes back into the form of the reply. Registering and beating go by the caller's
 * credential, while a revocation names its computer in the message. Where the quarn is an account,
 * seeding adds demonstration computers, which a timer then keeps moving.
 */
import type { HandlerContext } from "@connectrpc/connect";
import { ClientService, CloudAccountService } from "../../protocol";
import { type Feature, serve } from "../feature";
import { refusal } from "../refusals";
import { allClients, heartbeat, register, requestUpdate, revoke } from "./clients";
import { addOthers, beatOthers } from "./others";

const BEAT_MS = 5000;

const credentialOf = ({ requestHeader }: HandlerContext) => requestHeader.get("Authorization");

/** A quarn knows its computers; accounts are the account service's. */
const noAccounts = (): never => {
  // Since it never returns, this one function fits the reply type of all four account methods.
  throw refusal("This quarn is not an account: sign in at the account service");
};

export const clients: Feature = {
  services: [
    serve(ClientService, (quarn) => ({
      registerClient: (client, context) => {
        register(quarn, credentialOf(context), client);
        return {};
      },
      heartbeatClient: (told, context) => ({
        client: heartbeat(quarn, credentialOf(context), told),
      }),
      listClients: () => ({ clients: allClients(quarn) }),
      requestClientUpdate: ({ operationId }) => {
        requestUpdate(quarn, operationId);
        return {};
      },
      revokeClient: ({ clientId }) => {
        revoke(quarn, clientId);
        return {};
      },
    })),
    serve(CloudAccountService, () => ({
      beginCloudSignIn: noAccounts,
      pollCloudSignIn: noAccounts,
      revokeCloudCredential: noAccounts,
      getCloudAccount: noAccounts,
    })),
  ],
  seed(quarn, seed) {
    if (quarn.isAccount && seed !== "empty") addOthers(quarn);
  },
  // Runs in every quarn, account or not: `beatOthers` passes over computers that have no record.
  start(quarn) {
    quarn.every(BEAT_MS, () => beatOthers(quarn));
  },
};
