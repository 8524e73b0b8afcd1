/*
 * Tests the shell's transport against a real HTTP server on a local port, so that calls pass
 * through `serverFetch` with mocked settings. The handler gives back the job ID and the
 * Authorization header it received, which shows what arrived, and it leaves the job "slow" without
 * an answer.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Code, createClient } from "@connectrpc/connect";
import { connectNodeAdapter } from "@connectrpc/connect-node";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { QueueService } from "../../protocol";
import { transport } from "./transport";

/**
 * Hoisted because the mock factories run before the rest of this module. The port is known only in
 * `beforeAll`, which changes this same object.
 */
const shell = vi.hoisted(() => ({ settings: { server: "", token: "secret" } }));
vi.mock("electron", () => ({}));
vi.mock("../config", () => ({ config: () => shell.settings }));

let asked = 0;
const server = createServer(
  connectNodeAdapter({
    routes: (router) =>
      router.service(QueueService, {
        handOff({ jobId }, { requestHeader }) {
          asked++;
          if (jobId === "slow") return new Promise(() => {});
          return { sha256: jobId, name: requestHeader.get("Authorization") ?? "" };
        },
      }),
  }),
);

beforeAll(async () => {
  await once(server.listen(0, "127.0.0.1"), "listening");
  shell.settings.server = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => {
  vi.useRealTimers();
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});

const queue = createClient(QueueService, transport);

test("the shell's own calls go to the server of the settings", async () => {
  expect(await queue.handOff({ jobId: "7" })).toMatchObject({ sha256: "7", name: "Bearer secret" });
});

test("a call without an answer ends after 15 seconds", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const before = asked;
  const answer = queue.handOff({ jobId: "slow" }).catch((failure) => failure.code);
  // The 15 seconds pass only after the handler has the call, so the deadline ends one that is
  // under way.
  await vi.waitFor(() => expect(asked).toBe(before + 1));
  vi.advanceTimersByTime(15_000);
  expect(await answer).toBe(Code.DeadlineExceeded);
});
