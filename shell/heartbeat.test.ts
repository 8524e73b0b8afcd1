/*
 * Drives the heartbeat against a service in memory, with the settings and the updates module
 * mocked. A test sets what the service answers in `update` and `others`, and what this computer
 * has found in `desk`; then it lets beats happen and checks the requests in `told`, the install
 * gate and the counters. The heartbeat module keeps its state between tests, so each one starts it
 * anew and stops it at the end.
 */
import type { MessageInitShape } from "@bufbuild/protobuf";
import { createRouterTransport } from "@connectrpc/connect";
import { beforeEach, expect, test, vi } from "vitest";
import {
  ClientKind,
  type ClientSchema,
  ClientService,
  type ClientUpdateSchema,
  ClientUpdateState,
  type HeartbeatClientRequest,
} from "../protocol";

const { DOWNLOADING, FAILED, INSTALLING, SUCCEEDED, WAITING } = ClientUpdateState;

const desk = vi.hoisted(() => ({
  account: true,
  ready: "",
  error: "",
  checking: false,
  // These three are overwritten when `startClientHeartbeat` registers its callbacks, so that a
  // test can call them as the updates module would.
  gate: () => true,
  leaving: async () => {},
  downloaded: () => {},
  checks: 0,
  installed: 0,
}));
vi.mock("electron", () => ({ app: { getVersion: () => "1.0.0" } }));
vi.mock("./config", () => ({ config: () => ({ account: desk.account, token: "credential" }) }));
vi.mock("./updates", () => ({
  // Hands out `desk` itself, so a change to `ready`, `error` or `checking` counts from the next
  // beat on.
  updateState: () => desk,
  checkForUpdates: () => desk.checks++,
  installAsked: () => desk.installed++,
  allowAnotherTry: () => {},
  setFleetGate: (gate: typeof desk.gate) => Object.assign(desk, { gate }),
  beforeInstall: (leaving: typeof desk.leaving) => Object.assign(desk, { leaving }),
  onReady: (downloaded: typeof desk.downloaded) => Object.assign(desk, { downloaded }),
}));

/** What the service knows, and what it was told. */
let update: MessageInitShape<typeof ClientUpdateSchema> | undefined;
let others: MessageInitShape<typeof ClientSchema>[];
let told: HeartbeatClientRequest[];
let isAway = false;
vi.mock("./forwarding/transport", () => ({
  transport: createRouterTransport(({ service }) =>
    service(ClientService, {
      heartbeatClient: (request) => {
        // Thrown before the request is noted, so a beat that fails is missing from `told`.
        if (isAway) throw new Error("away");
        told.push(request);
        return { client: { update } };
      },
      listClients: () => ({ clients: others }),
      requestClientUpdate: ({ operationId }) => {
        // The beat that `requestQuarnUpdate` makes right afterwards already finds this operation.
        update = asked("2.0.0", operationId);
        return {};
      },
    }),
  ),
}));

const asked = (version: string, operationId = "all") => ({
  operationId,
  version,
  requestedAt: BigInt(Date.now()),
});

/**
 * Loaded only now, because loading it runs the transport's mock factory, which needs the imports
 * above.
 */
const { heartbeat, requestQuarnUpdate, startClientHeartbeat, stopClientHeartbeat } = await import(
  "./heartbeat"
);

/** What the service hears of the update, with the beat after the one that learnt of it. */
async function reported() {
  await heartbeat();
  await heartbeat();
  const { updateState, updateError } = told.at(-1) as HeartbeatClientRequest;
  return [updateState, updateError];
}

beforeEach(async () => {
  vi.useFakeTimers();
  const fresh = { account: true, ready: "", error: "", checking: false, checks: 0, installed: 0 };
  Object.assign(desk, fresh);
  update = undefined;
  others = [];
  told = [];
  startClientHeartbeat();
  // Lets the first beat finish, which nobody awaits. While it was under way, a test's own
  // `heartbeat()` would return at once.
  await vi.advanceTimersByTimeAsync(0);
  // Vitest runs this after the test. Stopping forgets the operation, so "all" is new again to the
  // next test.
  return () => {
    stopClientHeartbeat();
    vi.useRealTimers();
  };
});

const MISMATCH = "The available desktop release does not match the requested version.";

// Each row gives the version asked for, what `desk` has found, the state and error reported, and
// whether the gate opens. With 1.5.0 ready and a check still running the state stays DOWNLOADING;
// without the check it would be a mismatch.
test.each([
  ["is here already", "1.0.0", {}, SUCCEEDED, "", false],
  ["is still to come", "2.0.0", {}, DOWNLOADING, "", false],
  ["cannot be had", "2.0.0", { error: "offline" }, FAILED, "offline", false],
  ["comes after another one", "2.0.0", { ready: "1.5.0", checking: true }, DOWNLOADING, "", false],
  ["is not what came", "2.0.0", { ready: "3.0.0" }, FAILED, MISMATCH, false],
  ["has come", "2.0.0", { ready: "2.0.0" }, WAITING, "", true],
])("an update that %s", async (_what, version, found, state, error, installs) => {
  expect(desk.gate()).toBe(false);
  update = asked(version);
  Object.assign(desk, found);
  expect(await reported()).toEqual([state, error]);
  expect(desk.gate()).toBe(installs);
  // Both beats carry the same operation, and only the first sight of one starts a check; the
  // running version, 1.0.0, needs none.
  expect(desk.checks).toBe(version === "1.0.0" ? 0 : 1);
  desk.account = false;
  expect(desk.gate()).toBe(true);
});

test("a service that was away hears of it once, and not as a failed update", async () => {
  update = asked("2.0.0");
  await heartbeat();
  isAway = true;
  await heartbeat();
  isAway = false;
  await reported();
  // The failed beat leaves the state alone and keeps its message. The next beat carries it, and
  // once that is answered the message is cleared.
  expect(told.slice(-2).map(({ updateState, updateError }) => [updateState, updateError])).toEqual([
    [DOWNLOADING, expect.stringMatching(/./)],
    [DOWNLOADING, ""],
  ]);
});

test("a desktop waits for computers without a window, five minutes at most", async () => {
  update = asked("2.0.0");
  desk.ready = "2.0.0";
  const server = { kind: ClientKind.HEADLESS, update: { ...update, state: DOWNLOADING } };
  // Each of these differs from `server` in one point, and that point alone is enough not to be
  // waited for.
  const free = [
    { ...server, revoked: true },
    { ...server, kind: ClientKind.DESKTOP },
    { ...server, update: { ...server.update, operationId: "earlier" } },
    { ...server, update: { ...server.update, state: FAILED } },
  ];
  others = [...free, server];
  await heartbeat();
  expect(desk.gate()).toBe(false);
  others = free;
  await heartbeat();
  expect(desk.gate()).toBe(true);
  others = [server];
  // The update was first heard at 0 seconds. The beat at 280 is still below the limit of 300 and
  // keeps the gate shut; the one at 300 no longer is.
  await vi.advanceTimersByTimeAsync(5 * 60_000 - 20_000);
  expect(desk.gate()).toBe(false);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(desk.gate()).toBe(true);

  await desk.leaving();
  expect(told.at(-1)).toMatchObject({ updateState: INSTALLING, updateOperationId: "all" });
});

test("who asks for the update waits for nobody, and is not interrupted by the next", async () => {
  others = [{ kind: ClientKind.HEADLESS, update: { operationId: "all", state: DOWNLOADING } }];
  await requestQuarnUpdate();
  expect(desk.installed).toBe(0);
  desk.ready = "2.0.0";
  // Starts a beat without awaiting it, so the timers are advanced by 0 to let it reach the
  // install.
  desk.downloaded();
  await vi.advanceTimersByTimeAsync(0);
  expect(desk.installed).toBe(1);

  // Success ends the person's wish, so the operation "another" gets as far as WAITING but does not
  // install by itself.
  update = { ...asked("2.0.0"), state: SUCCEEDED };
  await heartbeat();
  update = asked("2.0.0", "another");
  await heartbeat();
  expect(desk.installed).toBe(1);
});

test("an update that failed does not interrupt who asked for it when it comes later", async () => {
  desk.error = "offline";
  await requestQuarnUpdate();
  Object.assign(desk, { error: "", ready: "2.0.0" });
  // The error has withdrawn the wish: the update now waits behind an open gate instead of being
  // installed at once.
  expect(await reported()).toEqual([WAITING, ""]);
  expect([desk.installed, desk.gate()]).toEqual([0, true]);
});
