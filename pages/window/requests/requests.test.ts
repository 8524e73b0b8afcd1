/*
 * Checks the wording of waits, the summary of a queue and the line of an answered request. Times
 * are small made-up milliseconds, with the present passed in, so no clock is involved.
 */
import { expect, test } from "vitest";
import type { OnshapeQueued } from "../../../bridge/records";
import { doneLine, lasted, summarize } from "./requests";

/**
 * A time of 0 stands for something that has not happened, so each case sets only the moments it
 * needs.
 */
const request = (times: Partial<OnshapeQueued>): OnshapeQueued => ({
  id: 1,
  what: "Parts",
  method: "GET",
  path: "/parts",
  picture: false,
  background: false,
  asked: 0,
  sent: 0,
  answered: 0,
  status: 0,
  ...times,
});

test.each([
  [-5, "0.0 s"],
  [9_940, "9.9 s"],
  [9_960, "10 s"],
  [59_000, "59 s"],
  [119_600, "2 min"],
  [125_000, "2 min 5 s"],
])("%d ms are %s", (ms, words) => {
  expect(lasted(ms)).toBe(words);
});

test("the queue in words, and how long Onshape takes", () => {
  const queue = {
    waiting: [request({ asked: 100 })],
    done: [
      request({ sent: 10, answered: 30 }),
      request({ sent: 10, answered: 50 }),
      request({ what: "Export", sent: 10, answered: 500 }),
      request({ what: "Export", answered: 500, status: 429 }),
    ],
    held: [],
    burst: { done: 0, total: 1 },
    gapMs: 500,
  };
  expect(summarize(queue, 1000).said).toBe("1 request to Onshape in hand, 0 of 1 back");
  // At 1000 the oldest had waited 900 ms, too short to mention; at 1100 it is a full second.
  const later = summarize(queue, 1100);
  expect(later.said).toBe("1 request to Onshape in hand, 0 of 1 back; the oldest has waited 1.0 s");
  // Parts took 20 and 40 ms, so 30 on average. The unsent Export is not counted.
  expect(later.takes).toEqual([
    { what: "Export", ms: 490, count: 1 },
    { what: "Parts", ms: 30, count: 2 },
  ]);
  expect(summarize(undefined, 0).said).toBe("Nothing waits on Onshape");
});

test("a request that was held back was never sent", () => {
  const held = request({ asked: 1000, answered: 3000, status: 429 });
  expect(doneLine(held, 8000)).toEqual({
    figure: "not sent",
    line: "Onshape answered 429 · waited 2.0 s · 5.0 s ago",
    failed: true,
  });
});
