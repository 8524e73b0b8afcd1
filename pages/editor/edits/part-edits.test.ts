import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { type BedItem, BedItemSchema, Supports, VolumeKind } from "../../../protocol";
import { painted, patched } from "./part-edits";

type BedItemFields = Exclude<MessageInitShape<typeof BedItemSchema>, { $typeName: string }>;

test.each([
  ["erasing the last of it", (item: BedItem) => painted(item, { added: [], removed: [] })],
  ["clearing it", (item: BedItem) => patched(item, { clearSupportPaint: true })],
])("%s takes the paint off a part, which gets no supports elsewhere for that", (_, cleared) => {
  const normal = { supports: Supports.NORMAL };
  const only = { ...normal, supportsOnlyMarked: true };
  const enforced = { ...only, volumes: [{ kind: VolumeKind.SUPPORT_ENFORCER }] };
  const cases: [BedItemFields, BedItemFields][] = [
    [normal, normal],
    [only, { supports: Supports.OFF }],
    [enforced, enforced],
  ];
  for (const [before, after] of cases) {
    const item = create(BedItemSchema, { ...before, supportPaint: { triangles: [1] } });
    expect(cleared(item)).toEqual(create(BedItemSchema, after));
  }
});
