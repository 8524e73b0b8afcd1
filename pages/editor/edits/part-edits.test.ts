import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { type BedItem, BedItemSchema, BedSchema, Supports } from "../../../protocol";
import { kindOf } from "../../../rules/support-kinds";
import { painted, patched } from "./part-edits";

test.each([
  ["erasing the last of it", (item: BedItem) => painted(item, { added: [], removed: [] })],
  ["clearing it", (item: BedItem) => patched(item, { clearSupportPaint: true })],
])(
  "%s takes only the paint off a part, which gets no supports elsewhere for that",
  (_, cleared) => {
    const supports = Supports.NORMAL;
    const only = { supports, supportsOnlyMarked: true };
    const supportPaint = { triangles: [1] };
    const bed = create(BedSchema);
    const kindAfter = (more: MessageInitShape<typeof BedItemSchema>) => {
      const before = create(BedItemSchema, more);
      const after = cleared(before);
      expect({ ...after, supportPaint: undefined }).toEqual({ ...before, supportPaint: undefined });
      return [after.supportPaint?.triangles, kindOf(after, bed).automatic];
    };
    expect(kindAfter({ ...only, supportPaint })).toEqual([[], false]);
    expect(kindAfter({ supports, supportPaint })).toEqual([undefined, true]);
    expect(kindAfter(only)).toEqual([undefined, true]);
  },
);
