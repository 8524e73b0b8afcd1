/*
 * Checks Zone against moments whose answers are known: days across both clock changes in Berlin,
 * and days and hours in Kolkata, whose clock is half an hour off the full UTC hour.
 */
import { expect, test } from "vitest";
import { Zone } from "./days";

const HOUR = 3_600_000;
const at = (text: string) => Date.parse(`${text}Z`);

test.each([
  ["Europe/Berlin", "2026-03-28T12:00", "2026-03-30T12:00", "2026-03-27T23:00", [24, 23]],
  ["Europe/Berlin", "2026-10-24T12:00", "2026-10-26T12:00", "2026-10-23T22:00", [24, 25]],
  ["Asia/Kolkata", "2026-01-01T18:29", "2026-01-01T18:31", "2025-12-31T18:30", [24]],
])("days in %s are as long as its clocks make them", (name, from, to, first, lengths) => {
  const days = new Zone(name).days(at(from), at(to));
  expect(days[0]).toBe(at(first));
  expect(days.slice(1).map((day, i) => (day - (days[i] ?? 0)) / HOUR)).toEqual(lengths);
});

test("hours of the week begin on Sunday, by the zone's own clock", () => {
  const zone = new Zone("Asia/Kolkata");
  expect(zone.weekHour(at("2026-01-03T18:30"))).toBe(0);
  // This is Saturday 23:59 there, so 6 * 24 + 23 = 167, the last hour of the week.
  expect(zone.weekHour(at("2026-01-03T18:29"))).toBe(167);
  expect(zone.nextHour(at("2026-01-03T18:29"))).toBe(at("2026-01-03T18:30"));
});
