/*
 * Pins how a printer's changer is worded and how its settings are merged, ordered, shortened and
 * matched to printer models. Messages are built with `create`, so a field that a case leaves out
 * holds its default.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  ChangerKindSchema,
  ChangerSort,
  PlateChangerSchema,
  PresetSettingSchema,
} from "../../../protocol";
import { fitting, merged, ordered, platesLook, settingShort, text } from "./changers";

const setting = (key: string, ...values: string[]) => create(PresetSettingSchema, { key, values });

// The first case shows that not being ready outweighs the sort. "Last plate" leaves out
// `platesLeft`, which then reads as 0.
test.each([
  ["Not set up", { sort: ChangerSort.CLEARER, platesLeft: 3 }],
  ["Clears itself", { ready: true, sort: ChangerSort.CLEARER }],
  ["Load plates", { ready: true, askedToLoad: true, platesLeft: 2 }],
  ["Last plate", { ready: true, platesLoaded: 12 }],
  ["5 of 12 plates", { ready: true, platesLeft: 5, platesLoaded: 12 }],
])("a changer's badge says %j", (label, changer) => {
  expect(platesLook(create(PlateChangerSchema, changer)).label).toBe(label);
});

test("a printer's own settings count over its kind's, also when they hold nothing", () => {
  const kind = create(ChangerKindSchema, {
    settings: [
      setting("zeta", "1"),
      setting("printable_height", "250"),
      setting("bed_exclude_area", "0x0"),
    ],
  });
  // The printer's `bed_exclude_area` has no values, yet it replaces the kind's "0x0". The two
  // named keys then come first, and alpha and zeta follow by key.
  const all = ordered(merged(kind, [setting("bed_exclude_area"), setting("alpha", "2")]));
  expect(all.map((one) => [one.key, text(one)])).toEqual([
    ["bed_exclude_area", ""],
    ["printable_height", "250"],
    ["alpha", "2"],
    ["zeta", "1"],
  ]);
});

test("long settings are told in short", () => {
  const long = "x".repeat(60);
  expect(settingShort(setting("a", "G28\nM400\nM84"))).toBe("3 lines");
  expect(settingShort(setting("printable_height", "250"))).toBe("250 mm");
  expect(settingShort(setting("a", long))).toBe(long);
  // 61 characters are one too many: 57 stay, and the ellipsis makes 58.
  expect(settingShort(setting("a", `${long}x`))).toBe(`${long.slice(3)}…`);
  expect(settingShort(setting("a"))).toBe("None");
});

test("a kind without models fits every printer", () => {
  const kinds = [[], ["A1"], ["X1C"]].map((models) => create(ChangerKindSchema, { models }));
  expect(fitting(kinds, "A1")).toEqual(kinds.slice(0, 2));
});
