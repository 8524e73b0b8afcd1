import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { read } from "../../../geometry/part-mesh";
import { block, stlOf } from "../../../geometry/test-stl";
import { BedItemSchema, BedSchema, FindingCellsSchema, Supports } from "../../../protocol";
import { kindOf, type SupportKey } from "../../../rules/support-kinds";
import { patched } from "../../editor/edits/part-edits";
import { holdUp } from "./holding";
import { trianglesUnder } from "./triangles-under";

type Part = MessageInitShape<typeof BedItemSchema>;
const part = (more: Part) => create(BedItemSchema, more as never);

test("the triangles over an overhang are found on the part as it was turned and placed", () => {
  // A post with an arm at its top, which reaches along x.
  const mesh = read(
    stlOf([...block([0, 0, 0], [10, 10, 30]), ...block([10, 0, 20], [30, 10, 30])]),
  );
  const under = (x: number, y: number, z: number, more: Part) =>
    trianglesUnder(mesh, part(more), create(FindingCellsSchema, { cellMm: 8, cells: [x, y, z] }));
  // Of the face under the arm one triangle's middle lies at 66.7, 56.7 and the other's at 73.3, 53.3.
  const placement = { x: 50, y: 50 };
  expect(under(62.5, 56, 18.6, { placement })).toEqual([12]);
  expect(under(62.5, 56, 18.4, { placement })).toEqual([]);
  // At an end of the other, far from its middle.
  expect(under(78, 51, 20, { placement })).toEqual([13]);
  // Turned on the plate the arm points along y; turned over, the part stands on the arm's end.
  expect(under(57.5, 66, 20, { placement: { ...placement, yawDegrees: 90 } })).toEqual([12]);
  const rotation = { x: 0, y: 0.5, z: 0, w: 0.5 };
  expect(under(60, 56, 20, { placement, rotation })).toEqual([6]);
  expect(under(62.5, 56, 20, {})).toEqual([]);
});

const off = create(BedSchema, { settings: { supports: Supports.OFF } });
const normal = create(BedSchema, { settings: { supports: Supports.NORMAL } });
const hold = (item: Part, way: SupportKey, bed = off) =>
  patched(part(item), holdUp(part(item), bed, [5, 3], way), bed);

test("an overhang is held up there alone, unless the part has supports wherever it needs them", () => {
  expect(hold({}, "normal")).toMatchObject({
    supports: Supports.NORMAL,
    supportsOnlyMarked: true,
    supportPaint: { triangles: [3, 5], blocked: [] },
  });
  const blocked = { supportPaint: { triangles: [9], blocked: [5, 7], belowMm: 4 } };
  expect(hold(blocked, "tree", normal)).toMatchObject({
    supports: Supports.TREE,
    supportsOnlyMarked: false,
    supportPaint: { triangles: [3, 5, 9], blocked: [7], belowMm: 0 },
  });
});

test("an overhang let go loses its paint and nothing else", () => {
  const before = {
    supports: Supports.TREE,
    supportPaint: { triangles: [3], blocked: [9], belowMm: 4 },
  };
  expect(hold(before, "off")).toMatchObject({
    supports: Supports.TREE,
    supportPaint: { triangles: [], blocked: [9], belowMm: 4 },
  });
  // Nor does the part get supports elsewhere once the last of it is gone.
  const bare = hold(hold({}, "normal"), "off");
  expect(bare.supportPaint).toBeUndefined();
  expect(kindOf(bare, off).automatic).toBe(false);
});
