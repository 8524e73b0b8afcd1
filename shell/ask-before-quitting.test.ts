/*
 * Checks what `mayQuit` and `reload` do while a page has unsaved work. Tests note work under fake
 * timers, let the wait before the question pass, and answer a faked message box. Both modules are
 * loaded afresh for each test, because they keep the pending question and the noted work between
 * calls.
 */
import type { BrowserWindow } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import type { mayQuit, reload } from "./ask-before-quitting";
import type { noteUnsaved } from "./unsaved-work";

const showMessageBox = vi.hoisted(() => vi.fn());
/**
 * Stands for both the page that holds the work and the window that the question is put on.
 */
const window = vi.hoisted(() => ({ isDestroyed: () => false, reload: vi.fn() }));
vi.mock("electron", () => ({ dialog: { showMessageBox } }));
vi.mock("./main-window", () => ({ showWindow() {} }));
vi.mock("./page-windows", () => ({ pageWindow: () => window }));

const page = window as unknown as BrowserWindow;
let note: typeof noteUnsaved;
let may: typeof mayQuit;
let startAnew: typeof reload;

beforeEach(async () => {
  vi.useFakeTimers();
  // The two imports below must follow this, so that they share one new `unsaved-work`.
  vi.resetModules();
  showMessageBox.mockReset();
  ({ mayQuit: may, reload: startAnew } = await import("./ask-before-quitting"));
  ({ noteUnsaved: note } = await import("./unsaved-work"));
  return () => vi.useRealTimers();
});

test("quitting waits until a page's work is saved, and for nothing else", async () => {
  expect(may()).toBeUndefined();
  note(page, "edits");
  const answered = vi.fn();
  may()?.then(answered);
  await vi.advanceTimersByTimeAsync(1000);
  expect(answered).not.toHaveBeenCalled();
  // An empty note means that the page's work is saved.
  note(page, "");
  await vi.advanceTimersByTimeAsync(100);
  expect(answered).toHaveBeenCalledWith(true);
  expect(showMessageBox).not.toHaveBeenCalled();
});

test("with a server that is away the person says whether the work is given up", async () => {
  note(page, "edits");
  for (const response of [0, 1]) {
    showMessageBox.mockResolvedValueOnce({ response });
    const answer = may();
    await vi.advanceTimersByTimeAsync(3100);
    // Index 1 is the button that gives the work up. The second round asks anew, as a settled
    // question is forgotten.
    expect(await answer).toBe(response === 1);
  }
});

test("whoever keeps the application open does so also when the work was saved meanwhile", async () => {
  note(page, "edits");
  // The work is saved while the box is open, yet the box is answered before the next look could
  // take it back, so the answer counts.
  showMessageBox.mockImplementationOnce(async () => {
    note(page, "");
    return { response: 0 };
  });
  const answer = may();
  await vi.advanceTimersByTimeAsync(3100);
  expect(await answer).toBe(false);
});

test("the question stands on the window, and goes with what it was about", async () => {
  // A box that is taken back answers as one that is cancelled.
  showMessageBox.mockImplementation(
    (_window, { signal }: { signal: AbortSignal }) =>
      new Promise((done) => signal.addEventListener("abort", () => done({ response: 0 }))),
  );
  note(page, "edits");
  const reloaded = startAnew(page);
  await vi.advanceTimersByTimeAsync(3100);
  expect(showMessageBox.mock.lastCall?.[0]).toBe(window);

  // Only one stands there at a time, and it comes to the front when it is asked again.
  const quits = may();
  await reloaded;
  expect(window.reload).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3100);
  expect(showMessageBox).toHaveBeenCalledTimes(2);
  // The same question again: its box is taken back and shown anew, which makes the third call, and
  // `quits` stays pending.
  void may();
  await vi.advanceTimersByTimeAsync(0);
  expect(showMessageBox).toHaveBeenCalledTimes(3);

  // With nothing left to lose the box is withdrawn as "saved", and quitting may go on.
  note(page, "");
  await vi.advanceTimersByTimeAsync(100);
  expect(await quits).toBe(true);
});
