import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { type BedItem, BedItemSchema, Supports } from "../../../protocol";
import { painted, patched } from "./part-edits";

test.each([
  ["erasing the last of it", (item: BedItem) => painted(item, { added: [], removed: [] })],
  ["clearing it", (item: BedItem) => patched(item, { clearSupportPaint: true })],
])("%s takes the paint off a part, and nothing else", (_, cleared) => {
  const before = { supports: Supports.NORMAL, supportsOnlyMarked: true };
  const item = create(BedItemSchema, { ...before, supportPaint: { triangles: [1] } });
  expect(cleared(item)).toEqual(create(BedItemSchema, before));
});
