/*
 * Checks how log lines are merged, grouped by day and filtered, and which changes of a printer put
 * its log out of date.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { PrinterEventSchema, PrinterSchema } from "../../../protocol";
import { byDay, kindLook, kindsOf, logFilters, logSignature, mergeEvents } from "./printer-log";

const line = (text: string, at: number, by = "") =>
  create(PrinterEventSchema, { at: BigInt(at), kind: "state", text, by });

test("lines of several readings stand once each, newest first", () => {
  // The "b" without a name is in both readings and stays once. The one by ida has another key and
  // is kept, behind it, since equal times keep their order.
  const lines = mergeEvents(
    [line("b", 2), line("b", 2, "ida")],
    [line("b", 2), line("a", 1), line("c", 3)],
  );
  expect(lines.map(({ text, by }) => text + by)).toEqual(["c", "b", "bida", "a"]);
});

test("days are named as a person would", () => {
  // Months count from 0, so this is 6 January at one in the morning. 23:50 is barely an hour
  // earlier and still "Yesterday": the calendar day decides, not the hours between.
  const now = new Date(2026, 0, 6, 1).getTime();
  const times = [
    new Date(2026, 0, 6, 0, 30),
    new Date(2026, 0, 5, 23, 50),
    new Date(2026, 0, 5, 0, 10),
    new Date(2026, 0, 4, 12),
    new Date(2025, 11, 31, 12),
  ];
  const days = byDay(
    times.map((at) => line("", at.getTime())),
    now,
  );
  expect(days.map(({ key, label, lines }) => [key, label, lines.length])).toEqual([
    ["2026-1-6", "Today", 1],
    ["2026-1-5", "Yesterday", 2],
    ["2026-1-4", "Sunday, Jan 4", 1],
    ["2025-12-31", "Wednesday, Dec 31, 2025", 1],
  ]);
});

test("every kind the log knows belongs to one filter", () => {
  const kinds = logFilters.flatMap(({ value }) => kindsOf(value));
  // Equal counts here and in the set below mean that no kind stands under two filters.
  expect(kinds).toHaveLength(15);
  expect(new Set(kinds).size).toBe(15);
  expect(kinds.filter((kind) => kindLook(kind).label === kind)).toEqual([]);
  // Every plain object inherits a `constructor`, so a bare lookup would return that in place of
  // the fallback.
  expect(kindLook("constructor")).toMatchObject({ label: "constructor", icon: "info.circle" });
});

test("a printer's log is out of date when something it tells of has changed", () => {
  const was = create(PrinterSchema, { online: true, buildPlate: { id: "c", side: 1 } });
  const signature = logSignature(was);
  // Signal strength and the time of the update change without a line in the log, so they must
  // leave the signature alone.
  expect(logSignature({ ...was, wifiDbm: -50, updatedAt: 5n })).toBe(signature);
  const changes = [
    { buildPlate: create(PrinterSchema, { buildPlate: { id: "c", side: 2 } }).buildPlate },
    { codesAside: ["0300"] },
    { broken: create(PrinterSchema, { broken: { at: 1n } }).broken },
  ];
  for (const change of changes) expect(logSignature({ ...was, ...change })).not.toBe(signature);
});
