import { Socket } from "node:net";

const HERE = /^(localhost|127(\.\d+){3}|::1)$/;

/**
 * Has the main process connect to nothing but this computer, so that no test ever calls a real service.
 * Chromium's own requests are kept here by a switch.
 */
export function stayHere(): void {
  const connect = Socket.prototype.connect as (this: Socket, ...to: unknown[]) => Socket;
  Socket.prototype.connect = function (this: Socket, ...to: unknown[]) {
    // Node's own functions give all that they were given as one list.
    const [first, second] = to.flat() as [{ host?: string } | number | string, unknown];
    const host = typeof first === "object" ? first.host : typeof first === "number" && second;
    if (typeof host !== "string" || HERE.test(host)) return connect.apply(this, to);
    const error = new Error(`connect ENETUNREACH ${host}`);
    // Later, as a network would say it: only then the caller listens.
    setImmediate(() => this.destroy(Object.assign(error, { code: "ENETUNREACH" })));
    return this;
  };
}
