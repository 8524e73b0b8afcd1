/*
 * Checks how a part's own mark settings decide whether the registry's texts are cut into it, and
 * whether they stand under its id or apart. The parts share one known registration, save for one
 * that has none and so gets no lines.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedItemSchema, PartMarkMode, RegistryState } from "../protocol";
import { hasLines, linesOf, stacked } from "./registry-lines";

const item = (init: MessageInitShape<typeof BedItemSchema>) => create(BedItemSchema, init);
const registration = { state: RegistryState.KNOWN, versionMark: "V2", codeMark: "K7" };

test("registry lines are cut as the part says", () => {
  const marked = (version: PartMarkMode, code: PartMarkMode) =>
    item({
      registration,
      versionMark: { mode: version },
      codeMark: { mode: code },
    });
  const { UNSPECIFIED, APART, OFF } = PartMarkMode;
  // Without marks of its own a part has no mode at all, which is neither OFF nor APART, so both
  // texts are cut under the id.
  expect(linesOf(item({ registration }))).toMatchObject({
    version: { text: "V2", apart: false },
    codes: { text: "K7", apart: false },
  });
  // Each row has a part, then what hasLines and stacked should say. One line that is not apart is
  // enough for stacked, as the third row shows.
  const cases = [
    [marked(APART, OFF), true, false],
    [marked(OFF, OFF), false, false],
    [marked(APART, UNSPECIFIED), true, true],
    [item({ name: "x" }), false, false],
  ] as const;
  for (const [part, cut, under] of cases)
    expect([hasLines(part), stacked(part)]).toEqual([cut, under]);
});
