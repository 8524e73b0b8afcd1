/*
 * Checks the ring's geometry in pixels, and the words and colours that its slices get.
 */
import { expect, test } from "vitest";
import { ringOf, shareWords, sliceColor } from "./ring";

const slices = (...values: number[]) => values.map((value) => ({ label: "", value }));

test("arcs go once around, with gaps only where there is more than one", () => {
  const { around, radius, thickness, arcs } = ringOf(slices(3, 0, 1), 100);
  // Thickness is 15% of the size, and the radius runs to the band's middle: (100 - 15) / 2.
  expect([thickness, radius]).toEqual([15, 42.5]);
  expect(arcs.map(({ index }) => index)).toEqual([0, 2]);
  expect(arcs[1]?.start).toBeCloseTo(0.75 * around);
  expect(arcs[1]?.length).toBeCloseTo(0.25 * around - 2);

  const [whole] = ringOf(slices(0, 5), 120).arcs;
  expect(whole?.length).toBeCloseTo(ringOf([], 120).around);
  // One in a million is far shorter than the gap of 2, so the least length applies.
  expect(ringOf(slices(1e6, 1), 120).arcs[1]?.length).toBe(0.75);
  expect(ringOf(slices(0, -2), 120).arcs).toEqual([]);
});

test("shares and colours of slices", () => {
  expect([shareWords(4, 1000), shareWords(1, 3), shareWords(0, 3), shareWords(0, 0)]).toEqual([
    "<1%",
    "33%",
    "",
    "",
  ]);
  // Index 5 wraps round to the first colour.
  const colors = [0, 5, 6].map((index) => sliceColor(index, 7, true));
  expect(colors).toEqual(["var(--chart-1)", "var(--chart-1)", "var(--chart-rest)"]);
});
