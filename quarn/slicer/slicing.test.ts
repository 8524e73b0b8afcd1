/*
 * Slices small beds through sliceNow and compares the results with volumes and areas that can be
 * worked out by hand. Each test calls start for a quarn of its own with a table in its library,
 * and changes one thing about the bed at a time. Meshes are measured from the stored STL, so the
 * writing of the blobs is tested along with the slicing.
 */
import { create, type DescMessage, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { cornersByColor } from "../../geometry/stl";
import {
  type BedItemSchema,
  BedSchema,
  type SliceSummary,
  Supports,
  VolumeKind,
} from "../../protocol";
import { plateOf } from "../beds/plates";
import { libraryOf } from "../library/library";
import { derive } from "../library/reading";
import { polygon, raised } from "../mesh/shapes";
import { boundsOf, joined, moved, volumeOf } from "../mesh/soup";
import { readStl, writeStl } from "../mesh/stl";
import { testQuarn } from "../test-quarn";
import { sliceNow } from "./sliced-bed";

/**
 * One corner lies at the origin, so moved gives the lowest corner of the box.
 */
const block = (x: number, y: number, z: number) =>
  raised(
    polygon([
      [0, 0],
      [x, 0],
      [x, y],
      [0, y],
    ]),
    z,
  );

/** Fields of a record, but no record. */
type Fields<S extends DescMessage> = Exclude<MessageInitShape<S>, { $typeName: string }>;
type Item = Fields<typeof BedItemSchema>;
type Bed = Fields<typeof BedSchema>;

/** Slices tables: a top of 40 × 20 × 5 mm on a leg of 10 × 20 × 15. */
async function start() {
  const { quarn } = await testQuarn();
  // The leg fills x 0 to 10 and z 0 to 15, the top x 0 to 40 and z 15 to 20. Together that is 3000
  // + 4000 = 7000 mm³.
  const table = joined([block(10, 20, 15), moved(block(40, 20, 5), 0, 0, 15)]);
  const { latest } = libraryOf(quarn).add({ name: "Table" }, await derive(quarn, table));
  const volume = async (kind: VolumeKind, settings = {}) => {
    // The box spans x 12 to 32, y -5 to 25 and z 10 to 40. It misses the leg and goes right
    // through the top, where it covers 20 × 20 mm.
    const meshSha256 = await quarn.blobs.put(writeStl(moved(block(20, 30, 30), 12, -5, 10)));
    return { volumes: [{ id: "v", kind, meshSha256, settings }] };
  };
  const bedOf = (items: Item[], more: Bed = {}) => {
    const bed = create(BedSchema, {
      target: { model: "P1S" },
      items: items.map((item, i) => {
        // Tables stand 60 mm apart, which leaves 20 mm between them. The item is spread last
        // below, so a test can replace any of these defaults.
        const placement = { x: 100 + 60 * i, y: 100, yawDegrees: 0 };
        const table = { name: `Table ${i}`, previewSha256: latest?.previewSha256, placement };
        return { id: `t${i}`, ...table, ...item };
      }),
      ...more,
    });
    // The plate is worked out from the bed, so the bed has to exist first.
    bed.plate = plateOf(quarn, bed);
    return bed;
  };
  const slice = async (item: Item, more?: Bed) => {
    const { summaries, marks } = await sliceNow(quarn, bedOf([item], more));
    const { grams, estimateSeconds, meshSha256, review, layers } = summaries[0] as SliceSummary;
    const drawn = readStl(await quarn.blobs.read(meshSha256));
    const [mesh, top] = [volumeOf(drawn), boundsOf(drawn).max[2]];
    // This is the area that still hangs without support, summed over the findings. It is also 0
    // when there is no review.
    const hanging = review?.findings.reduce((sum, { areaMm2 }) => sum + areaMm2, 0) ?? 0;
    return { grams, seconds: estimateSeconds, mesh, hanging, marks, layers, top };
  };
  return { quarn, bedOf, slice, volume };
}

test("what a person does to a part shows in its mesh, its weight, its time and its supports", async () => {
  const { slice, volume } = await start();
  const plain = await slice({});
  // The top reaches 30 mm past the leg over a depth of 20, so 600 mm² hang. A precision of -1
  // allows a difference of less than 5.
  expect(plain).toMatchObject({ mesh: expect.closeTo(7000, -1), hanging: expect.closeTo(600, -1) });

  const holed = await slice(await volume(VolumeKind.NEGATIVE));
  // The box takes 20 × 20 × 5 = 2000 mm³ out of the top.
  expect(holed.mesh).toBeCloseTo(5000, -1);
  expect(holed.grams).toBeLessThan(plain.grams);
  const sturdy = { sparse_infill_density: "100%" };
  expect((await slice(await volume(VolumeKind.MODIFIER, sturdy))).grams).toBeGreaterThan(
    plain.grams,
  );

  const held = { supports: Supports.NORMAL };
  const supported = await slice(held);
  expect([supported.hanging, supported.grams > plain.grams]).toEqual([0, true]);
  const blocked = await slice({ ...held, ...(await volume(VolumeKind.SUPPORT_BLOCKER)) });
  // Supports hold the whole underside except the 20 × 20 mm under the blocker. A precision of -2
  // allows a difference of less than 50.
  expect(blocked.hanging).toBeCloseTo(400, -2);
  // Here supports are not asked for, so only the enforcer's 400 of the 600 mm² are held.
  expect((await slice(await volume(VolumeKind.SUPPORT_ENFORCER))).hanging).toBeCloseTo(200, -2);

  // The leg's outline is 60 mm long, and the four rounded corners make up one circle with a radius
  // of 5. That gives 0.2 × (300 + 78.5), about 75.7 mm³.
  const brimmed = await slice({}, { settings: { brim: true } });
  // Five millimetres around the leg's foot, a layer high.
  expect(brimmed.mesh - plain.mesh).toBeCloseTo(0.2 * (60 * 5 + Math.PI * 25), -0.5);
  const fine = await slice({}, { settings: { overrides: { layer_height: "0.1" } } });
  expect(fine.seconds).toBeGreaterThan(1.3 * plain.seconds);

  // It is lower than the box around it, as turned.
  const tilted = await slice({ rotation: { x: 0, y: Math.sin(0.4), z: 0, w: Math.cos(0.4) } });
  // The small deduction keeps a rounding error from adding a layer: a top at 24.0001 still gives
  // 120, not 121.
  expect(tilted.layers).toBe(Math.ceil(tilted.top / 0.2 - 0.001));
  expect(tilted.layers).toBeGreaterThan(plain.layers);

  const marked = await slice({ engrave: true, uid: "k7m2p", textMarks: [{ id: "a", text: "Hi" }] });
  expect(plain.mesh - marked.mesh).toBeGreaterThan(5);
  // Marks are kept by the item's id, which bedOf sets to t0 for the first item.
  expect(marked.marks.t0).toMatchObject([{ uid: true, face: "top" }, { id: "a" }]);
});

test("a slice that needed no supports has them to show, too: none", async () => {
  const { quarn, bedOf } = await start();
  // A plain cube has nothing that hangs, though tree supports are asked for. The review must still
  // name a stored geometry.
  const { previewSha256 } = await derive(quarn, block(10, 10, 10));
  const { summaries } = await sliceNow(quarn, bedOf([{ previewSha256, supports: Supports.TREE }]));
  const review = {
    supportsRead: true,
    itemSupports: [],
    geometrySha256: expect.stringMatching(/./),
  };
  expect(summaries[0]?.review).toMatchObject(review);
});

test("the mesh says in which color a part prints that has one of its own", async () => {
  const { quarn, bedOf } = await start();
  const { summaries } = await sliceNow(quarn, bedOf([{ color: "#FF0000" }, {}]));
  const { meshSha256 = "", color } = summaries[0] as SliceSummary;
  // The other may be in any.
  expect(color).toBe("");
  // A binary STL has 84 bytes before its first triangle, and the triangle's 48 bytes of
  // coordinates come before its two colour bytes. The offset matters because a Buffer may begin
  // partway into its memory.
  const stl = await quarn.blobs.read(meshSha256);
  // Five bits each, red the highest, under one that says so.
  expect(new DataView(stl.buffer, stl.byteOffset).getUint16(84 + 48, true)).toBe(
    0b1_11111_00000_00000,
  );
  const volumes = Array.from(cornersByColor(stl), ([color, part]) => [color, volumeOf(part)]);
  const tower = expect.any(Number);
  expect(volumes).toEqual([
    ["#ff0000", expect.closeTo(7000, -1)],
    ["", tower],
  ]);
});

test("what cannot be printed is refused in a sentence; a part without a place is given one", async () => {
  const { quarn, bedOf } = await start();
  const at = (x: number, y = 100) => ({ placement: { x, y, yawDegrees: 0 } });
  // Gives an empty string when the slice succeeds, and otherwise the error as text, hence the
  // "Error: " in front.
  const refused = (items: Item[], more?: Bed) =>
    sliceNow(quarn, bedOf(items, more)).then(() => "", String);
  expect(await refused([{}, {}])).toBe("");
  // Only 30 mm apart, tables 40 mm long overlap by 10.
  expect(await refused([at(100), at(130)])).toBe("Error: Table 0 is on another part");
  expect(await refused([at(230)])).toBe("Error: Table 0 is off the plate");
  expect(await refused([at(5, 5)])).toBe("Error: Table 0 is in a corner that must stay clear");
  expect(await refused([{}], { settings: { process: "0.13mm Odd" } })).toBe(
    'Error: The P1S has no process "0.13mm Odd"',
  );
  expect(await refused([{}], { settings: { nozzle: 0.6 } })).toMatch(/not for a nozzle of 0.6 mm/);
  expect(await refused([{ previewSha256: "" }])).toMatch(/has no shape/);

  // The key must be there with undefined as its value: spread over the defaults, it removes the
  // placement that bedOf would give.
  const loose = { placement: undefined };
  const { places } = await sliceNow(quarn, bedOf([loose, {}, loose]));
  // Places come in the order of the items, and the middle table keeps its own: 100 + 60 × 1 = 160.
  expect(places).toMatchObject([{ x: expect.any(Number) }, { x: 160, y: 100 }, {}]);
  // Without any gaps, 80 tables already cover 64,000 mm².
  expect(await refused(Array(80).fill(loose))).toMatch(/has no room left/);
});
