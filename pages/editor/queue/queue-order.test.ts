/*
 * Gives beds of one fixed queue new numbers and checks the move that follows, or that there is
 * none.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { JobSchema, JobState } from "../../../protocol";
import { placedAt, queueOrder } from "./queue-order";

const QUEUED = JobState.QUEUED;
const job = (bedId: string, later = false, state = QUEUED, id = `${bedId} job`) =>
  create(JobSchema, { id, bedId, later, state });
/**
 * The order is A, B, C, D: the started print and A's second one add no place.
 */
const order = queueOrder([
  job("started", false, JobState.STARTING),
  job("A"),
  job("B"),
  job("A", false, QUEUED, "again"),
  job("C", true),
  job("D", true),
]);

// A at 2 would go before C, the first for later, so it ends the ready part instead; 3.5 rounds to
// 4, the end.
test.each([
  ["A", 3, "D", true],
  ["D", 2, "B", false],
  ["D", 3, "C", true],
  ["A", 2, "", false],
  ["A", 9, "", true],
  ["C", 0, "A", false],
  ["C", 3.5, "", true],
])("bed %s at number %d goes before %o", (bedId, number, before, later) => {
  const move = { jobId: `${bedId} job`, before: before && `${before} job`, later };
  expect(placedAt(order, bedId, number)).toEqual(move);
});

// 1.4 rounds to 1, where A already stands.
test.each([
  ["A", 1.4],
  ["A", Number.NaN],
  ["started", 2],
])("bed %s at number %d stays where it is", (bedId, number) => {
  expect(placedAt(order, bedId, number)).toBeUndefined();
});
