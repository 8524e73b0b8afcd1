/*
 * Checks the layout numbers and the caption of printer cards with plain values and messages,
 * without a page. The layout cases sit on the limits where a result changes.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterSchema } from "../../protocol";
import { caption } from "./caption";
import { columns, trayRows } from "./card-grid";

const printer = (init: MessageInitShape<typeof PrinterSchema>) => create(PrinterSchema, init);

test("how many cards stand side by side", () => {
  // Each row is count, width and expected columns. No cards still give one column, and five cards
  // go from two to four between 1099 and 1100 pixels.
  const cases = [
    [0, 1100, 1],
    [1, 1600, 1],
    [3, 1100, 3],
    [5, 1099, 2],
    [5, 1100, 4],
  ] as const;
  for (const [count, width, across] of cases) expect(columns(count, width)).toBe(across);
});

test("every card leaves room for the trays of the fullest printer", () => {
  const holding = (...materials: string[]) =>
    printer({ trays: materials.map((material) => ({ material })) });
  expect(trayRows([])).toBe(1);
  // Trays without a material do not count, so the second printer fills two rows and not four.
  expect(trayRows([holding(), holding("PLA", "", "", "PETG"), holding("", "")])).toBe(2);
});

test("a card tells temperatures only of a printer that is heard", () => {
  // Only the first word of the nozzle is its size, and 219.6 is rounded to 220.
  const hot = { model: "A1", nozzle: "0.4 hardened", temperatures: { nozzle: 219.6, bed: 60 } };
  expect(caption(printer({ ...hot, online: true }))).toBe("A1 · 0.4 mm · 220° nozzle · 60° bed");
  expect(caption(printer(hot))).toBe("A1 · 0.4 mm");
  expect(caption(printer({ model: "X1C", online: true }))).toBe("X1C");
});
