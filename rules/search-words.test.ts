/*
 * Checks that folding keeps every letter at its place and that typed words find names by their
 * folded letters.
 */
import { expect, test } from "vitest";
import { fold, having } from "./search-words";

test.each([
  ["Café", "cafe"],
  ["Ä", "a"],
  ["İstanbul", "istanbul"],
  ["서울", "서울"],
  ["🎉 PLA", "🎉 pla"],
])("%s folds to %s, letter for letter", (text, folded) => {
  expect(fold(text)).toBe(folded);
  // A place found in the folded text must fit the composed one, so lengths are compared in UTF-16
  // units; the emoji counts as two in both.
  expect(folded).toHaveLength(text.length);
});

test("a name is found by its plain letters, also where a system keeps its accents apart", () => {
  const name = "Müller’s Čaša";
  // "mullers" finds nothing because the ’ stays between "muller" and "s".
  for (const text of [name, name.normalize("NFD")])
    expect(["muller casa", "Mü", "mullers"].map((typed) => having(typed)(text))).toEqual([
      true,
      true,
      false,
    ]);
});
