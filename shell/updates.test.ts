/*
 * Plays the application's update schedule on fake time, with a bare event emitter for the updater
 * and mocks for everything around a restart. Each test starts a fresh run, emits the events that
 * the real updater would, and moves the clock across the checks and the tries of every minute.
 * What counts in the end is mostly whether `quitAndInstall` was called, and how often.
 */
import { EventEmitter } from "node:events";
import { beforeEach, expect, test, vi } from "vitest";
import type { UpdateRestart } from "./updates";

const MINUTE = 60_000;
/**
 * Vitest lifts the `vi.mock` calls above the rest of the module, so what their factories use is
 * hoisted with them.
 */
const told = vi.hoisted(() => ({ events: [] as unknown[] }));

vi.mock("electron", () => ({ app: { getVersion: () => "1.0.0" } }));
vi.mock("./analytics", () => ({ track: (...event: unknown[]) => told.events.push(event) }));
// `updater` is read only when `systemUpdater` is called, which lets `beforeEach` put in a new one
// for each test.
vi.mock("./system-updater", () => ({ systemUpdater: () => updater }));

let updater: EventEmitter & { checkForUpdates: () => void; quitAndInstall: () => void };
let restart: { [Name in keyof UpdateRestart]: ReturnType<typeof vi.fn> };
let updates: typeof import("./updates");

/** A run of its own, an hour after its start, with a person at the computer. */
async function start(packaged = true, platform: NodeJS.Platform = "win32") {
  vi.resetModules();
  // A test may start a second run; the intervals of the first would otherwise go on calling the
  // same updater.
  vi.clearAllTimers();
  const { surroundings } = await import("./surroundings");
  Object.assign(surroundings, { packaged, platform });
  updates = await import("./updates");
  updates.startUpdates(restart as unknown as UpdateRestart, () => {});
}

/**
 * Heard only after the first check or an `updateNow`, as the listeners are attached when the
 * updater is first needed. Hence the minute that many tests let pass before.
 */
const downloaded = (version = "2.0.0") => updater.emit("update-downloaded", { version });

beforeEach(async () => {
  vi.useFakeTimers();
  told.events = [];
  updater = Object.assign(new EventEmitter(), {
    checkForUpdates: vi.fn(),
    quitAndInstall: vi.fn(),
  });
  // By default the window is visible and the person active, so nothing is installed unless
  // somebody asks.
  restart = {
    windowClosedFor: vi.fn(() => 0),
    away: vi.fn(() => 0),
    busy: vi.fn(async () => false),
    restarting: vi.fn(async () => true),
    staying: vi.fn(async () => {}),
  };
  await start();
  return () => vi.useRealTimers();
});

test("an installed build looks for updates soon after its start and every hour", async () => {
  await vi.advanceTimersByTimeAsync(30_000);
  expect(updater.checkForUpdates).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  expect(updater.checkForUpdates).toHaveBeenCalledTimes(2);
  downloaded();
  // The same version again is not news: it equals what is already `ready`, so only one event is
  // tracked.
  downloaded();
  expect(told.events).toEqual([["update_downloaded", { from: "1.0.0", to: "2.0.0" }]]);

  await start(false);
  await vi.advanceTimersByTimeAsync(120 * MINUTE);
  await updates.updateNow();
  expect(updates.updateState()).toMatchObject({
    ...{ updatesItself: false, checkedAt: 0, checking: false },
  });
});

test("an update waits until nobody is disturbed and no print is being sent", async () => {
  await vi.advanceTimersByTimeAsync(MINUTE);
  downloaded();
  // The longer of the two times decides: with the window open that is 599,999 ms, one short of the
  // 600,000 that count as quiet.
  restart.away.mockReturnValue(10 * MINUTE - 1);
  await vi.advanceTimersByTimeAsync(30 * MINUTE);
  restart.windowClosedFor.mockReturnValue(10 * MINUTE);
  // Uses up the first quiet minute; the try of the next one finds nothing being sent and installs.
  restart.busy.mockResolvedValueOnce(true);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(restart.restarting).toHaveBeenCalledOnce();
  expect(updater.quitAndInstall).toHaveBeenCalledExactlyOnceWith(true, true);
});

test("where the system wants a password, an update waits for somebody who asks and is there", async () => {
  await start(true, "linux");
  await vi.advanceTimersByTimeAsync(MINUTE);
  downloaded();
  restart.windowClosedFor.mockReturnValue(10 * MINUTE);
  restart.away.mockReturnValue(10 * MINUTE);
  await vi.advanceTimersByTimeAsync(MINUTE);
  // Nobody has been there for ten minutes, so this installs nothing, but the wish is kept and each
  // minute's try looks again for somebody at the computer.
  await updates.updateNow();
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  restart.away.mockReturnValue(0);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(updater.quitAndInstall).toHaveBeenCalledTimes(1);
  // Coming after `quitAndInstall`, this counts as a failed installation: it drops the wish and
  // leaves the update marked as tried, until `updateNow` lifts that.
  updater.emit("error", new Error("no password"));
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(updater.quitAndInstall).toHaveBeenCalledTimes(1);
  await updates.updateNow();
  expect(updater.quitAndInstall).toHaveBeenCalledTimes(2);
});

test("whoever asks gets it at once, or as soon as it is there", async () => {
  // Nothing is downloaded yet, so this only leaves the wish, which the download then acts on.
  await updates.updateNow();
  restart.busy.mockResolvedValueOnce(true);
  downloaded();
  await vi.advanceTimersByTimeAsync(0);
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
});

test.each([["update-not-available"], ["error"]])(
  "after the answer %s, a later update interrupts nobody",
  async (event) => {
    await updates.updateNow();
    // Either answer ends the wish, so the download that follows is merely kept ready.
    updater.emit(event, new Error("offline"));
    downloaded();
    await vi.advanceTimersByTimeAsync(MINUTE);
    expect(updater.quitAndInstall).not.toHaveBeenCalled();
  },
);

test("whoever keeps the application open is left alone until they ask again", async () => {
  await vi.advanceTimersByTimeAsync(MINUTE);
  downloaded();
  // A refusal ends the wish too and leaves the update marked as tried, so even ten quiet minutes
  // do not bring it back.
  restart.restarting.mockResolvedValueOnce(false);
  await updates.updateNow();
  expect(updates.updateState()).toMatchObject({ failed: "installation", ready: "2.0.0" });
  restart.away.mockReturnValue(10 * MINUTE);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  await updates.updateNow();
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
});

test("a check that fails while the programs end stops no installation", async () => {
  await vi.advanceTimersByTimeAsync(MINUTE);
  downloaded();
  restart.restarting.mockImplementation(async () => {
    // The installation is still "ahead" here, not "begun", so the error is put down to a check and
    // the restart goes on.
    updater.emit("error", new Error("offline"));
    return true;
  });
  await updates.updateNow();
  expect(restart.staying).not.toHaveBeenCalled();
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
});

test("without an installation the next start knows of none", async () => {
  await vi.advanceTimersByTimeAsync(MINUTE);
  downloaded();
  let open = false;
  updates.setFleetGate(() => open);
  restart.away.mockReturnValue(10 * MINUTE);
  await vi.advanceTimersByTimeAsync(MINUTE);
  await updates.installUpdate();
  await updates.installAsked();
  expect(restart.restarting).not.toHaveBeenCalled();

  open = true;
  // A step that fails before the installation must not hold it up.
  updates.beforeInstall(() => Promise.reject(new Error("offline")));
  vi.mocked(updater.quitAndInstall).mockImplementation(() => {
    // Emitted from within the call, which works because the installation is marked as "begun" just
    // before it.
    updater.emit("error", new Error("the file is gone"));
  });
  await updates.installUpdate();
  expect(restart.staying).toHaveBeenCalledOnce();
  const told = { error: "the file is gone", failed: "installation" };
  expect(updates.updateState()).toMatchObject(told);
  // A failed installation is not tried again every minute.
  await vi.advanceTimersByTimeAsync(MINUTE);
  await updates.installUpdate();
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
  // Who asks for it again is told that it comes.
  await updates.updateNow();
  expect(updater.quitAndInstall).toHaveBeenCalledTimes(2);
});
