/*
 * Checks the words, tones and tips of the badges for queued beds, and the words a bed has by
 * itself. The print tests hand plain job lists to standings, whose map then feeds the badges of
 * single beds and of folders, so one queue serves several expectations. The rest build one bed at
 * a time and read its label, its reason for not being queued, its filament or its estimate. No
 * test leaves state for another.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema, BedState, JobSchema, JobState, SliceState } from "../../protocol";
import { bedBadge, bedEstimate, filamentWords, notReady } from "./bed-words";
import {
  bedBadges,
  folderBadges,
  folderStanding,
  lineBadge,
  ordinal,
  standingBadges,
  standings,
} from "./queue-badges";

/**
 * A bed with one item and a finished slice, so a case names only what differs. The spread comes
 * last so that its fields win.
 */
const bed = (init: MessageInitShape<typeof BedSchema>) =>
  create(BedSchema, { items: [{ id: "a" }], sliceId: "s", sliceState: SliceState.READY, ...init });
/**
 * Printer ids double as names, which lets the expected labels be read straight off the input.
 */
const name = (id: string) => id;

test("ordinals", () => {
  // The last two digits decide first: 111 leaves 11 and takes "th", while 123 leaves 23 and goes
  // by its 3.
  expect([1, 2, 3, 4, 11, 12, 13, 21, 102, 111, 123].map(ordinal).join(" ")).toBe(
    "1st 2nd 3rd 4th 11th 12th 13th 21st 102nd 111th 123rd",
  );
});

test("a print's place in the printers' lines", () => {
  const badge = (places: Record<string, number>) =>
    lineBadge(
      Object.entries(places).map(([printerId, place]) => ({ printerId, place })),
      name,
    );
  expect(badge({}).label).toBe("No printer can take it");
  // Four printers tie for first, one more than a badge names, so they are counted instead.
  expect(badge({ Alder: 1, Birch: 1, Cedar: 1, Elm: 1 }).label).toBe("Next on 4 printers");
  // Elm's 4th place leaves three in the tie, which is just few enough to name.
  expect(badge({ Alder: 1, Birch: 1, Cedar: 1, Elm: 4 })).toEqual({
    label: "Next on Alder, Birch or Cedar",
    tone: "green",
    tip: "Any of them starts it next, once its plate is clear and its print done. Its place in each line: Alder 1st, Birch 1st, Cedar 1st, Elm 4th.",
  });
  // The lowest place wins wherever it stands in the list; the tip keeps the order given.
  expect(badge({ Alder: 5, Birch: 2 })).toEqual({
    label: "2nd on Birch",
    tone: "neutral",
    tip: "Prints ahead of it would go there first. Its place in each line: Alder 5th, Birch 2nd.",
  });
});

test("where a bed's prints stand, and those of a folder's beds", () => {
  const job = (init: MessageInitShape<typeof JobSchema>) =>
    create(JobSchema, { state: JobState.QUEUED, ...init });
  // Only ready prints of a bed take a number: "twice" gets 1, "other" 2 and "twice" again 3. The
  // print without a bed is skipped before counting, as are those starting, and the one for later
  // takes none.
  const queue = [
    job({ bedId: "sent", state: JobState.STARTING }),
    // The lists are read one by one: this one has started since.
    job({ id: "begun", bedId: "begun", printerId: "Alder", state: JobState.STARTING }),
    job({ bedId: "twice" }),
    job({ bedId: "" }),
    job({ bedId: "other" }),
    job({ bedId: "twice" }),
    job({ bedId: "twice", later: true }),
  ];
  // The third print has no printer id, so it counts as printing but adds no name: "busy" reads 2
  // printers, not 3.
  const running = [
    ...["Alder", "Birch", ""].map((printerId) =>
      job({ id: `on ${printerId}`, bedId: "busy", printerId, state: JobState.PRINTING }),
    ),
    job({ id: "begun", bedId: "begun", printerId: "Alder", state: JobState.PRINTING }),
  ];
  const beds = standings(queue, running, name);
  // "idle" has no entry in the map, and an undefined standing gives no badges.
  const labels = (id: string) => standingBadges(beds.get(id)).map(({ label }) => label);
  expect(["sent", "begun", "twice", "other", "busy", "idle"].map(labels)).toEqual([
    ["Printing"],
    ["Printing on Alder"],
    ["Queued #1 ×2", "Later"],
    ["Queued #2"],
    ["Printing on 2 printers"],
    [],
  ]);
  expect(standingBadges(beds.get("twice"))[0]?.tip).toBe(
    "In the queue 2 times, at #1 or #3 of the prints that will start by themselves",
  );
  const folder = (...ids: string[]) =>
    folderBadges(folderStanding(ids.map((id) => beds.get(id)))).map(({ label }) => label);
  // Printing counts beds, so the three prints of "busy" make one. Queued counts prints and shows
  // its number even for 1.
  expect(folder("busy", "idle", "other")).toEqual(["Printing", "Queued ×1"]);
  expect(folder("busy", "sent", "twice")).toEqual(["Printing ×2", "Queued ×2", "Later ×1"]);

  // A print in the queue speaks louder than the bed's own failed state, which shows only when
  // there is no standing.
  const failed = bed({ state: BedState.FAILED });
  expect(bedBadges(failed, beds.get("other")).map(({ label }) => label)).toEqual(["Queued #2"]);
  expect(bedBadges(failed, undefined).map(({ label }) => label)).toEqual(["Failed"]);
});

test("how a bed stands by itself, and whether it can be queued", () => {
  // Each case holds the bed's fields, its label and what keeps it from the queue, empty if nothing
  // is named. A stale slice that failed reads as slicing and gives no reason.
  const cases: [MessageInitShape<typeof BedSchema>, string, string][] = [
    [{ state: BedState.PRINTING, stale: true }, "Printing", ""],
    [{ state: BedState.QUEUED, queued: 1 }, "Queued", ""],
    [{ state: BedState.QUEUED, queued: 3 }, "Queued ×3", ""],
    [{ items: [] }, "Empty", "it is empty"],
    [{ sliceId: "" }, "Slicing", ""],
    [{ sliceState: SliceState.FAILED, stale: true }, "Slicing", ""],
    [{ sliceState: SliceState.FAILED }, "Slice failed", "its slice failed"],
    [{ state: BedState.HELD }, "Not queued", ""],
  ];
  for (const [init, label, why] of cases) {
    expect([bedBadge(bed(init)).label, notReady(bed(init))]).toEqual([label, why]);
  }
});

test("what a bed takes, in which filament", () => {
  const words = (filaments: object[], settings = {}) =>
    filamentWords(bed({ settings, summary: { material: "PLA", filaments } }), "45 g");
  const red = { color: "#ff0000" };
  // Filaments in use are counted, not distinct colors, so two equal reds make 2. A color in the
  // settings is enough to drop "any color".
  expect([
    words([red, red, { ...red, unused: true }]),
    words([red, { unused: true }]),
    words([{}]),
    words([{}], red),
    words([red, red], { anyFilament: true }),
  ]).toEqual([
    "45 g PLA in 2 colors",
    "45 g PLA",
    "45 g PLA, any color",
    "45 g PLA",
    "45 g PLA, any filament",
  ]);

  const READY = SliceState.READY;
  const slice = (estimateSeconds: number, grams: number, sliceState = READY) => ({
    sliceState,
    summary: { estimateSeconds, grams },
  });
  const own = { summary: { estimateSeconds: 60, grams: 1 } };
  expect(bedEstimate(bed({}))).toEqual({ time: "—", weight: "—" });
  // The pending variant's 9000 s and 4 g are left out, so the bed's own summary stands.
  expect(bedEstimate(bed({ ...own, variants: [slice(9e3, 4, SliceState.PENDING)] }))).toEqual({
    time: "1 min",
    weight: "1.0 g",
  });
  // Once variants are ready, the bed's own 1 g no longer counts. 7190 s and 7210 s both read as 2
  // h, so the time shows once, while the weights keep their range.
  expect(bedEstimate(bed({ ...own, variants: [slice(7210, 52), slice(7190, 40)] }))).toEqual({
    time: "2 h",
    weight: "40 g to 52 g",
  });
});
