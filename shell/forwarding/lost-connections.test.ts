/*
 * Checks that a request waiting for its answer fails when the computer wakes or loses a network
 * address, and otherwise keeps waiting. A real server accepts requests without answering them,
 * while addresses, wake event and hosting setting come from one hoisted object that the test
 * changes step by step.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test, vi } from "vitest";
import { followConnections } from "./lost-connections";

const computer = vi.hoisted(() => ({ addresses: ["127.0.0.1"], hosting: false, wake() {} }));
vi.mock("node:os", () => ({
  networkInterfaces: () => ({
    lan: computer.addresses.map((address) => ({
      address,
      internal: address === "127.0.0.1",
      family: address.includes(":") ? "IPv6" : "IPv4",
    })),
  }),
}));
vi.mock("electron", () => ({
  powerMonitor: {
    on(_resume: string, wake: () => void) {
      computer.wake = wake;
    },
  },
}));
vi.mock("../config", () => ({ config: () => {}, isHost: () => computer.hosting }));

test("what is on its way ends when the computer wakes up or leaves a network", async () => {
  const server = createServer((request) => request.resume()).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // Must come before followConnections, whose interval would otherwise run on real time.
  // setTimeout stays real for the short wait below.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  followConnections();
  const isLostBy = async (happens: () => void) => {
    let isLost = false;
    const asked = once(server, "request");
    fetch(`http://127.0.0.1:${port}`).catch(() => {
      isLost = true;
    });
    // The change must meet a request that has already reached the server.
    await asked;
    happens();
    // Exactly one look at the addresses, which are compared with those of the previous step.
    vi.advanceTimersByTime(5000);
    await new Promise((done) => setTimeout(done, 20));
    return isLost;
  };
  const at = (...addresses: string[]) =>
    isLostBy(() => {
      computer.addresses = ["127.0.0.1", ...addresses];
    });
  expect(await at("192.168.1.20", "2001:db8::1")).toBe(false);
  // Another network beside it, and the new address that the system gives itself every day.
  expect(await at("192.168.1.20", "10.8.0.2", "2001:db8::2")).toBe(false);
  expect(await at("10.0.0.3")).toBe(true);
  expect(await isLostBy(() => computer.wake())).toBe(true);
  computer.hosting = true;
  expect(await at()).toBe(false);
  vi.useRealTimers();
  server.closeAllConnections();
  server.close();
});
