/*
 * Checks how far down toasts begin, with and without notifications above them.
 */
import { expect, test } from "vitest";
import { toastTop } from "./toast-top";

test("toasts stand under the notifications that popped out", () => {
  expect([toastTop(0, false), toastTop(5, false), toastTop(1, true)]).toEqual([60, 280, 164]);
});
