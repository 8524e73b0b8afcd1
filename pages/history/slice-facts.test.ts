/*
 * Checks the labelled facts about a slice and the sentence about a printed revision. Messages are
 * built with few fields set, because much of the wording depends on whether a field is present at
 * all. Times are counted from one fixed noon, so that the "ago" parts come out the same on each
 * run.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  EntrySchema,
  RevisionSchema,
  SliceSchema,
  SliceSettingsSchema,
  Supports,
} from "../../protocol";
import { revisionWords, settingsFacts, slicerFacts } from "./slice-facts";

/**
 * Months count from 0, so 2 is March. Both this and at() use local time, which keeps the hours
 * told and the distances between them the same in any time zone: at(10) is 2 h before noon.
 */
const NOW = new Date(2026, 2, 7, 12).getTime();
const at = (hour: number) => BigInt(new Date(2026, 2, 7, hour).getTime());

/** Each label with its value. */
const told = (facts: { label: string; value: string }[]) =>
  Object.fromEntries(facts.map(({ label, value }) => [label, value]));

/**
 * Joins both groups into one object by label, so order and the mono flag are not checked here.
 */
function settings(init: MessageInitShape<typeof SliceSettingsSchema>) {
  const { before, after } = settingsFacts(create(SliceSettingsSchema, init));
  return told([...before, ...after]);
}

test("what was not set for a slice is told as the preset's", () => {
  const preset = "As the preset says";
  expect(settings({ model: "P1S" })).toEqual({
    Printer: "P1S",
    Process: "",
    Filament: "",
    "Plate type": "The printer’s own",
    Supports: preset,
    Infill: preset,
    Walls: preset,
    Brim: preset,
  });
  expect(
    settings({
      model: "A1",
      nozzle: 0.4,
      supports: Supports.OFF,
      infillPercent: 15,
      walls: 3,
      brim: true,
      brimFromMm: 150,
      overrides: { seam_position: "back" },
    }),
  ).toMatchObject({
    Printer: "A1, 0.4 mm nozzle",
    Supports: "None",
    Infill: "15%",
    Walls: "3",
    Brim: "Parts 150 mm or longer",
    seam_position: "back",
  });
  // An explicit false is a choice and reads "Off"; a brim that was left unset reads as the
  // preset's in the first case above.
  expect(settings({ brim: false }).Brim).toBe("Off");
});

test("a slice that is not finished, and an estimate of nothing, say so", () => {
  const slice = (init: MessageInitShape<typeof SliceSchema>) =>
    told(slicerFacts(create(SliceSchema, init), NOW));
  // An empty summary is still present, so the estimate is listed with dashes and "filament" in
  // place of the material. The next slice has no summary, and toEqual proves that its estimate is
  // left out altogether.
  expect(slice({ createdAt: at(10), summary: {}, warning: "Thin walls" })).toEqual({
    Sliced: "Not finished (made Mar 7, 10:00 am (2 h ago))",
    Estimate: "—, — of filament",
    "Slicer says": "Thin walls",
  });
  expect(slice({ createdAt: at(9), finishedAt: at(10) })).toEqual({
    Sliced: "Mar 7, 10:00 am (2 h ago)",
  });
});

test("a revision is told by where it came from, also without its part", () => {
  // With no modification time the revision is dated by its creation, at 10, and the total of 3
  // comes from the entry.
  const revision = create(RevisionSchema, { number: 2, createdAt: at(10) });
  const entry = create(EntrySchema, { revisionCount: 3 });
  expect(revisionWords({ entry, revision }, NOW)).toBe(
    "revision 2 of 3, added Mar 7, 10:00 am (2 h ago)",
  );
  // The microversion is told by its first eight characters. Words for an import need no total, so
  // a missing entry changes nothing, and the modification time at 11 gives 1 h ago.
  const onshape = { workspaceName: "Main", microversion: "0123456789" };
  const imported = create(RevisionSchema, { number: 1, onshape, modifiedAt: at(11) });
  expect(revisionWords({ entry: undefined, revision: imported }, NOW)).toBe(
    "Onshape Main branch at 01234567, revision 1, imported Mar 7, 11:00 am (1 h ago)",
  );
});
