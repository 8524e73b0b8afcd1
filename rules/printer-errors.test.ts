/*
 * Runs four error codes of one printer through both filters: first cancelled prints drop out, then
 * the codes that the printer has set aside.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterSchema } from "../protocol";
import { blocking, faultsIn } from "./printer-errors";

test("a cancelled print is no fault, and a fault that was cleared blocks nothing", () => {
  // Codes are compared whole, after "HMS_", underscores and small letters are evened out:
  // "HMS_0500_400e" becomes "0500400E", a cancelled print, while "0300400C0" has one digit more
  // than "0300400C" and stays a fault.
  const codes = ["0300400C", "HMS_0500_400e", "0300400C0", "HMS_0300_0100"];
  const errors = codes.map((code) => ({ code }));
  const printer = create(PrinterSchema, { errors, codesAside: ["HMS_0300_0100"] });
  expect(faultsIn(printer).map(({ code }) => code)).toEqual(["0300400C0", "HMS_0300_0100"]);
  expect(blocking(printer).map(({ code }) => code)).toEqual(["0300400C0"]);
});
