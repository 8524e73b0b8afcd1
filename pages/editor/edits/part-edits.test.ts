import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedItemSchema, Supports, VolumeKind } from "../../../protocol";
import { painted, patched } from "./part-edits";

const part = (more: MessageInitShape<typeof BedItemSchema>) => create(BedItemSchema, more);
const onlyPainted = {
  supports: Supports.NORMAL,
  supportsOnlyMarked: true,
  supportPaint: { triangles: [1] },
};

test("supports that stood only where a part was painted go with the last paint", () => {
  const off = { supports: Supports.OFF, supportsOnlyMarked: false };
  const erased = painted(part(onlyPainted), { added: [], removed: [] });
  expect(erased).toMatchObject(off);
  expect("supportPaint" in erased).toBe(false);
  expect(patched(part(onlyPainted), { clearSupportPaint: true })).toMatchObject(off);

  const stays = { supports: Supports.NORMAL, supportsOnlyMarked: true };
  const marked = part({ ...onlyPainted, volumes: [{ kind: VolumeKind.SUPPORT_ENFORCER }] });
  expect(patched(marked, { clearSupportPaint: true })).toMatchObject(stays);
  expect(painted(part(onlyPainted), { added: [], removed: [2] })).toMatchObject(stays);
  expect(patched(part(stays), { clearSupportPaint: true })).toMatchObject(stays);
});
