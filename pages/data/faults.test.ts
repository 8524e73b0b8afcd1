/*
 * Checks how a printer's errors become one titled fault, when that fault blocks, and where its
 * code is explained.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterSchema, PrinterStatus } from "../../protocol";
import { faultOf, lookUp } from "./faults";

const printer = (init: MessageInitShape<typeof PrinterSchema>) => create(PrinterSchema, init);

test("a fault is titled by its shortest message", () => {
  // The blank message is passed over for the title, but its code stays. "Cancelled." is shorter
  // still, yet neither its words nor its code reach the fault.
  const errors = [
    { code: "HMS_1", message: "The nozzle is clogged. Clean it, then resume." },
    { code: "HMS_2", message: " The lid is open. " },
    { code: "HMS_3", message: " " },
    { code: "HMS_0300_400c", message: "Cancelled." },
  ];
  expect(faultOf(printer({ errors }))).toEqual({
    title: "The lid is open",
    details: ["The nozzle is clogged. Clean it, then resume."],
    codes: ["HMS_1", "HMS_2", "HMS_3"],
    blocks: true,
  });
  // A lone message is split after its first sentence, and the rest becomes the detail.
  expect(faultOf(printer({ errors: errors.slice(0, 1) }))).toMatchObject({
    title: "The nozzle is clogged",
    details: ["Clean it, then resume."],
  });
  expect(faultOf(printer({ errors: errors.slice(2, 3) }))?.title).toBe(
    "The printer reports a fault",
  );
});

test("a cleared code is a fault only while the printer is paused, and then blocks nothing", () => {
  const cleared = { errors: [{ code: "HMS_1" }], codesAside: ["HMS_1"] };
  expect(faultOf(printer(cleared))).toBeUndefined();
  // Pausing brings the cleared code back into the fault, while blocks is still worked out without
  // it.
  expect(faultOf(printer({ ...cleared, status: PrinterStatus.PAUSED }))?.blocks).toBe(false);
});

test("a code with a page of its own can be looked up", () => {
  // The code loses its prefix and underscore and is put in capitals; the slash in the serial is
  // escaped.
  expect(lookUp("HMS_0300_ab", "A/1")).toMatch(
    /^https:.*\/index\.php\?e=0300AB&d=A%2F1&s=device_hms&lang=en$/,
  );
  expect(lookUp("0300", "A")).toBeUndefined();
});
