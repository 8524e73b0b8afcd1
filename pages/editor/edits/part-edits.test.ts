/*
 * Checks that both ways of removing support paint end in the same part. Empty paint and the
 * clearing patch each fall through to one shared step, which also decides whether the part's own
 * support setting must change. That depends on the part's other supports and on what its bed has.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  type Bed,
  type BedItem,
  BedItemSchema,
  BedSchema,
  Supports,
  VolumeKind,
} from "../../../protocol";
import { painted, patched } from "./part-edits";

type BedItemFields = Exclude<MessageInitShape<typeof BedItemSchema>, { $typeName: string }>;

test.each([
  [
    "erasing the last of it",
    (item: BedItem, on: Bed) => painted(item, { added: [], removed: [] }, on),
  ],
  ["clearing it", (item: BedItem, on: Bed) => patched(item, { clearSupportPaint: true }, on)],
])("%s takes the paint off a part, which gets no supports elsewhere for that", (_, cleared) => {
  const normal = { supports: Supports.NORMAL };
  const only = { ...normal, supportsOnlyMarked: true };
  const enforced = { ...only, volumes: [{ kind: VolumeKind.SUPPORT_ENFORCER }] };
  const cases: [BedItemFields, BedItemFields][] = [
    [normal, normal],
    [only, { supports: Supports.OFF }],
    [enforced, enforced],
  ];
  // The bed has supports, so a part that had them only where painted needs an explicit OFF.
  const held = create(BedSchema, { settings: { supports: Supports.TREE } });
  for (const [before, after] of cases) {
    const item = create(BedItemSchema, { ...before, supportPaint: { triangles: [1] } });
    expect(cleared(item, held)).toEqual(create(BedItemSchema, after));
  }
  // On a bed without supports it has none, and goes with that.
  const item = create(BedItemSchema, { ...only, supportPaint: { triangles: [1] } });
  // Here the part falls back to the unspecified setting, which leaves it equal to a newly created
  // one.
  expect(cleared(item, create(BedSchema))).toEqual(create(BedItemSchema));
});
