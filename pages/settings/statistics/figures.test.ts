/*
 * Checks the statistics from raw printer records to the words on screen. Two made-up printers, one
 * with most fields filled and one sparse, pass through totals, time buckets, tallies and table
 * lines. Much of it guards the difference between a value that is missing and one that is 0.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterStatsSchema } from "../../../protocol";
import { brief, share, span, weight } from "./figure-words";
import { groups, median, totals } from "./figures";
import { buckets, columnsOf, overTime } from "./over-time";
import { cellsOf, columnsFor, linesOf } from "./printer-lines";
import { busyTrend } from "./share-lines";
import { summaryOf } from "./summary";
import { colorUses, errorRows, lengthBins, materialUses, weekGrid } from "./tallies";
import { kindsIn, timeRows } from "./time-split";

/**
 * Fields left out get protobuf defaults, such as 0 or an empty list, so each test names only what
 * it needs.
 */
const stats = (init: MessageInitShape<typeof PrinterStatsSchema>) =>
  create(PrinterStatsSchema, init);

/** Days as this computer's clock cuts them, from a Thursday on. */
const daysOf = (count: number) =>
  Array.from({ length: count }, (_, day) => new Date(2026, 0, 1 + day).getTime());

/**
 * Unrecorded time is larger than the rest on purpose: counting it would pull the busy share well
 * below 6 of 8 million.
 */
const busy = stats({
  printerId: "a",
  printerName: "Alder",
  time: { printingMs: 6_000_000n, readyMs: 2_000_000n, unrecordedMs: 9_000_000n },
  timeByDay: [{ printingMs: 10_800_000n, readyMs: 3_600_000n }, { unrecordedMs: 5n }],
  outcomesByDay: [{ finished: 1, failed: 1 }],
  finished: 3,
  failed: 1,
  finishedSeconds: [1000, 2000, 3000],
  plateWaitsMs: [1000n, 9000n, 2000n],
  queueWaitsMs: [0n, 0n],
  filament: [
    { material: "PLA", color: "#ffffff", colorCode: "A", grams: 5 },
    { material: "PLA", color: "#ffffff", colorCode: "B", grams: 7 },
  ],
  errors: [{ text: "Jam", count: 2 }],
  signalDbmSum: -150n,
  signalReadings: 3,
});
/**
 * It has no time and no signal readings, so it must leave those totals unchanged.
 */
const idle = stats({
  printerId: "b",
  printerName: "Birch",
  finished: 1,
  finishedSeconds: [10_000],
  plateWaitsMs: [4000n],
  filament: [{ material: "", grams: 20 }],
  errors: [
    { text: "Cold", count: 3 },
    { text: "Jam", count: 1 },
  ],
});

test("several printers are told of as one, each print counting once", () => {
  // Averages run over prints, not printers: 16,000 seconds over four finished prints is 4000. The
  // four plate waits have 2000 and 4000 in the middle, so their median is 3000.
  expect(totals([busy, idle])).toMatchObject({
    recorded: 8_000_000,
    ended: 5,
    success: 0.8,
    averageSeconds: 4000,
    longestSeconds: 10_000,
    plateWaitMs: 3000,
    grams: 32,
    signal: -50,
    busy: 0.75,
  });
  // An odd count takes the one middle value after sorting; an empty list has none.
  expect([median([5]), median([9, 1, 5]), median([])]).toEqual([5, 5, null]);
  expect([groups([]), groups([busy]).length, groups([busy, idle])[0]?.name]).toEqual([
    [],
    1,
    "All printers",
  ]);
});

test("what was not there is none, and what came to nothing is 0", () => {
  const nothing = totals([]);
  // Busy falls back to 0 here, unlike the other ratios; the summary still says "None".
  expect(nothing).toMatchObject({ success: null, averageSeconds: null, signal: null, busy: 0 });
  const said = Object.fromEntries(summaryOf(nothing).flat());
  expect(said).toMatchObject({ Busy: "None", "Prints finished": "0", "Success rate": "None" });
  // The median of the three plate waits is 2000 ms, while queue waits that average 0 are told as
  // "None".
  expect(Object.fromEntries(summaryOf(totals([busy])).flat())).toMatchObject({
    "Printing time": "1 h 40 min",
    "Plates waited": "2 s to be cleared",
    "Queue wait": "None",
  });
  // One failed print makes the rate 0 of 1, which is a real 0 and not a missing value.
  const failed = summaryOf(totals([stats({ failed: 1 })]));
  expect(Object.fromEntries(failed.flat())["Success rate"]).toBe("0%");

  // The second day holds only unrecorded time and has no outcomes entry, so both its ratios are
  // null.
  const stretches = overTime([busy], buckets(daysOf(2)));
  const [first, second] = stretches;
  expect(first).toMatchObject({ busy: 0.75, success: 0.5, ended: 2 });
  expect(second).toMatchObject({ busy: null, success: null, recorded: 0 });
  const told = busyTrend("Alder", totals([busy]), stretches).reading(0);
  expect(told[1]).toEqual({ value: "3 h", name: "printing of 4 h recorded" });

  // The second line is the new printer, before the one for all. Its "0" for prints survives the
  // filter because it is a string that is not empty.
  const [, blank] = linesOf([busy, stats({ printerName: "New" })]).map(cellsOf);
  expect(Object.values(blank ?? {}).filter(Boolean)).toEqual(["New", "0"]);
  // Filament appears from 470 pixels and signal from 540, each bound included.
  expect([0, 469, 470, 540].map((width) => columnsFor(width).length)).toEqual([6, 6, 7, 8]);
});

test("up to 45 days are drawn by day, longer times by weeks from Monday on", () => {
  expect(buckets(daysOf(45))).toHaveLength(45);
  // Day 0 is a Thursday, so the first week has four days and the first Monday is at index 4.
  const days = daysOf(46);
  const weeks = buckets(days);
  expect(weeks.slice(0, 2)).toEqual([
    { first: 0, last: 3 },
    { first: 4, last: 10 },
  ]);
  expect(weeks.at(-1)).toEqual({ first: 39, last: 45 });
  expect(columnsOf(days, weeks)[1]).toEqual({ heading: "Jan 5 to Jan 11", axis: "Jan 5" });
  expect(columnsOf(days)[4]).toEqual({ heading: "Mon, Jan 5", axis: "Jan 5" });
  // Also where the clocks are changed: no week is longer, whatever its hours.
  const lengths = buckets(daysOf(365)).map(({ first, last }) => last - first + 1);
  // The first and last weeks may be cut short by the range, so they are left out.
  expect(new Set(lengths.slice(1, -1))).toEqual(new Set([7]));
});

test("prints, hours, filament and errors are gathered by what they share", () => {
  // A length on a bound belongs to the later bin: 1799 stays in the first, 1800 goes to the
  // second.
  expect(lengthBins([0, 1799, 1800, 3600, 57_600])).toEqual([2, 1, 1, 0, 0, 0, 1]);
  // Hour 0 lands in the last row of the grid and hour 24 in the first, so the hours count from
  // Sunday while the rows start on Monday. Two printers double each value.
  const hours = new Array<bigint>(168).fill(0n).with(0, 7n).with(24, 5n);
  const grid = weekGrid([stats({ printingByHour: hours }), stats({ printingByHour: hours })]);
  expect([grid[6]?.[0], grid[0]?.[0], grid.flat().length]).toEqual([14, 10, 168]);

  // Passing one printer twice shows that equal codes are added up, while codes A and B stay apart
  // despite the same color.
  const colors = colorUses([busy, idle, busy]);
  expect(colors.map(({ code, grams }) => [code, grams])).toEqual([
    ["", 20],
    ["B", 14],
    ["A", 10],
  ]);
  expect(materialUses(colors)).toEqual([
    { material: "PLA", grams: 24 },
    { material: "Unknown", grams: 20 },
  ]);
  // Both errors come to 3, and "Cold" is expected first although "Jam" is met first.
  expect(errorRows([busy, idle])).toEqual([
    { text: "Cold", count: 3, printers: ["Birch"] },
    { text: "Jam", count: 3, printers: ["Alder", "Birch"] },
  ]);

  // Here unrecorded time is part of the whole: 6 of 17 million is 35%, not the 75% of the busy
  // share.
  const rows = timeRows([busy]);
  expect(rows[0]?.parts[0]?.reading).toBe("1 h 40 min (35%)");
  expect(kindsIn(rows).map(({ label }) => label)).toEqual(["Printing", "Ready", "Not recorded"]);
});

test("figures in words", () => {
  // The unit is chosen before rounding, so 9.96 keeps its decimal and 999.6 stays in grams.
  expect([0, 4.5, 9.96, 250, 999.6, 1500].map(weight)).toEqual([
    "0 g",
    "4.5 g",
    "10.0 g",
    "250 g",
    "1000 g",
    "1.50 kg",
  ]);
  expect([null, 0, 2 / 3, 299 / 300, 1].map(share)).toEqual(["None", "0%", "67%", "100%", "100%"]);
  expect([null, 0, 400, 90_000].map(span)).toEqual(["None", "None", "1 s", "2 min"]);
  // 20 seconds would round to 0 minutes and are raised to 1.
  expect([null, 0, 20, 2700, 5400].map(brief)).toEqual(["", "", "1 min", "45 min", "1.5 h"]);
});
