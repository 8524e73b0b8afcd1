/*
 * Runs the preload script against a fake ipcRenderer and uses the bridge it exposes as a page
 * would. Pushes enter through the recorded channel listeners and come out at the bridge's
 * subscribers, for navigation only after a timer turn. Each test imports the script afresh, since
 * it keeps waiting routes and listeners in its own state.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Bridge } from "../bridge/bridge";

const ipc = vi.hoisted(() => ({
  heard: new Map<string, Set<(event: object, ...args: unknown[]) => void>>(),
  exposed: {} as Record<string, unknown>,
}));

vi.mock("electron", () => ({
  contextBridge: { exposeInMainWorld: (name: string, api: object) => (ipc.exposed[name] = api) },
  ipcRenderer: {
    // Gives back what it was sent, so a test can read the channel and the arguments from the
    // answer.
    invoke: async (...sent: unknown[]) => sent,
    on: (channel: string, listener: () => void) =>
      ipc.heard.set(channel, (ipc.heard.get(channel) ?? new Set()).add(listener)),
    off: (channel: string, listener: () => void) => ipc.heard.get(channel)?.delete(listener),
  },
  webUtils: {},
}));

const push = (channel: string, ...args: unknown[]) => {
  for (const listener of ipc.heard.get(channel) ?? []) listener({}, ...args);
};

let quarn: Bridge;

beforeEach(async () => {
  vi.useFakeTimers();
  // Without this the import below would return the module already loaded and register nothing on
  // the cleared channels.
  vi.resetModules();
  ipc.heard.clear();
  await import("./preload");
  quarn = ipc.exposed.quarn as Bridge;
});
afterEach(() => vi.useRealTimers());

test("routes sent before anybody listens reach everyone who then subscribes, in order", () => {
  push("quarn:navigate", "/queue");
  push("quarn:navigate", ":onboarding");
  // The hand-over runs here with no listener and must leave both routes waiting.
  vi.runAllTimers();

  const app = vi.fn();
  const window = vi.fn();
  quarn.onNavigate(app);
  const leave = quarn.onNavigate(window);
  // Both have subscribed before the timer fires; the first hand-over empties the list for both,
  // and the second finds nothing.
  vi.runAllTimers();
  expect(app.mock.calls).toEqual([["/queue"], [":onboarding"]]);
  expect(window.mock.calls).toEqual(app.mock.calls);

  leave();
  push("quarn:navigate", ":back");
  vi.runAllTimers();
  expect(app).toHaveBeenLastCalledWith(":back");
  expect(window).toHaveBeenCalledTimes(2);
});

test("a subscription hears what is pushed until it is removed, and a request is passed on", async () => {
  const heard = vi.fn();
  const remove = quarn.onAnalytics(heard);
  push("quarn:analytics-changed", { share: false });
  remove();
  push("quarn:analytics-changed", { share: true });
  expect(heard.mock.calls).toEqual([[{ share: false }]]);
  expect(await quarn.joinQuarn("shop", "123456")).toEqual(["quarn:join-quarn", "shop", "123456"]);
});
