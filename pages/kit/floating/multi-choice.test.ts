/*
 * Checks how a press changes a set of chosen values, and how options are sorted into groups.
 */
import { expect, test } from "vitest";
import { grouped, toggled } from "./multi-choice";

const any = { value: "any", label: "Any printer", alone: true };
const mini = { value: "a", label: "Mini", group: "Printers" };
const large = { value: "b", label: "Large", group: "Printers" };
const options = [any, mini, large];

// "a" and "b" add up, while "any" stands alone: choosing it drops both, and choosing either drops
// it.
test.each([
  [["any"], mini, ["a"]],
  [["a"], mini, []],
  [["a"], large, ["a", "b"]],
  [["a", "b"], any, ["any"]],
])("%j and a press on %o", (chosen, pressed, next) => {
  expect(toggled(options, chosen, pressed)).toEqual(next);
});

test("groups stand in the order they first occur in", () => {
  expect(grouped([mini, any, large])).toEqual([
    ["Printers", [mini, large]],
    ["", [any]],
  ]);
});
