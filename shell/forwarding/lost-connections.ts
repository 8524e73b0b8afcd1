import { networkInterfaces } from "node:os";
import { powerMonitor } from "electron";
import { config, isHost } from "../config";

/**
 * Connections that were lost without a word would keep their requests, and whoever waits for the same
 * thing, for many minutes. They are lost when the computer sleeps, or comes to another network.
 */

const LOOK_MS = 5000;

/** Ends what is on its way whenever its connections may be lost. */
export function followConnections(): void {
  powerMonitor.on("resume", endRequests);
  let before = networks();
  setInterval(() => {
    const now = networks();
    // To its own quarn a computer needs no network.
    if (now !== before && !isHost(config())) endRequests();
    before = now;
  }, LOOK_MS);
}

/** The networks this computer is in. Within one, it takes a new IPv6 address every day. */
function networks(): string {
  const found = Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter((at) => !at.internal && !(at.family === "IPv6" && at.scopeid))
    .map(({ address }) => address.split(":", 4).join(":"));
  return [...new Set(found)].sort().join(" ");
}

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
