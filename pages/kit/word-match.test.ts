/*
 * Checks how typed words are ranked in a label, which letters are highlighted and in what order a
 * search lists its finds. A lower rank is better, and ranks add up over the words typed.
 */
import { expect, test } from "vitest";
import { find, merged, search, split } from "./word-match";

// "pla basic" costs 0 + 1, less 1 for being the whole label. In "xa ya a" the last "a" wins, as a
// word of its own costs 1 and a letter inside a word 3.
test.each([
  ["pla", "PLA Basic", 0],
  ["basic", "PLA Basic", 1],
  ["mat", "PLA Matte", 2],
  ["la", "PLA Basic", 3],
  ["pla basic", "PLA Basic", 0],
  ["smooth", "PLA Basic", 4],
  ["petg", "PLA Basic", undefined],
  ["a", "xa ya a", 1],
  ["  ", "PLA Basic", 0],
])("%s in %s ranks %s", (query, label, rank) => {
  expect(find(query, { label, detail: "For the smooth plate" })?.rank).toBe(rank);
});

test("finds are highlighted in the label as it is written", () => {
  const label = "Café PLA";
  const spans = find("cafe pl", { label })?.spans ?? [];
  expect(split(label, spans)).toEqual([
    { text: "Café", hit: true },
    { text: " ", hit: false },
    { text: "PL", hit: true },
    { text: "A", hit: false },
  ]);
  expect(split("", [])).toEqual([{ text: "", hit: false }]);
  // [1, 2] lies within [0, 3] and must not shorten it. [3, 5] only touches it and is joined as
  // well.
  expect(
    merged([
      [3, 5],
      [0, 3],
      [8, 9],
      [1, 2],
    ]),
  ).toEqual([
    [0, 5],
    [8, 9],
  ]);
});

test("equal finds keep their order", () => {
  const items = ["PLA Matte", "Silk PLA", "PLA Basic"].map((label) => ({ label }));
  const labels = (query: string) => search(query, items).map((hit) => hit.item.label);
  // Both labels that start with the word rank 0 and stay in their order, while "Silk PLA" ranks 1.
  expect(labels("pla")).toEqual(["PLA Matte", "PLA Basic", "Silk PLA"]);
  expect(labels(" ")).toEqual(["PLA Matte", "Silk PLA", "PLA Basic"]);
});
