/*
 * Checks on fake time that the wait before quitting lasts while a window is noted as unsaved, ends
 * once it is saved or the server stays away too long, and is undefined when nothing holds it up.
 */
import type { BrowserWindow } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import type { noteUnsaved, untilSaved } from "./unsaved";

const window = { isDestroyed: () => false } as BrowserWindow;
let note: typeof noteUnsaved;
let wait: typeof untilSaved;

beforeEach(async () => {
  vi.useFakeTimers();
  // The noted windows live in the module itself, so a fresh import keeps one test's window out of
  // the next.
  vi.resetModules();
  ({ noteUnsaved: note, untilSaved: wait } = await import("./unsaved"));
  return () => vi.useRealTimers();
});

test("quitting waits until a page's work is saved, and for nothing else", async () => {
  expect(wait()).toBeUndefined();
  note(window, true);
  const settled = vi.fn();
  wait()?.then(settled);
  await vi.advanceTimersByTimeAsync(1000);
  expect(settled).not.toHaveBeenCalled();
  note(window, false);
  await vi.advanceTimersByTimeAsync(100);
  expect(settled).toHaveBeenCalled();
  expect(wait()).toBeUndefined();
});

test("quitting waits no longer than a moment for a server that is away", async () => {
  note(window, true);
  const settled = vi.fn();
  wait()?.then(settled);
  await vi.advanceTimersByTimeAsync(5100);
  expect(settled).toHaveBeenCalled();
  expect(wait()).toBeUndefined();
});
