/*
 * Checks that brim choices, their values and their labels agree in both directions.
 */
import { expect, test } from "vitest";
import { brimOf, brimOptions, brimValue, brimWords } from "./brim";

test("a length of one's own stands among the usual, and each choice leads back to its brim", () => {
  expect(brimOptions(120).map(({ value }) => value)).toEqual([
    "on",
    "100",
    "120",
    "150",
    "200",
    "off",
  ]);
  // 150 is already offered, so it isn't listed twice.
  expect(brimOptions(150)).toEqual(brimOptions());
  for (const { value, label } of brimOptions(120)) {
    const { brim, brimFromMm } = brimOf(value);
    expect([brimValue(brim, brimFromMm), brimWords(brim, brimFromMm)]).toEqual([value, label]);
  }
  // When off, the length is ignored.
  expect(brimWords(false, 120)).toBe("Off");
});
