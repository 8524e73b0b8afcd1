/*
 * Drives `KeptProgram` through starts, ends and stops without a real process or real waiting. Each
 * launch adds a fake child to `children`, so the array's length counts launches and `latest()`
 * gives the newest. Time moves only when a test advances the fake timers, and a child ends only
 * when a test emits its end.
 */
import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { KeptProgram } from "./kept-program";
import { surroundings } from "./surroundings";

class Child extends EventEmitter {
  signals: string[] = [];
  stdin = { end: vi.fn(), on: vi.fn() };
  pid: number | undefined = 1;
  kill = (signal = "SIGTERM") => this.signals.push(signal);
  exit = () => this.emit("exit", 0);
}

let children: Child[];
let program: KeptProgram;
const failed = vi.fn();
const latest = () => children.at(-1) as Child;

beforeEach(() => {
  vi.useFakeTimers();
  children = [];
  program = new KeptProgram(() => {
    children.push(new Child());
    return latest() as unknown as ChildProcess;
  }, failed);
});
afterEach(() => vi.useRealTimers());

test("the waits double while it ends quickly, and begin anew after a long run", () => {
  program.start();
  // In seconds: each quick end doubles the wait from 1 to 32, and the next doubling, 64, is capped
  // at 60.
  for (const wait of [1, 2, 4, 8, 16, 32, 60, 60]) {
    const before = children.length;
    latest().exit();
    vi.advanceTimersByTime(wait * 1000 - 1);
    expect(children).toHaveLength(before);
    vi.advanceTimersByTime(1);
    expect(children).toHaveLength(before + 1);
  }
  // Two minutes exceed the long run of 60 seconds, so the next wait is 1 second again.
  vi.advanceTimersByTime(120_000);
  latest().exit();
  vi.advanceTimersByTime(1000);
  expect(children).toHaveLength(10);
});

test("its successor starts only when it has ended, by force if need be", () => {
  program.start();
  void program.stop();
  program.start(500);
  void program.stop();
  // This start comes due after 500 ms, while the old child still holds its place, so it launches
  // nothing. The exit then launches the successor at once.
  program.start(500);
  vi.advanceTimersByTime(4999);
  expect(children).toHaveLength(1);
  expect(latest().signals).toEqual(["SIGTERM"]);
  vi.advanceTimersByTime(1);
  expect(latest().signals).toEqual(["SIGTERM", "SIGKILL"]);
  latest().exit();
  expect(children).toHaveLength(2);
  vi.advanceTimersByTime(60_000);
  expect(children).toHaveLength(2);
  expect(latest().signals).toEqual([]);
});

test("on Windows its input ends, and it gets its time", () => {
  surroundings.platform = "win32";
  program.start();
  void program.stop();
  // `stop()` reads the platform before it returns, so it can be put back already.
  surroundings.platform = "linux";
  expect(latest().stdin.end).toHaveBeenCalledOnce();
  expect(latest().signals).toEqual([]);
  vi.advanceTimersByTime(5000);
  expect(latest().signals).toEqual(["SIGKILL"]);
});

test("a stop ends a start that waits", () => {
  program.start();
  latest().exit();
  void program.stop();
  vi.advanceTimersByTime(60_000);
  expect(children).toHaveLength(1);
});

test("a program that cannot be started is reported and tried again", () => {
  program.start();
  // Without a pid no exit will follow, so the error itself counts as the end.
  latest().pid = undefined;
  latest().emit("error", new Error("not executable"));
  expect(failed).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(1000);
  expect(children).toHaveLength(2);
});
