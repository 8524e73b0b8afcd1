import type { BrowserWindow } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import type { mayQuit, noteUnsaved } from "./ask-before-quitting";

const showMessageBox = vi.hoisted(() => vi.fn());
vi.mock("electron", () => ({ dialog: { showMessageBox } }));

const window = { isDestroyed: () => false } as BrowserWindow;
let note: typeof noteUnsaved;
let may: typeof mayQuit;

beforeEach(async () => {
  vi.useFakeTimers();
  vi.resetModules();
  showMessageBox.mockReset();
  ({ noteUnsaved: note, mayQuit: may } = await import("./ask-before-quitting"));
  return () => vi.useRealTimers();
});

test("quitting waits until a page's work is saved, and for nothing else", async () => {
  expect(may()).toBeUndefined();
  note(window, "edits");
  const answered = vi.fn();
  may()?.then(answered);
  await vi.advanceTimersByTimeAsync(1000);
  expect(answered).not.toHaveBeenCalled();
  note(window, "");
  await vi.advanceTimersByTimeAsync(100);
  expect(answered).toHaveBeenCalledWith(true);
  expect(showMessageBox).not.toHaveBeenCalled();
});

test("with a server that is away the person says whether the work is given up", async () => {
  note(window, "edits");
  for (const response of [0, 1]) {
    showMessageBox.mockResolvedValueOnce({ response });
    const answer = may();
    await vi.advanceTimersByTimeAsync(3100);
    expect(await answer).toBe(response === 1);
  }
  expect(may()).toBeUndefined();
});

test("whoever keeps the application open does so also when the work was saved meanwhile", async () => {
  note(window, "edits");
  showMessageBox.mockImplementationOnce(async () => {
    note(window, "");
    return { response: 0 };
  });
  const answer = may();
  await vi.advanceTimersByTimeAsync(3100);
  expect(await answer).toBe(false);
});
