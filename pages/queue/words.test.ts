/*
 * Checks the sentences the queue shows for its heading, rows, moves and timeline blocks, along
 * with the steadiness of the ready list and the placing of the enlarged picture. Jobs and beds are
 * built from their schemas with just the fields a case needs, then passed to the functions that
 * word them. Expected strings are compared whole, so a changed separator or non-breaking space
 * fails too. Dates are built in local time, which keeps the expected clock times the same in any
 * time zone.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema, JobSchema, JobState, SliceState } from "../../protocol";
import { zoomBox } from "../kit/floating/zoom";
import { keeping } from "../server/compare";
import { blockTip, timesLine } from "./block-words";
import { groupsOf, listed, subtitleOf } from "./groups";
import { clearWords, factsLine, placeWords, whereOf } from "./row-words";
import type { Span } from "./timeline";

const job = (init: MessageInitShape<typeof JobSchema>) =>
  create(JobSchema, { state: JobState.QUEUED, ...init });

test("the queue in a line", () => {
  // One print is already being sent in each of these queues, yet no expected count includes it:
  // `queue(0, 0)` gives an empty line.
  const queue = (ready: number, later: number) =>
    groupsOf([
      job({ state: JobState.STARTING }),
      ...Array.from({ length: ready }, () => job({})),
      ...Array.from({ length: later }, () => job({ later: true })),
    ]);
  // With `when` emptied, `paused` decides whether the line blames slicing or the paused print.
  // With nothing ready, the end is left out although it is given.
  const ends = { when: "Tomorrow 2:10 am", in: "9 h", more: true, paused: false, stuck: 0 };
  expect([
    subtitleOf(queue(0, 0), ends),
    subtitleOf(queue(0, 2), ends),
    subtitleOf(queue(3, 0), undefined),
    subtitleOf(queue(3, 1), ends),
    subtitleOf(queue(3, 0), { ...ends, when: "" }),
    subtitleOf(queue(3, 0), { ...ends, when: "", paused: true }),
    subtitleOf(queue(3, 0), { ...ends, more: false, stuck: 1 }),
  ]).toEqual([
    "",
    "Nothing ready · 2 later",
    "3 ready",
    "3 ready · 1 later, done at Tomorrow 2:10 am or later",
    "3 ready, done once its slicing is",
    "3 ready, done some time after the paused print",
    "3 ready, done at Tomorrow 2:10 am, but for 1 that no printer can take",
  ]);
});

test("the ready prints stay the same list while one that is being sent gets on", () => {
  const beds = new Map([["b", create(BedSchema, { id: "b" })]]);
  // Reassigned below; the closure given to `keeping` reads the variable at each call, so it sees
  // the new queue.
  let queue = [
    job({ id: "1", bedId: "b", state: JobState.STARTING }),
    job({ id: "2", bedId: "b" }),
  ];
  const ready = keeping(() => listed(groupsOf(queue).ready, beds));
  const before = ready();
  // Every job becomes a new object, so the old list can come back only because job 2 is compared
  // by content. The percent that changed belongs to job 1, which is not listed.
  queue = queue.map((one) => (one.id === "1" ? { ...one, percent: 5 } : { ...one }));
  expect(ready()).toBe(before);
  // Job 4 names a bed that is not in the map and is left out, so only job 3 joins the list.
  queue = [...queue, job({ id: "3", bedId: "b" }), job({ id: "4", bedId: "gone" })];
  expect(ready().map(({ id }) => id)).toEqual(["2", "3"]);
});

test("a print that was moved is told by its place among those under its heading", () => {
  const queue = [
    job({ id: "sent", state: JobState.STARTING }),
    ...["a", "b", "c"].map((id) => job({ id })),
    job({ id: "d", later: true }),
  ];
  // The print being sent is not counted: b is second of a, b and c.
  expect(placeWords(queue, "b", "Pots", false)).toBe("Pots 2 of 3");
  // It was not under the later heading before, so the new heading is named first.
  expect(placeWords(queue, "d", "Pots", false)).toBe("Later: Pots 1 of 1");
});

test("a row's words", () => {
  const queuedAt = BigInt(new Date(new Date().getFullYear(), 2, 5, 15, 7).getTime());
  const bed = create(BedSchema, {
    items: [{}, {}],
    sliceState: SliceState.READY,
    summary: { grams: 38, material: "PLA", filaments: [{ color: "#ff0000" }] },
  });
  const waiting = "Cedar reports a fault";
  expect(factsLine(job({ queuedAt, waiting }), bed)).toBe(
    "2 parts · 38 g PLA · queued Mar\u00a05,\u00a03:07\u00a0pm · Cedar reports a fault",
  );
  // The job still carries its reason for waiting, but a print being sent no longer shows it.
  expect(factsLine(job({ queuedAt, waiting, state: JobState.STARTING }), bed)).not.toContain(
    waiting,
  );

  const target = job({ target: { printerIds: ["a", "x"] } });
  const nameOf = (id: string) => (id === "a" ? "Alder" : undefined);
  expect(whereOf(target, nameOf)).toEqual([
    { id: "a", name: "Alder", gone: false },
    { id: "x", name: "A printer", gone: true },
  ]);
  // Until the printers are known the answer is empty, rather than calling each of them gone.
  expect(whereOf(target, undefined)).toEqual([]);
  // A printer set on the job itself wins over the two in its target.
  expect(whereOf({ ...target, printerId: "a" }, nameOf)).toHaveLength(1);
  expect(whereOf(job({ target: { model: "A1" } }), nameOf)).toEqual([{ name: "Any A1" }]);
  expect(clearWords(["Alder", "Birch"])).toBe(
    "Prints start on Alder and Birch anyway. A code they report later blocks again.",
  );
});

test("a block's words", () => {
  // Ten in the evening, so that three hours on crosses midnight and has to be worded as tomorrow.
  const now = new Date(2026, 2, 4, 22, 0).getTime();
  const hours = (n: number) => now + n * 3_600_000;
  const running = { percent: 40, paused: false, sending: false };
  // Zero stands for a time that is not known, so a case lists only what it knows.
  const span = (more: Partial<Span>) => ({ start: 0, end: 0, seconds: 0, or: [], ...more }) as Span;
  const cases: [Partial<Span>, string][] = [
    [{ running, start: hours(-1), end: hours(1.5) }, "Ends 11:30 pm, 1 h 30 min left"],
    [{ running, start: hours(-1), end: hours(-0.5) }, "Ends 9:30 pm, — left"],
    [{ running: { ...running, paused: true }, end: hours(1.5) }, "1 h 30 min left"],
    [{ running, start: hours(-1) }, "The printer does not say when it ends"],
    [{}, "When it starts is not known yet"],
    [{ start: hours(3) }, "Tomorrow 1:00 am, how long it takes is not known yet"],
    [{ start: hours(1), end: hours(3), seconds: 7200 }, "11:00 pm to 1:00 am, 2 h"],
  ];
  for (const [more, words] of cases) expect(timesLine(span(more), now)).toBe(words);
  expect(blockTip(span({ name: "Lids", running, or: ["Alder", "Birch"] }), now)).toBe(
    "Lids\n40% done\nThe printer does not say when it ends\nor Alder, Birch",
  );
});

test("the enlarged picture stands beside its thumbnail, inside the window", () => {
  const rect = (left: number, top: number) => ({ left, top, right: left + 60, bottom: top + 60 });
  expect(zoomBox(rect(100, 300), 1200, 800)).toEqual({ side: 380, left: 172, top: 140 });
  // To the right it would need 972 + 380 + 12 = 1364 of 1200 pixels, so it goes left: 900 - 12 -
  // 380 = 508. Centred on 40 its top would be -150, which is raised to the margin.
  expect(zoomBox(rect(900, 10), 1200, 800)).toEqual({ side: 380, left: 508, top: 12 });
  // The height limits the side here: 350 - 24 = 326.
  expect(zoomBox(rect(100, 300), 1200, 350)).toEqual({ side: 326, left: 172, top: 12 });
});
