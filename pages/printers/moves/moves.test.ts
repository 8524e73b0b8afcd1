/*
 * Checks the pure rules behind the move controls: which axis and sign a press gives, which keys
 * count as moves, and which sentence explains why a printer cannot move. The direction cases run
 * once for each way and each kind of printer, so that a move and its title are held to the same
 * row. The printers are built from the protocol's schema, with only the fields that a case needs.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { Axis, PrinterSchema, PrinterStatus } from "../../../protocol";
import {
  arrowsBlocked,
  blocked,
  extruderBlocked,
  keyMove,
  padMove,
  padTitle,
  zMove,
  zTitle,
} from "./moves";

// After the flag and the way, a row holds the pad's axis, sign and title, then the sign and title
// for Z. Z counts the gap between nozzle and bed, so a bed going up gives -1 and a head going up
// gives 1.
test.each([
  // The bed carries Z.
  [false, "up", Axis.Y, 1, "Head back 1 mm", -1, "Bed up 1 mm"],
  [false, "down", Axis.Y, -1, "Head forward 1 mm", 1, "Bed down 1 mm"],
  // The bed carries Y.
  [true, "up", Axis.Y, -1, "Bed back 1 mm", 1, "Head up 1 mm"],
  [true, "down", Axis.Y, 1, "Bed forward 1 mm", -1, "Head down 1 mm"],
] as const)("with bedMovesY %s, %s moves and says so", (bedMovesY, way, axis, y, pad, z, lift) => {
  expect(padMove(bedMovesY, way, 1)).toEqual({ axis, millimeters: y });
  expect(padTitle(bedMovesY, way, 1)).toBe(pad);
  expect(zMove(bedMovesY, way, 1)).toEqual({ axis: Axis.Z, millimeters: z });
  expect(zTitle(bedMovesY, way, 1)).toBe(lift);
  // Left and right come out the same in all four rows, as X does not depend on what the bed
  // carries.
  expect(padMove(bedMovesY, "left", 10)).toEqual({ axis: Axis.X, millimeters: -10 });
});

test("shortcuts of the window are no moves", () => {
  const key = (name: string, held = {}) =>
    keyMove({ key: name, shiftKey: false, metaKey: false, ctrlKey: false, altKey: false, ...held });
  expect(key("ArrowLeft")).toEqual({ to: "pad", way: "left", step: 1 });
  expect(key("PageDown", { shiftKey: true })).toEqual({ to: "z", way: "down", step: 10 });
  for (const held of ["metaKey", "ctrlKey", "altKey"])
    expect(key("ArrowLeft", { [held]: true })).toBeUndefined();
  expect(key("a")).toBeUndefined();
});

test("a printer says what keeps it from moving", () => {
  const printer = (more = {}) =>
    create(PrinterSchema, { name: "Oak", online: true, controlAllowed: true, ...more });
  // Both reasons hold here; being offline is checked first and wins.
  expect(blocked(printer({ online: false, controlAllowed: false }))).toBe("Oak is offline.");
  expect(blocked(printer({ status: PrinterStatus.PAUSED }))).toMatch("has a print on it");
  expect(blocked(printer({ controlAllowed: false }))).toMatch("does not take commands");
  expect(blocked(printer())).toBe("");
  expect(arrowsBlocked(printer())).toBe("Home it first");
  expect(extruderBlocked(printer())).toBe("The nozzle must be at 170° or more.");
  const at = (nozzle: number) => extruderBlocked(printer({ temperatures: { nozzle } }));
  // The limit is compared with the unrounded value, so 169.6 is refused although the text shows it
  // as 170°.
  expect([at(169.6), at(170)]).toEqual(["The nozzle is at 170°. It must be at 170° or more.", ""]);
});
