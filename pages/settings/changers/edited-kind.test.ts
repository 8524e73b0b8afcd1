/*
 * Checks that typed fields are laid over a kind while its other fields, such as `settings`, pass
 * through, and that a kind counts as changed only where the result differs.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { ChangerKindSchema, ChangerSort } from "../../../protocol";
import { edited, isChanged } from "./edited-kind";

test("only what was typed is changed of a kind", () => {
  const { STACK, CLEARER } = ChangerSort;
  const kind = create(ChangerKindSchema, {
    ...{ id: "swap", name: "Swapper", sort: STACK },
    settings: [{ key: "machine_end_gcode", values: ["G1"] }],
  });
  const { settings } = kind;
  expect(edited(kind, { name: " Plate swapper " })).toMatchObject({
    name: "Plate swapper",
    sort: STACK,
    settings,
  });
  expect(edited(kind, { clears: true })).toMatchObject({
    name: "Swapper",
    sort: CLEARER,
    settings,
  });
  // The name is trimmed before it is compared, so added spaces alone change nothing.
  const cases = [{}, { name: " Swapper " }, { clears: true }];
  expect(cases.map((typed) => isChanged(kind, typed))).toEqual([false, false, true]);
});
