/*
 * Ties each network request to a session: a request takes the session in its options, or else the
 * one for its partition, while fetch goes through the default session. The computer always counts
 * as online.
 */
import type { ClientRequestConstructorOptions } from "electron";
import { ClientRequest } from "./client-request";
import { type Session, session } from "./session";
import { strict } from "./strict";

export const net = strict("net", {
  request(given: ClientRequestConstructorOptions | string): ClientRequest {
    const options = typeof given === "string" ? { url: given } : given;
    const own = options.session as unknown as Session | undefined;
    return new ClientRequest(options, own ?? session.fromPartition(options.partition ?? ""));
  },
  fetch: (input: string | Request, init?: RequestInit): Promise<Response> =>
    session.defaultSession.fetch(input, init),
  isOnline: () => true,
});
