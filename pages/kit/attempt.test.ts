// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import { Attempt } from "./attempt.svelte";
import { dismiss, refusalText } from "./floating/refusals";
import { shownRefusal } from "./floating/shown-refusal.svelte";

/**
 * Gives a handler and not a promise, because run calls it itself and the time has to start there.
 * Without a failure it resolves.
 */
const after = (ms: number, failure?: unknown) => () =>
  new Promise<void>((resolve, reject) =>
    setTimeout(() => (failure === undefined ? resolve() : reject(failure)), ms),
  );

// The shown refusal is shared by all attempts, so what one test left there has to go before the
// next.
beforeEach(() => {
  vi.useFakeTimers();
  dismiss();
  document.body.replaceChildren();
});

test("overlapping runs spin together, from 120 ms after the first until the last is done", async () => {
  const attempt = new Attempt();
  // A result without a then method ends the run at once; the stage never leaves idle.
  attempt.run(() => "at once");
  expect(attempt.pending).toBe(false);

  attempt.run(after(1000));
  await vi.advanceTimersByTimeAsync(100);
  // Starts at 100 ms, while the first is out. The count goes to 2 and the timer of the first keeps
  // running, so the spinner is due at 120 ms and not at 220.
  attempt.run(after(1000));
  expect([attempt.pending, attempt.spinning]).toEqual([true, false]);
  await vi.advanceTimersByTimeAsync(20);
  expect(attempt.spinning).toBe(true);
  // Now at 1090 ms: the first run ended at 1000, but the second is out until 1100, so the count is
  // 1 and the spinner stays.
  await vi.advanceTimersByTimeAsync(970);
  expect(attempt.spinning).toBe(true);
  await vi.advanceTimersByTimeAsync(10);
  expect([attempt.pending, attempt.spinning]).toEqual([false, false]);

  // The next run waits its own 120 ms.
  attempt.run(after(100));
  await vi.advanceTimersByTimeAsync(90);
  expect(attempt.spinning).toBe(false);
});

test("a failure is said at its control, while that is on the page", async () => {
  const attempt = new Attempt();
  const button = document.createElement("button");
  // The button is not in the document yet, so checkVisibility is false and the failure is dropped.
  attempt.run(after(10, new Error("No printer is free")), button);
  await vi.advanceTimersByTimeAsync(10);
  expect(shownRefusal.current).toBeUndefined();

  document.body.append(button);
  attempt.run(after(10, new Error("No printer is free")), button);
  await vi.advanceTimersByTimeAsync(10);
  expect(shownRefusal.current).toEqual({ at: button, text: "No printer is free" });

  // An abort yields no words, and run says nothing when the text is empty.
  const stopped = new DOMException("The user aborted a request", "AbortError");
  // The next try takes the words of the last away.
  attempt.run(after(10, stopped), button);
  await vi.advanceTimersByTimeAsync(10);
  expect(shownRefusal.current).toBeUndefined();
});

/**
 * The message has a code in brackets before the words, rawMessage has the words alone. The table
 * expects the latter.
 */
const protocolError = (rawMessage: string, code = 9) =>
  Object.assign(new Error(`[some_code] ${rawMessage}`), { rawMessage, code });

// Empty words mean that nothing is to be said, as for what was stopped. A failure that brings no
// words of its own gets the general sentence.
test.each([
  ["In plain words", "In plain words"],
  [protocolError("The bed is gone"), "The bed is gone"],
  [protocolError("The operation was canceled", 1), ""],
  [
    new Error("Error invoking remote method 'quarn:host': Error: The disk is full"),
    "The disk is full",
  ],
  [Object.assign(new Error("Stopped"), { name: "Cancelled" }), ""],
  [new Error(""), "It did not go through"],
  ["", "It did not go through"],
  [undefined, "It did not go through"],
  [{ status: 500 }, "It did not go through"],
])("the words for %o", (failure, text) => {
  expect(refusalText(failure)).toBe(text);
});
