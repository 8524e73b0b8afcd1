/*
 * Checks the charts' arithmetic and the exact SVG paths drawn from it. Small frames are chosen so
 * that pixel positions can be worked out by hand.
 */
import { expect, test } from "vitest";
import { materialSlices } from "./materials";
import { frameOf, namedColumns, niceMax } from "./plot";
import { areaPath, dotSizes, linePath } from "./share-lines";
import { shaded, stackPaths, stackRows, topOf } from "./stacks";
import { cellColor, cellTold } from "./week-heat";

test("scales end at round numbers, and those of counts in whole halves", () => {
  expect([0, Number.NaN, 2.5, 3.7, 12, 10, 0.1 + 0.2].map(niceMax)).toEqual([
    1, 1, 2.5, 5, 20, 10, 0.5,
  ]);
  // Each top is even, so the mark at half of it is a whole count.
  expect([[], [1], [2, 3], [7]].map((totals) => topOf(totals, true))).toEqual([2, 2, 4, 8]);
});

test("the last column is always named, and few others when there are many", () => {
  const named = (count: number) =>
    namedColumns(Array.from({ length: count }, () => ({ heading: "", axis: "x" })));
  // Eight columns give a step of 2 and thirty a step of 6, counted back from the last.
  expect([named(7).length, named(8), named(30)]).toEqual([7, [1, 3, 5, 7], [5, 11, 17, 23, 29]]);
});

test("columns are stacked with gaps between, the topmost rounded", () => {
  // With a scale up to 4, the value 3 takes 75 pixels, from 106 up to 31. The value 1 starts at
  // 29, which leaves a gap of 2, and 0 draws nothing.
  const series = [3, 0, 1].map((value, at) => ({
    label: `Printer ${at}`,
    color: `${at}`,
    values: [value],
  }));
  // 10 pixels for a column, 100 for the scale.
  expect(stackPaths(series, 1, 4, frameOf(50, 112, 1))).toEqual([
    "M41.5 106v-75h7v75z",
    "",
    "M41.5 29v-19.5a3.5 3.5 0 0 1 3.5 -3.5h0a3.5 3.5 0 0 1 3.5 3.5v19.5z",
  ]);
  const told = (some: typeof series) =>
    stackRows(some, 0, String).map(({ value, name }) => `${value} ${name}`);
  // The topmost comes first, zeros are left out, and a sum is added only where several remain.
  expect(told(series)).toEqual(["1 Printer 2", "3 Printer 0", "4 in all"]);
  expect([told(series.slice(0, 1)), told([])]).toEqual([["3 Printer 0"], ["0 none"]]);
  // There are fewer colours than printers.
  const colors = shaded([...series, ...series, ...series]).map(({ color }) => color);
  // Nine series share three colors: the first three keep theirs and the others must still differ.
  expect([colors.slice(0, 3), new Set(colors).size]).toEqual([["0", "1", "2"], 9]);
});

test("a line is broken where there is no value, and one alone is a dot", () => {
  // Slots are 10 wide, so the middles are 45, 55, 65 and 75. The null at 65 breaks the line, and
  // the lone last point becomes a line of no length.
  const frame = frameOf(80, 112, 4);
  const values = [1, 0.5, null, 0];
  expect(linePath(values, frame)).toBe("M45 6L55 56M75 106L75 106");
  expect(areaPath(values, frame)).toBe("M45 6L55 56L55 106L45 106z");
  expect([dotSizes([4, 1, 0]), dotSizes([0])]).toEqual([[4.5, 3.25, 2], [2]]);
});

test("hours of the week are as strong as they are busy beside the busiest", () => {
  const strength = (time: number) => /(\d+)%/.exec(cellColor(time, 400))?.[1];
  // Strength rises steeply at first: a quarter of the busiest already gives 57%, and the least
  // time 18%.
  expect([0, 1, 100, 400].map(strength)).toEqual([undefined, "18", "57", "100"]);
  const grid = Array.from({ length: 7 }, () => new Array<number>(24).fill(0));
  expect([
    cellTold(grid, 0, 0).heading,
    cellTold(grid, 6, 12),
    cellTold(grid, 6, 23).heading,
  ]).toEqual([
    "Monday, 12 am",
    { heading: "Sunday, 12 pm", rows: [{ value: "Nothing", name: "printing" }] },
    "Sunday, 11 pm",
  ]);
});

test("from the sixth material on they are one slice, which is the grey one", () => {
  const uses = (count: number) =>
    Array.from({ length: count }, (_, at) => ({ material: `M${at}`, grams: 10 }));
  expect(materialSlices(uses(5))).toMatchObject({ rest: false, slices: { length: 5 } });
  // Five are shown, and the other two make 20 g.
  const { rest, slices } = materialSlices(uses(7));
  expect([rest, slices.at(-1)]).toEqual([true, { label: "Other", value: 20, detail: "20 g" }]);
});
