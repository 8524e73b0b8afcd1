/*
 * Checks the words and decisions about part updates, from when a check is due to what is said of
 * each bed afterwards. Records are built with small makers that fill in defaults, and then go
 * through the plain functions of three modules. Time is a fixed number handed in, so no clock has
 * to be faked.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  BedSchema,
  BedState,
  type Entry,
  EntrySchema,
  type MovedBedSchema,
  PartBedSchema,
  type PartUpdateSchema,
  UpdatePartResponseSchema,
} from "../../../protocol";
import { bedSummary } from "./bed-summary";
import { outcomeOf } from "./outcome";
import { getWords, needsCheck, needsUpdate, updateBadge, updateWords } from "./update-words";

/**
 * A hundred days in milliseconds, so that taking hours off still leaves a time above 0; a time of
 * 0 is read as not known.
 */
const NOW = 100 * 86_400_000;
const MIN = 60_000;
const at = (ago: number) => BigInt(NOW - ago);

type Init<S extends Parameters<typeof create>[0]> = MessageInitShape<S>;
/**
 * Takes the source first and the update second. Without an update the part was never checked; with
 * `{}` it was checked four minutes ago, within the five-minute limit, unless the given fields say
 * otherwise.
 */
const from =
  (onshape: Init<typeof EntrySchema>["onshape"]) => (update?: Init<typeof PartUpdateSchema>) =>
    create(EntrySchema, {
      id: "e",
      onshape,
      update: update && { checkedAt: at(4 * MIN), ...update },
    });
const workspace = from({ workspaceId: "w" });
const version = from({ versionId: "v", versionName: "V2 - first print" });

test("an opened part is checked when it never was, or more than five minutes ago", () => {
  const checks = [
    from({})(),
    from(undefined)(),
    workspace(),
    version({}),
    version({ checkedAt: at(6 * MIN) }),
  ].map((entry) => needsCheck(entry, NOW));
  // The first two parts follow neither a workspace nor a version, so they are not checked even
  // though they never were.
  expect(checks).toEqual([false, false, true, false, true]);
});

test("a bed is to be updated while it is still to print, with an older revision", () => {
  const part = create(EntrySchema, { id: "e", latest: { number: 2 } });
  // State, revision on the bed, expected answer and prints still queued. The part's latest
  // revision is 2, so revision 2 is not old. A printing bed counts only while another print of it
  // is queued.
  const cases: [BedState, number, boolean, number?][] = [
    [BedState.HELD, 1, true],
    [BedState.QUEUED, 1, true, 1],
    [BedState.QUEUED, 2, false, 1],
    [BedState.PRINTING, 1, false],
    [BedState.PRINTING, 1, true, 1],
    [BedState.FAILED, 1, true],
    [BedState.PRINTED, 1, false],
  ];
  for (const [state, revisionNumber, isMeant, queued] of cases) {
    const bed = create(BedSchema, { state, queued, items: [{ entryId: "e", revisionNumber }] });
    expect(needsUpdate(bed, part)).toBe(isMeant);
  }
});

test("what became of a part is told as its kind of source has it", () => {
  // Badge, facts and button are compared together, so that the three cannot tell different stories
  // about one entry.
  const told = (entry: Entry) => [
    updateBadge(entry)?.label,
    updateWords(entry, NOW).facts.map(({ label, value }) => `${label}: ${value}`),
    getWords(entry),
  ];
  // The name is cut at " - ", so it is told as "V3".
  const v3 = { versionId: "v3", versionName: "V3 - thicker walls" };
  const cases: [Entry, ReturnType<typeof told>][] = [
    [workspace(), [undefined, [], ""]],
    [workspace({}), [undefined, ["With Onshape: Up to date"], ""]],
    [workspace({ error: "No answer" }), [undefined, [], ""]],
    [
      workspace({ changed: true, changedAt: at(2 * 60 * MIN) }),
      ["Update", ["Changed in Onshape: 2 h ago"], "Get it"],
    ],
    [workspace({ gone: true }), ["Gone from Onshape", ["In Onshape: Gone from Onshape"], ""]],
    [version({}), [undefined, ["On: V2", "Newer version: None"], ""]],
    [
      version({ changed: true, ...v3 }),
      ["Update", ["On: V2", "Newer version: V3 changes it"], "Update to V3"],
    ],
    [
      version({ changed: true }),
      [
        "Update",
        ["On: V2", "Newer version: A newer version changes it"],
        "Update to the newer version",
      ],
    ],
    [
      version({ gone: true, ...v3 }),
      ["Gone from Onshape", ["On: V2", "Newer version: V3 removes it"], ""],
    ],
  ];
  for (const [entry, words] of cases) expect(told(entry)).toEqual(words);
  // Without a `versionId` in the update the part is gone altogether and the note says so. With
  // one, only the newer version lacks it, and the note stays empty.
  expect(updateWords(version({ gone: true }), NOW).note).toContain("nothing to get");
  expect(updateWords(version({ gone: true, ...v3 }), NOW).note).toBe("");
});

test("an update tells what moved, what did not and why, and what was placed again", () => {
  const outcome = (created: boolean, ...beds: Init<typeof MovedBedSchema>[]) =>
    outcomeOf(create(UpdatePartResponseSchema, { created, revision: { number: 3 }, beds }));
  // Each count is 1, so using this bed twice adds up to "2 copies", while the notes on paint and
  // text list the title twice, as "A, A".
  const moved = { title: "A", moved: true, replaced: 1, unpainted: 1, unmarked: 1 };
  // `moved` is left out and so is false, which puts this bed among the failed ones.
  const busy = { title: "C", error: "it is printing now" };
  expect(outcome(true)).toEqual({
    summary: "Brought in revision 3.",
    failed: undefined,
    notes: [],
  });
  expect(outcome(false, busy).summary).toBe(
    "The part has the same shape as revision 3, so there is no new revision. The bed was not moved.",
  );
  // Two of the three beds moved. A single failed bed is named in the title, with its error as
  // `why`.
  const mixed = outcome(true, moved, moved, busy);
  expect(mixed.summary).toBe("Brought in revision 3. 2 of 3 beds moved onto it.");
  expect(mixed.failed).toEqual({ title: "C could not be moved", why: "it is printing now" });
  expect(mixed.notes).toEqual([
    expect.stringMatching(/^2 copies did not fit where they were .* and were placed again\./),
    expect.stringMatching(/^The supports painted on it .* Look at A, A before they print\.$/),
    expect.stringMatching(/^The new shape has no flat face .* Look at A, A before they print\.$/),
  ]);
  expect(outcome(true, moved, moved).summary).toContain("All 2 beds moved onto it.");
  // From two failed beds on, the title counts them and the reasons go into `details`, where a bed
  // without an error has only its title.
  expect(outcome(true, busy, { title: "D" }).failed).toEqual({
    title: "2 beds could not be moved",
    details: ["C: it is printing now", "D"],
  });
});

test("a bed that holds the part says how it stands and which revision it has", () => {
  const bed = create(PartBedSchema, {
    folder: "Hall",
    updatedAt: at(3 * 60 * MIN),
    state: BedState.QUEUED,
    queued: 2,
    printed: 1,
    lastPrintedAt: at(5 * 60 * MIN),
    revisionNumber: 1,
    behind: true,
    copies: 3,
  });
  // The newest revision is 4 and the bed holds 1, which gives "Revision 1 of 4".
  const { line, badges } = bedSummary(bed, NOW, 4);
  expect(line).toBe("Hall · Changed 3 h ago · Printed once, last 5 h ago · 3 copies");
  // The tone of the state badge comes from bedLook, while its label comes from the summary's own
  // table.
  expect(badges.map(({ label, tone }) => `${label} (${tone})`)).toEqual([
    "Queued, 2 prints waiting (neutral)",
    "Revision 1 of 4 (orange)",
  ]);
});
