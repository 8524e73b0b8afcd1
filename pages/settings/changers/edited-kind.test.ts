import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { ChangerKindSchema, ChangerSort } from "../../../protocol";
import { edited, editOf, isChanged } from "./edited-kind";

test("a new name keeps the preset that was imported while the sheet was open", () => {
  const kind = { id: "swap", name: "Swapper", sort: ChangerSort.STACK };
  const withEnd = (end: string) =>
    create(ChangerKindSchema, {
      ...kind,
      settings: [{ key: "machine_end_gcode", values: [end] }],
    });
  const opened = withEnd("G1 old");
  const saved = edited(opened, [withEnd("G1 new")], { name: " Plate swapper ", clears: true });
  expect(saved).toMatchObject({
    name: "Plate swapper",
    sort: ChangerSort.CLEARER,
    settings: [{ values: ["G1 new"] }],
  });

  const edit = editOf(opened);
  expect(
    [edit, { ...edit, name: " Swapper " }, { ...edit, clears: true }].map((one) =>
      isChanged(opened, one),
    ),
  ).toEqual([false, false, true]);
});
