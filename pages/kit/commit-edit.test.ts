// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CommitEdit } from "./commit-edit.svelte";

let value: string;
let sent: string[];
let edit: CommitEdit;

beforeEach(() => {
  vi.useFakeTimers();
  value = "PLA";
  sent = [];
  // The owner is asked anew at each use, so a test can change value later. Its commit only notes
  // the text and leaves value as it was, like an owner that refuses.
  edit = new CommitEdit(() => ({ value, delay: 450, commit: (text) => sent.push(text) }));
});
afterEach(() => {
  vi.useRealTimers();
});

test("hands over once, a pause after the last key, and not again on leaving", () => {
  edit.focus();
  edit.type("PET");
  vi.advanceTimersByTime(400);
  edit.type("PETG");
  // The second key began the pause again: 849 ms after the first key, but only 449 after the last.
  vi.advanceTimersByTime(449);
  expect(sent).toEqual([]);
  vi.advanceTimersByTime(1);
  // The pause has handed the text over already, so leaving finds nothing typed.
  edit.blur();
  expect(sent).toEqual(["PETG"]);
});

test("typing the old value back hands over nothing", () => {
  edit.type("PL");
  edit.type("PLA");
  // The text equals the owner's value again, so commit returns before it calls the owner.
  edit.commit();
  expect(sent).toEqual([]);
});

test("without a pause of its own it waits until the field is left", () => {
  edit = new CommitEdit(() => ({
    value,
    delay: Number.POSITIVE_INFINITY,
    commit: (text) => sent.push(text),
  }));
  edit.focus();
  edit.type("PETG");
  // An infinite delay sets no timer at all, so there is none to run here.
  vi.runAllTimers();
  expect(sent).toEqual([]);
  edit.blur();
  expect(sent).toEqual(["PETG"]);
});

test("typed text can be taken back", () => {
  expect(edit.revert()).toBe(false);
  edit.focus();
  edit.type("PETG");
  expect(edit.revert()).toBe(true);
  expect(edit.text).toBe("PLA");
  // Taking back also clears the pause; otherwise it would still fire here.
  vi.runAllTimers();
  expect(sent).toEqual([]);
});

test("while focused it keeps its text, after that it follows its owner", () => {
  edit.focus();
  // Focus took a copy of the text, which hides this change until blur lets go of it.
  value = "ABS";
  expect(edit.text).toBe("PLA");
  edit.blur();
  expect(edit.text).toBe("ABS");
});

test("a refused text stays a moment, then the owner's value shows again", () => {
  edit.focus();
  edit.type("PETG");
  edit.blur();
  // The 1500 ms count from the handover on leaving, not from the last key.
  vi.advanceTimersByTime(1499);
  expect(edit.text).toBe("PETG");
  vi.advanceTimersByTime(1);
  flushSync();
  expect(edit.text).toBe("PLA");
});

test("what was typed is handed over when the field ends", () => {
  edit.focus();
  edit.type("PETG");
  edit.end();
  expect(sent).toEqual(["PETG"]);
  // Unlike leaving, the end lets go of the text at once, without the 1500 ms.
  expect(edit.text).toBe("PLA");
  vi.runAllTimers();
  expect(sent).toHaveLength(1);
});
