/*
 * Checks the words for a list of tasks, from counting through to the sentence, and how a failure
 * is split between title and details.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { ListTasksResponseSchema, TaskKind, TaskSchema, TaskState } from "../../../protocol";
import { failurePoint, jobsSaid, summarize } from "./tasks";

/**
 * Progress is left out rather than set to 0, because 0 counts as known and gives "0% done".
 */
const running = (progress?: number) => ({
  state: TaskState.RUNNING,
  ...(progress === undefined ? {} : { progress }),
});
const waiting = { state: TaskState.WAITING };
/**
 * Its progress must not enter the percentage.
 */
const failed = { state: TaskState.FAILED, progress: 0.9 };

// Half of one job out of two makes 25%; one finished beside two in hand makes 33%.
test.each<[string, MessageInitShape<typeof TaskSchema>[], number?]>([
  ["Jobs: nothing is running", []],
  ["Jobs: 2 jobs in hand, 25% done", [running(0.5), waiting]],
  ["Jobs: 1 job in hand", [running()]],
  ["Jobs: 2 jobs in hand, 33% done", [running(), waiting], 1],
  ["Jobs: 2 failed", [failed, failed], 3],
  ["Jobs: 1 job in hand, 0% done, 1 failed", [failed, running(0)]],
])("%s", (said, tasks, finished = 0) => {
  expect(jobsSaid(summarize(create(ListTasksResponseSchema, { tasks, finished })))).toBe(said);
});

test("why a task failed stands in the title only while that stays short", () => {
  const point = (detail: string, kind = TaskKind.SLICE) =>
    failurePoint(create(TaskSchema, { kind, name: "Box", detail }));
  expect(point(" a part is too tall ")).toEqual({
    title: "Could not slice Box: a part is too tall",
    details: [],
  });
  // The lead has 19 characters and ": " two more, so 82 make 103, over the limit of 100.
  const long = "x".repeat(82);
  expect(point(long)).toEqual({ title: "Could not slice Box", details: [long] });
  expect(point("", 99 as TaskKind)).toEqual({ title: "Could not finish Box", details: [] });
});
