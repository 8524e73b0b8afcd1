/*
 * Checks that colours are shared out evenly in palette order, that chosen ones go first, and that
 * unreadable stored text yields no choices.
 */
import { expect, test } from "vitest";
import { assign, parseChosen } from "./printer-palette";

test("printers get the colours that fewest others have", () => {
  const ids = ["a", "b", "c", "d", "e", "f"];
  expect(Object.values(assign(ids, {}))).toEqual([
    "blue",
    "orange",
    "purple",
    "teal",
    "pink",
    "blue",
  ]);
  // The choice of "b" is counted before "a" gets a colour, so "a" skips blue. "gone" is not among
  // the ids and gets no entry.
  expect(assign(["a", "b", "c"], { b: "blue", gone: "teal" })).toEqual({
    b: "blue",
    a: "orange",
    c: "purple",
  });
  expect(parseChosen('{"a":"teal","b":"mauve","c":1}')).toEqual({ a: "teal" });
  expect(["", undefined, "[1]", "null", "{"].map(parseChosen)).toEqual([{}, {}, {}, {}, {}]);
});
