/*
 * Checks the label of a printer's state, the reason it takes no new print, and what its running
 * print is said to be doing. The cases start from a printer that is ready and change a few fields,
 * so each shows what those fields alone bring about. Several set two obstacles at once to fix
 * which reason is given first.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterSchema, PrinterStatus } from "../../protocol";
import { printerLook, progressLook, waiting } from "./printer-states";

const printer = (init: MessageInitShape<typeof PrinterSchema>) => create(PrinterSchema, init);

test("a printer's state, and why it takes no print", () => {
  const { IDLE, PRINTING, PAUSED, FAILED, OFFLINE } = PrinterStatus;
  const ready = { online: true, status: IDLE, controlAllowed: true, plateClear: true };
  const errors = [{ code: "HMS_1" }];
  // Each case holds the fields, the label and the reason, which is empty when a print can start.
  const cases: [MessageInitShape<typeof PrinterSchema>, string, string][] = [
    [ready, "Idle", ""],
    [{ ...ready, broken: {}, online: false }, "Broken", "Waits until it is marked mended"],
    [{ ...ready, online: false }, "Offline", "Waits until it is online"],
    [{ ...ready, status: OFFLINE }, "Unknown", ""],
    [{ ...ready, status: PAUSED, errors }, "Paused", "Waits for this print to end"],
    [{ ...ready, errors, plateClear: false }, "Idle", "Waits until its fault is cleared"],
    [{ ...ready, errors, codesAside: ["HMS_1"] }, "Idle", ""],
    [{ ...ready, controlAllowed: false }, "Idle", "Waits until it takes commands"],
    [{ ...ready, accessCodeRefused: true }, "Idle", "Waits for its new access code"],
    [{ ...ready, status: FAILED, plateClear: false }, "Print failed", "Waits for a clear plate"],
    [{ ...ready, status: FAILED, stopped: true }, "Print stopped", ""],
  ];
  for (const [init, label, why] of cases) {
    expect([printerLook(printer(init)).label, waiting(printer(init))]).toEqual([label, why]);
  }
  // The stage shows only while the printer is online and not paused: a paused one that was heating
  // reads "Paused", and an offline one "As last seen".
  const doing = (status: PrinterStatus, stage: string, online = true) =>
    progressLook(printer({ online, status, current: { stage } })).doing;
  expect([
    doing(PRINTING, "Heating"),
    doing(PRINTING, "Printing"),
    doing(PAUSED, "Heating"),
    doing(PRINTING, "Heating", false),
  ]).toEqual(["Heating", "Printing", "Paused", "As last seen"]);
});
