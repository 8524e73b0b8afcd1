/*
 * Checks which picture of a print is shown, what its files are called, and how looks at it are
 * told. The functions under test keep no state, so each case is just a message or a few values and
 * the words expected for them.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { JobCheckSchema, JobFrameSchema, TimelapseSchema } from "../../protocol";
import {
  answerLook,
  momentShown,
  pictureName,
  recordedWords,
  spent,
  videoName,
} from "./watch-words";

test("the newest picture is shown until another one is chosen", () => {
  // A choice beyond the end falls back to the last picture: 8 of 2 gives place 1. Place 0 is a
  // real choice and must not count as none.
  const cases: [chosen: number | undefined, count: number, shown: number][] = [
    [undefined, 1, 0],
    [undefined, 5, 4],
    [0, 5, 0],
    [3, 9, 3],
    [8, 2, 1],
  ];
  for (const [chosen, count, shown] of cases) expect(momentShown(chosen, count)).toBe(shown);
});

test("files are named after the print, as far as a file name can hold that", () => {
  const frame = create(JobFrameSchema, { layer: 12 });
  // Only what follows the last dot of the video's own name is used, so the dots in its date do no
  // harm.
  const video = create(TimelapseSchema, { name: "video_2026.03.07.mp4" });
  expect([pictureName("A/B: test", frame), videoName("A/B: test", video)]).toEqual([
    "A B test layer 12.jpg",
    "A B test.mp4",
  ]);
  expect([pictureName("", frame), videoName("", video)]).toEqual([
    "print layer 12.jpg",
    "print.mp4",
  ]);
  expect(recordedWords({ ...video, printerPath: "/a.mp4" }, "")).toBe(
    "Recorded by the printer, one frame a layer, and still on its card at /a.mp4.",
  );
});

test("an answer is told where the person was asked", () => {
  // "constructor" is a name that plain objects inherit; it has to come back as the answer itself,
  // not as something looked up. A look that asked nobody gives nothing, even with an answer set.
  const look = (alerted: boolean, answer: string) =>
    answerLook(create(JobCheckSchema, { alerted, answer }))?.label;
  expect([
    look(true, ""),
    look(true, "again"),
    look(true, "constructor"),
    look(false, "stop"),
  ]).toEqual(["Asked you", "Stopped, printed again", "constructor", undefined]);
  // The costs are added before rounding to four decimals: 0.0012 + 0.0003 gives $0.0015.
  const costs = [0.0012, 0.0003].map((cost) => create(JobCheckSchema, { cost }));
  expect(spent(costs)).toBe("$0.0015");
});
