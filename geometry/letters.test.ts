/*
 * Checks that ü measures like u, whether written as one character or as a letter and a mark.
 */
import { expect, test } from "vitest";
import { boxOf } from "./letters";

test("accents take no room of their own, however they are written", () => {
  const width = (line: string) => boxOf([line], 1).w;
  for (const line of ["Küche", "Küche".normalize("NFD")]) expect(width(line)).toBe(width("Kuche"));
});
