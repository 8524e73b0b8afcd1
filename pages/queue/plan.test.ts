/*
 * Checks the queue's plan from the server's message to what the page shows: times in words, the
 * geometry of the timeline, and the key that tells when to plan again. Everything is reckoned from
 * one fixed moment, with offsets in hours, so each expected value can be worked out by hand. The
 * helpers build real protobuf messages, so fields left out have their defaults, such as 0n for a
 * time, which the code reads as not known.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  BedSchema,
  ForecastPlanSchema,
  JobSchema,
  type Printer,
  PrinterSchema,
  SliceState,
} from "../../protocol";
import { forecastKey } from "./forecast-key";
import { clock, ends, timingsOf, when } from "./plan-words";
import { detailAt, horizon, marks, past, scaleFor, spansOf, started } from "./timeline";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/** A Wednesday afternoon. */
const NOW = new Date(2026, 2, 4, 14, 20).getTime();
/**
 * The messages carry times as bigint milliseconds, while the words and the timeline work with
 * numbers.
 */
const at = (hours: number) => BigInt(NOW + hours * HOUR);

const plan = (init: MessageInitShape<typeof ForecastPlanSchema>) =>
  create(ForecastPlanSchema, { now: BigInt(NOW), ...init });
const lanesOf = (...lanes: MessageInitShape<typeof ForecastPlanSchema>["lanes"] & object) =>
  plan({ lanes }).lanes;

test("planned times in words", () => {
  const later = (hours: number) => NOW + hours * HOUR;
  // In some places the clocks change within the week.
  const nextWeek = new Date(2026, 2, 12, 14, 20).getTime();
  expect([later(1), later(10), later(60), nextWeek].map((at) => clock(at, NOW))).toEqual([
    "3:20 pm",
    "Tomorrow 12:20 am",
    "Sat 2:20 am",
    "Mar 12 2:20 pm",
  ]);
  // The no-break spaces are made visible as ~, so the one plain space left is where the line may
  // break.
  const words = (from: number, to: number, byHand = false) =>
    when({ startsAt: later(from), endsAt: later(to), byHand }, NOW).replaceAll("\u00a0", "~");
  // A start in the past reads as now. The day is repeated only if the end falls on another day
  // than the start, so the last one names tomorrow once.
  expect([words(-1, 2), words(2, 10), words(10, 12)]).toEqual([
    "Now to~4:20~pm",
    "4:20~pm to~Tomorrow~12:20~am",
    "Tomorrow~12:20~am to~2:20~am",
  ]);
  // The plate is mentioned only for a print that could start within a minute. An hour ahead, the
  // clock time is given even if the plate is cleared by hand.
  expect([words(0, 2, true), words(1, 2, true)]).toEqual([
    "Once~the~plate~is~clear, to~4:20~pm",
    "3:20~pm to~4:20~pm",
  ]);

  expect(ends(plan({ endsAt: at(14), endsUnknown: true, waiting: [{}] }), NOW)).toEqual({
    when: "Tomorrow 4:20 am",
    in: "14 h",
    more: true,
    paused: false,
    stuck: 1,
  });
  // With no end, the result depends on whether prints are left uncounted: if so it comes with an
  // empty time, otherwise there is none at all.
  expect(ends(plan({ endsUnknown: true }), NOW)).toMatchObject({ when: "", more: true });
  expect(ends(plan({}), NOW)).toBeUndefined();
  // The end is marked unknown here because without it an empty end would give undefined and no
  // paused flag to look at.
  const behind = (...prints: { slicing?: boolean }[]) =>
    ends(plan({ endsUnknown: true, lanes: [{ running: { paused: true }, prints }] }), NOW)?.paused;
  // Slicing outweighs the pause as the reason for waiting, and a paused print with nothing behind
  // it holds nothing up.
  expect([behind({}), behind({}, { slicing: true }), behind()]).toEqual([true, false, false]);
});

test("each planned print's times", () => {
  const timings = timingsOf(
    plan({
      lanes: [
        {
          running: { jobId: "running", endsAt: at(1) },
          prints: [
            { jobId: "known", startsAt: at(1), endsAt: at(2) },
            { jobId: "slicing", slicing: true, startsAt: at(2), endsAt: at(3) },
          ],
        },
      ],
      waiting: [{ jobId: "waiting" }],
    }),
  );
  // The running print is not listed, as only planned and waiting ones are read. The one being
  // sliced has times in the message, yet they are not passed on.
  expect([...timings]).toEqual([
    ["known", { startsAt: NOW + HOUR, endsAt: NOW + 2 * HOUR, byHand: false }],
    ["slicing", undefined],
    ["waiting", undefined],
  ]);
});

test("a running print's start, and how much of the past is shown", () => {
  const half = NOW + HOUR / 2;
  const own = NOW - 3 * HOUR;
  // 30 minutes are left for the remaining 75 percent, so the whole takes 40 and 10 have gone by.
  expect(started(NOW, 25, half, own)).toBe(NOW - 10 * MINUTE);
  // At 0 percent, or with an end already past, nothing can be reckoned and the given start is
  // used.
  expect([started(NOW, 0, half, own), started(NOW, 50, NOW - 1, own)]).toEqual([own, own]);
  // A given start that lies ahead is not passed on: a running print starts now at the latest.
  expect(started(NOW, 100, half, NOW + 1)).toBe(NOW);
  // The earliest start decides, here 9 ms back, but no more than two hours are shown of a print
  // begun three hours ago.
  expect([past(NOW, []), past(NOW, [NOW - 5, NOW - 9]), past(NOW, [own])]).toEqual([
    0,
    9,
    2 * HOUR,
  ]);
});

test("the timeline reaches beyond the last end, with room for what has no start", () => {
  const open = { prints: [{ jobId: "a" }, { jobId: "b" }] };
  const long = { prints: [{ startsAt: at(1), endsAt: at(5) }] };
  const reach = (...lanes: Parameters<typeof lanesOf>) =>
    (horizon(NOW, lanesOf(...lanes)) - NOW) / MINUTE;
  // In minutes: 20 are kept free after the last end. An end at 300 gives 320, and the two prints
  // without a start add 80 more if their lane comes after the long one.
  expect([
    reach(),
    reach({ running: {} }),
    reach({ prints: [{ startsAt: at(2) }] }),
    // What a lane adds is overtaken by a later lane, and adds to an earlier one.
    reach(open, long),
    reach(long, open),
  ]).toEqual([20, 80, 200, 320, 400]);
});

test("a short plan fills the room, a long one is wider", () => {
  const perHour = (hours: number) => scaleFor(NOW, NOW + hours * HOUR, 900).perMs * HOUR;
  // Pixels per hour, held between 96 and 220. Five hours fit in between and share the 900 pixels
  // less a margin of 8.
  expect([0.3, 5, 50].map(perHour)).toEqual([220, 892 / 5, 96]);
  const scale = scaleFor(NOW, NOW + 50 * HOUR, 900);
  expect(scale.width).toBe(50 * 96 + 8);
  // The margin lies on the left, so now stands 8 pixels in.
  expect((NOW - scale.origin) * scale.perMs).toBeCloseTo(8);
});

test("hours are marked, and half hours where there is room", () => {
  const labels = (perHour: number, hours: number) =>
    marks({ origin: NOW, perMs: perHour / HOUR, width: perHour * hours }, NOW).map(
      ({ label }) => label,
    );
  expect(labels(160, 2)).toEqual(["2:30", "3 pm", "3:30", "4 pm"]);
  // One pixel less per hour and the half hours are dropped.
  expect(labels(159, 2)).toEqual(["3 pm", "4 pm"]);
  const midnights = labels(96, 60).filter((label) => label.includes("12 am"));
  // 60 hours from Wednesday 2:20 pm reach Saturday 2:20 am, past three midnights.
  expect(midnights).toEqual(["Tomorrow 12 am", "Fri 12 am", "Sat 12 am"]);
});

test("prints stand where their times are, and those without a start after them", () => {
  const lanes = lanesOf({
    running: { percent: 50, endsAt: at(1) },
    prints: [
      { jobId: "short", startsAt: at(1), endsAt: at(1) + 1000n, orPrinterIds: ["Birch"] },
      { jobId: "open", startsAt: at(2), slicing: true },
      { jobId: "next" },
      { jobId: "last" },
    ],
  });
  // 100 pixels an hour with now at 0, so x reads as hundredths of an hour.
  const scale = { origin: NOW, perMs: 100 / HOUR, width: 900 };
  const places = (reach: number) => {
    const { spans, after } = spansOf(lanes[0] as never, scale, NOW, NOW + reach * HOUR, (id) => id);
    return [...spans, ...after].map(({ key, x, width }) => [key, Math.round(x), Math.round(width)]);
  };
  // The running print is half done with an hour left, so it began an hour ago, at -100. One second
  // would be 0.03 pixels wide and is drawn as 2. The two without a start take 52 pixels each plus
  // a gap of 6, and the last ends at 800, the end of the timeline.
  expect(places(8)).toEqual([
    ["running", -100, 200],
    ["short", 100, 2],
    // To the end, less the room of the two that follow.
    ["open", 200, 600 - 2 * 58],
    ["next", 690, 52],
    ["last", 748, 52],
  ]);
  // The timeline ends just where this print starts, yet it keeps a width of 100.
  expect(places(2)[2]).toEqual(["open", 200, 100]);
  // Each pair sits on both sides of a limit: a block shows more from 30, 76 and 170 pixels on.
  expect([29, 30, 75, 76, 169, 170].map(detailAt)).toEqual([
    "none",
    "picture",
    "picture",
    "name",
    "name",
    "times",
  ]);
});

test("the plan is asked for again when something changes that it depends on", () => {
  const bed = create(BedSchema, { id: "b", summary: { estimateSeconds: 60 } });
  const jobs = [create(JobSchema, { id: "j", bedId: "b" }), create(JobSchema, { later: true })];
  const printer = create(PrinterSchema, {
    id: "p",
    current: { remainingMinutes: 5 },
    errors: [{ code: "HMS_1" }],
  });
  // Makes the key from copies with single fields replaced, leaving the originals as they were for
  // the next call.
  const key = (change: { bed?: object; printer?: Partial<Printer>; later?: object } = {}) =>
    forecastKey(
      [jobs[0] as never, { ...jobs[1], ...change.later } as never],
      [{ ...printer, ...change.printer }],
      (id) => (id === "b" ? { ...bed, ...change.bed } : undefined),
    );
  const was = key();
  // Titles and names do not matter to the plan, nor does anything about a print kept for later.
  expect(key({ bed: { title: "Lids" }, printer: { name: "Alder" }, later: { id: "k" } })).toBe(was);
  const changes = [
    { bed: { sliceState: SliceState.READY } },
    { bed: { target: { any: true, model: "", printerIds: [] } } },
    { printer: { plateClear: true } },
    { printer: { broken: {} as never } },
    { printer: { codesAside: ["HMS_1"] } },
    { printer: { current: undefined } },
    { later: { later: false } },
  ];
  // Comparing them as a set also proves that no two changes give the same key.
  expect(new Set([was, ...changes.map(key)]).size).toBe(changes.length + 1);
});
