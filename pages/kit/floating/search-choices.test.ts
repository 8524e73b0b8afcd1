/*
 * Checks how options are split into named sections and how the lit value moves, on plain data
 * without a page. Each section is reduced to its name and values, so one comparison covers
 * grouping, order and the absence of empty sections.
 */
import { expect, test } from "vitest";
import { type Choice, sections, stepped } from "./search-choices";

const choice = (value: string, more: Partial<Choice> = {}) => ({ value, label: value, ...more });
const options = [
  choice("PETG"),
  choice("Silk PLA", { standard: true }),
  choice("PLA"),
  choice("ABS", { standard: true }),
];
const listed = (query: string, value?: string, of: Choice[] = options) =>
  sections(query, of, value).map(({ name, rows }) => [
    name,
    ...rows.map((row) => row.choice.value),
  ]);

test("the list at rest, and while something is typed", () => {
  expect(listed("", "PLA")).toEqual([
    ["chosen", "PLA"],
    ["standard", "Silk PLA", "ABS"],
    ["rest", "PETG"],
  ]);
  expect(listed(" ", "ABS")).toEqual([
    ["standard", "Silk PLA", "ABS"],
    ["rest", "PETG", "PLA"],
  ]);
  // With no usual option the chosen one is not set apart, so b keeps its place in the rest.
  expect(listed("", "b", [choice("a"), choice("b")])).toEqual([["rest", "a", "b"]]);
  // The usual ones come first, however well the others match.
  expect(listed("pla", "PLA")).toEqual([
    ["standard", "Silk PLA"],
    ["rest", "PLA"],
  ]);
  // The index counts on across sections: PLA 0, Silk PLA 1, ABS 2, PETG 3.
  expect(
    sections("", options, "PLA").flatMap((section) => section.rows.map((row) => row.index)),
  ).toEqual([0, 1, 2, 3]);
});

// With none lit, 2 down starts at -1 and gives index 1, b; a step up starts at 0 and stays there.
test.each([
  ["a", 1, "b"],
  ["c", 8, "c"],
  ["b", -8, "a"],
  [undefined, 1, "a"],
  [undefined, 2, "b"],
  [undefined, -1, "a"],
])("from %s by %i to %s", (lit, by, next) => {
  expect(stepped(["a", "b", "c"], lit, by)).toBe(next);
  expect(stepped([], lit, by)).toBeUndefined();
});
