/*
 * Checks the rows made from a storage report and the progress told of a move, with sizes given as
 * bigints as the messages hold them.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { StorageKind, StorageMoveSchema, StorageReportSchema } from "../../../protocol";
import { movePercent, moveWords, usesOf } from "./storage-words";

test("every kind is listed, also one that takes no room", () => {
  const uses = usesOf(
    create(StorageReportSchema, {
      uses: [
        { kind: StorageKind.TIMELAPSE, bytes: 5_200_000n, files: 2310n },
        { kind: StorageKind.PICTURES, bytes: 900n, files: 1n },
      ],
    }),
  );
  // The rows follow the fixed list of kinds, not the report: timelapses come first and pictures
  // fifth, with "None" for the four not reported.
  expect(uses.map(({ detail, sub }) => [detail, sub])).toEqual([
    ["5.2 MB", "2310 frames"],
    ["None", undefined],
    ["None", undefined],
    ["None", undefined],
    ["900 bytes", "1 picture"],
    ["None", undefined],
  ]);
});

test("a move tells how far it is, or what it waits for", () => {
  const words = (move: object) => {
    const made = create(StorageMoveSchema, { from: ["A", "B"], ...move });
    return [movePercent(made), moveWords(made)];
  };
  expect(words({})).toEqual([0, "From A and B"]);
  // 500,000 of 2,000,000 bytes is 25 percent.
  expect(words({ doneBytes: 500_000n, totalBytes: 2_000_000n })).toEqual([
    25,
    "From A and B: 500 KB of 2.0 MB, each file checked",
  ]);
  // Waiting wins over the sizes, even where a total is known.
  expect(words({ waitingFor: "Depot", totalBytes: 1n })[1]).toMatch(/^Waiting for Depot /);
});
