import { expect, test } from "vitest";
import { bytes, COLUMNS, carried, fitting, when } from "./columns";

test("dates, nearer ones with the time of day", () => {
  const now = new Date(2026, 4, 20, 1, 0).getTime();
  const at = (...date: [number, number, number, number, number]) =>
    when(new Date(...date).getTime(), now);
  expect([
    when(0, now),
    at(2026, 4, 20, 0, 7),
    at(2026, 4, 19, 23, 59),
    at(2026, 4, 21, 15, 7),
    at(2026, 0, 2, 9, 0),
    at(2025, 11, 31, 9, 0),
  ]).toEqual([
    "--",
    "Today at 12:07 am",
    "Yesterday at 11:59 pm",
    "May 21 at 3:07 pm",
    "Jan 2 at 9:00 am",
    "Dec 31, 2025",
  ]);
});

test("sizes, kilobytes as whole ones", () => {
  expect([undefined, 999, 1500, 999_999, 1.5e6, 2e15].map(bytes)).toEqual([
    "--",
    "999 bytes",
    "2 KB",
    "1000 KB",
    "1.5 MB",
    "2000 TB",
  ]);
});

test("columns with nothing to say are left out, then those at the right for which there is no room", () => {
  const item = { id: "a", name: "a", changed: 1, added: 0, kind: "Bed" };
  expect(carried([item], "size").map(({ key }) => key)).toEqual(["changed", "size", "kind"]);
  const keys = (room: number) => fitting(COLUMNS, "size", room, 128).map(({ key }) => key);
  expect([0, 608, 607, 400, 50].map(keys)).toEqual([
    ["changed", "added", "size", "kind"],
    ["changed", "added", "size", "kind"],
    ["changed", "added", "size"],
    ["changed", "size"],
    ["size"],
  ]);
});
