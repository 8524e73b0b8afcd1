/*
 * Checks how an age and a problem are worked out, first for one slot with or without a stream,
 * then for a view of several parts.
 */
import { expect, test } from "vitest";
import { combine, freshOf, UNREACHABLE } from "./freshness";

const read = { data: "a" as unknown, at: 50, copied: 0, problem: "", detail: "" };
/**
 * No read has confirmed it, so `at` is 0, and its age of 30 counts only where there is a problem
 * to show beside it.
 */
const copy = { ...read, at: 0, copied: 30 };
const heard = { heardAt: 80, unreachable: false };
const lost = { heardAt: 80, unreachable: true };

test.each([
  ["a polled list, as its last answer", read, undefined, 50, ""],
  ["a streamed list, as the stream's last word", read, heard, 80, ""],
  ["a streamed list out of reach", read, lost, 80, UNREACHABLE],
  ["a failed read, as its last success", { ...read, problem: "P" }, heard, 50, "P"],
  ["a copy nobody has confirmed, as nothing", copy, heard, 0, ""],
  ["a copy out of reach, as old as it is", copy, lost, 30, UNREACHABLE],
  ["a copy whose read failed, as old as it is", { ...copy, problem: "P" }, heard, 30, "P"],
])("%s", (_, slot, stream, at, problem) => {
  expect(freshOf(slot, stream)).toMatchObject({ at, problem });
});

test("a view of several parts is as old as the oldest and has the first problem", () => {
  const part = (at: number, problem = "") => ({ at, problem, detail: `${problem}!` });
  // The lowest `at` of 9, 5 and 7 is 5, and P comes before Q; the undefined part is passed over.
  expect(combine(part(9), undefined, part(5, "P"), part(7, "Q"))).toEqual(part(5, "P"));
  expect(combine(part(0), part(5)).at).toBe(0);
  expect(combine()).toEqual({ at: 0, problem: "", detail: "" });
});
