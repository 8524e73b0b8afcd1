/*
 * Checks the words for a fault while a printer is idle, printing or paused with its codes cleared,
 * and which code's page is linked.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterSchema, PrinterStatus } from "../../protocol";
import { faultWords } from "./fault-words";

const words = (init: MessageInitShape<typeof PrinterSchema>) =>
  faultWords(create(PrinterSchema, { id: "01 S", ...init }));

/**
 * The first code brings a message but no page, the second a page but no message, so title and link
 * come from different codes.
 */
const errors = [
  { code: "0500_4003", message: "The lid is open." },
  { code: "HMS_0300_1200_0002_000a" },
];
const { IDLE, PRINTING, PAUSED } = PrinterStatus;

test("a fault says what it means for the printer's prints", () => {
  expect(words({ status: IDLE })).toBeUndefined();
  expect(words({ status: IDLE, errors })).toMatchObject({
    tone: "error",
    title: "The lid is open",
    blocks: true,
    details: [
      expect.stringMatching(/^quarn starts no print/),
      expect.stringMatching(/turning the printer off/),
    ],
  });
  expect(words({ status: PRINTING, errors })).toMatchObject({
    details: [expect.stringMatching(/^Clear it when the print is going fine/)],
  });
  // Every code is set aside here, which is what turns `blocks` off.
  const codesAside = errors.map(({ code }) => code);
  expect(words({ status: PAUSED, errors, codesAside })).toMatchObject({
    tone: "warning",
    title: "The lid is open (cleared)",
    blocks: false,
    details: [expect.stringMatching(/^You cleared it/)],
  });
});

test("the first code that has a page is looked up", () => {
  // The page's `e` is the second code without "HMS" and underscores, in upper case. The space in
  // the printer's id survives the trip through the address.
  const { searchParams, pathname } = new URL(words({ errors })?.page ?? "");
  expect([pathname, ...searchParams]).toEqual([
    "/index.php",
    ["e", "030012000002000A"],
    ["d", "01 S"],
    ["s", "device_hms"],
    ["lang", "en"],
  ]);
  expect(words({ errors: errors.slice(0, 1) })?.page).toBeUndefined();
});
