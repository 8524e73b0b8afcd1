/*
 * Builds printer and tray messages from a few fields and checks the words and states derived from
 * them. Fields left out take the schema's defaults, so each case names just what matters to it.
 * The current time is passed in as a plain number, which keeps the age checks independent of the
 * clock.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterSchema, TraySchema } from "../../protocol";
import { changeWords, materialFamily, recordState, settable, trayName } from "./filaments";

const printer = (init: MessageInitShape<typeof PrinterSchema>) => create(PrinterSchema, init);
const tray = (init: MessageInitShape<typeof TraySchema>) => create(TraySchema, init);

test("trays", () => {
  const slots = [tray({ index: 0 }), tray({ index: 254, external: true })];
  expect(slots.map(trayName)).toEqual(["AMS slot 1", "External reel"]);
  // A list that already has an external tray comes back as the same array, not a copy.
  expect(settable(slots)).toBe(slots);
  expect(settable([]).map(({ index, remainingPercent }) => [index, remainingPercent])).toEqual([
    [254, -1],
  ]);
  expect([" petg-cf ", "ASA", "PA"].map(materialFamily)).toEqual(["petg", "abs", "other"]);
  // One millisecond past the 900,000 ms limit: a record confirmed at 1 is exactly at the limit and
  // still known, and turns stale a millisecond later.
  const now = 900_001;
  const states = [0n, 1n, 2n].map((confirmedAt) => recordState(tray({ confirmedAt }), now));
  expect(states).toEqual(["unknown", "known", "known"]);
  expect(recordState(tray({ confirmedAt: 1n }), now + 1)).toBe("stale");
  const change = { filamentChange: { to: 2, step: "Heating" }, headSeesFilament: false };
  expect(changeWords(printer(change))).toBe(
    "Loading AMS slot 3: Heating. The head’s sensor sees no filament.",
  );
  expect(changeWords(printer({ filamentChange: { to: 255, step: "Cutting" } }))).toBe(
    "Unloading filament: Cutting.",
  );
});
