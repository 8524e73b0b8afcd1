import { networkInterfaces } from "node:os";
import { powerMonitor } from "electron";
import { config, isHost } from "../config";

/**
 * Connections that were lost without a word would keep their requests, and whoever waits for the same
 * thing, for many minutes. They are lost when the computer sleeps, or leaves a network.
 */

const LOOK_MS = 5000;

/** Ends what is on its way whenever its connections may be lost. */
export function followConnections(): void {
  powerMonitor.on("resume", endRequests);
  let before = addresses();
  setInterval(() => {
    const now = addresses();
    // Each connection belongs to one of them; to its own quarn a computer needs none.
    const isLost = before.some((address) => !now.includes(address));
    if (isLost && !isHost(config())) endRequests();
    before = now;
  }, LOOK_MS);
}

/** This computer's own on its networks. It has others too, of IPv6, which it changes every day. */
const addresses = (): string[] =>
  Object.values(networkInterfaces())
    .flatMap((all) => all ?? [])
    .filter(({ internal, family }) => !internal && family === "IPv4")
    .map(({ address }) => address);

/** Where Node keeps the client behind `fetch`, which it offers no other way to: from version 26 on in the first. */
const PLACES = [2, 1].map((version) => Symbol.for(`undici.globalDispatcher.${version}`));

/** All that is on its way ends, and what is asked from now on takes new connections. */
export function endRequests(): void {
  const place = PLACES.find((place) => Reflect.has(globalThis, place));
  if (!place) return;
  const client = Reflect.get(globalThis, place);
  Reflect.set(globalThis, place, new client.constructor());
  client.destroy(Object.assign(new Error("the connections were lost"), { code: "ECONNRESET" }));
}
