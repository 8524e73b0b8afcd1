/*
 * Runs arrange and put on small sets of plates and checks which parts share a plate, where they
 * lie and when a plate is added or dropped. The tests share one Meshes filled while the module
 * loads, so a shape must be taken before a test names its key. Results carry ids but no mesh
 * names, so kinds, colours and parts are found again by item id.
 */
import { expect, test } from "vitest";
import { polygon, raised } from "../quarn/mesh/shapes";
import { writeStl } from "../quarn/mesh/stl";
import { check } from "./check";
import { arrange, put } from "./layouts";
import { Meshes } from "./meshes";
import type { EngineBed, EngineItem, Laid, Place } from "./records";
import { STRAIGHT } from "./turn";

const meshes = new Meshes();
const ell = [
  [0, 0],
  [60, 0],
  [60, 20],
  [20, 20],
  [20, 60],
  [0, 60],
] as const;
meshes.take("ell", writeStl(raised(polygon(ell), 10)));
// Four squares take 248 mm of a 256 mm side, which leaves 8 for three gaps: too little at the
// usual 3 mm, enough at 2. Stick and rod are longer than a side but shorter than the 362 mm
// diagonal.
for (const [key, w, h] of [
  ["square", 62, 62],
  ["slab", 200, 200],
  ["huge", 300, 280],
  ["stick", 300, 15],
  ["rod", 345, 8],
  ["beam", 3000, 20],
] as const) {
  meshes.take(
    key,
    writeStl(
      raised(
        polygon([
          [0, 0],
          [w, 0],
          [w, h],
          [0, h],
        ]),
        10,
      ),
    ),
  );
}
const wedge = [
  [0, 0],
  [90, 0],
  [0, 60],
] as const;
meshes.take("wedge", writeStl(raised(polygon(wedge), 10)));
// Too short to hold even one binary STL triangle; a part with this mesh must still be laid.
meshes.take("broken", new Uint8Array(90));

/**
 * Keeps ids unique across tests. The mesh is read back from before the space, so a mesh key must
 * contain none.
 */
let made = 0;
const items = (mesh: string, count = 1, more: Partial<EngineItem> = {}): EngineItem[] =>
  Array.from({ length: count }, () => ({
    ...{ id: `${mesh} ${++made}`, part: mesh, mesh, name: "" },
    marks: { engrave: false, uid: "", text: "", choice: 0, depth: 0, textMarks: [] },
    ...more,
  }));
const bed = (id: string, items: EngineItem[], more: Partial<EngineBed> = {}): EngineBed => ({
  ...{ id, room: { w: 256, h: 256, several: false }, held: true, items },
  ...more,
});
const arranged = (beds: EngineBed[], how: { byPart?: boolean; every?: boolean } = {}) =>
  arrange({ set: { beds }, bed: "a", ids: [], byPart: false, every: false, ...how }, meshes);
/** By plate: what lies on it. */
const meshesOn = ({ set }: Laid) =>
  set.beds.map(({ id, like, items }) => [
    like ? `like ${like}` : id,
    ...items.map((it) => it.id.split(" ")[0]),
  ]);

test("24 L shapes are nested on one plate", () => {
  // By their 60 mm outlines only 16 would fit, four by four; the other eight need the notches.
  expect(arranged([bed("a", items("ell", 24))]).set.beds).toHaveLength(1);
});

test("a plate leaves its rim free where there is room to spare", () => {
  const keepOut = [{ x0: 0, y0: 0, x1: 18, y1: 28 }];
  const room = { w: 256, h: 256, keepOut, several: false };
  const [only, ...others] = arranged([bed("a", items("wedge", 14), { room })]).set.beds;
  expect(others).toEqual([]);
  for (const { place } of only?.items ?? []) {
    const { x, y, yaw } = place as Place;
    // The shadow changes with the yaw, so the far margins are measured as the part was turned.
    const { width, depth } = meshes.get("wedge").stance(STRAIGHT, yaw).shadow;
    expect(Math.min(x, y, 256 - x - width, 256 - y - depth)).toBeGreaterThanOrEqual(2);
  }
});

test("what does not fit goes on new plates, and a little less room that would save one is told", () => {
  const laid = arranged([bed("a", items("square", 16)), bed("b", items("slab"))]);
  expect(laid.set.beds.map(({ id, like, items }) => [like ?? id, items.length])).toEqual([
    ["a", 9],
    ["b", 1],
    ["a", 7],
  ]);
  // At 2 mm four squares make 254 mm, so all 16 fit one plate. Seventeen cover 65348 of 65536
  // square mm, more than the 96 percent that layClosely allows, so no gap is told.
  expect(laid).toMatchObject({ closer: 2, note: expect.stringContaining("2 mm") });
  expect(arranged([bed("a", items("square", 17))])).not.toHaveProperty("closer");
});

test("copies added a few at a time fill one plate after another", () => {
  for (const few of [1, 4]) {
    const known = new Map<string, EngineItem>();
    let beds = [bed("a", [])];
    while (known.size < 20) {
      const copies = items("square", few);
      for (const copy of copies) known.set(copy.id, copy);
      const { set } = put({ set: { beds }, bed: "a", items: copies }, meshes);
      beds = set.beds.map(({ items }, i) => {
        const there = items.map(({ id, place }) => ({ ...(known.get(id) as EngineItem), place }));
        // Each put numbers its new plates from 1 again. With the id kept, the next new plate would
        // be taken for the earlier one, so plates are renamed by position.
        return bed("abc".charAt(i), there);
      });
    }
    expect(beds.map(({ items }) => items.length)).toEqual([9, 9, 2]);
  }
});

test("a plate holds as few colors as it may, and all copies of a part", () => {
  const [red, green, blue] = ["#ff0000", "#00ff00", "#0000ff"].map((color) => ({ color }));
  const inThree = [
    ...items("square", 4, red),
    ...items("square", 8, blue),
    ...items("square", 4, green),
  ];
  // Box and lid differ in part alone and come alternately; nine of each fill a plate.
  const inTwo = [1, 2, 3, 4, 5, 6, 7, 8, 9].flatMap(() => [
    ...items("square", 1, { part: "box" }),
    ...items("square", 1, { part: "lid" }),
  ]);
  for (const [all, of] of [
    [inThree, "color"],
    [inTwo, "part"],
  ] as const) {
    const known = new Map(all.map((item) => [item.id, item[of]]));
    const { set } = arranged([bed("a", all)]);
    const on = set.beds.map(({ items }) => new Set(items.map(({ id }) => known.get(id))).size);
    // Sorted, as it does not matter which plate holds which: blue lies alone, red and green share.
    expect(on.sort()).toEqual(all === inThree ? [1, 2] : [1, 1]);
  }
});

test("every held plate is pooled on as few as it takes, or by part", () => {
  const beds = () => [
    bed("a", items("square", 2)),
    bed("printing", items("square"), { held: false }),
    bed("b", [...items("ell"), ...items("square")]),
    bed("c", []),
  ];
  expect(meshesOn(arranged(beds(), { every: true }))).toEqual([
    ["a", "square", "square", "ell", "square"],
    ["printing", "square"],
  ]);
  // The squares take a; the ell is offered only plates still empty and gets b, and c is dropped.
  expect(meshesOn(arranged(beds(), { byPart: true }))).toEqual([
    ["a", "square", "square", "square"],
    ["printing", "square"],
    ["b", "ell"],
  ]);
});

test("a part larger than the plate is laid there alone, and a long one askew", () => {
  const laid = arranged([bed("a", [...items("square"), ...items("huge"), ...items("stick")])]);
  expect(meshesOn(laid)).toEqual([
    ["a", "square", "stick"],
    ["like a", "huge"],
  ]);
  // Centred, though it sticks out: (256 - 300) / 2 = -22 and (256 - 280) / 2 = -12.
  expect(laid.set.beds[1]?.items[0]?.place).toEqual({ x: -22, y: -12, yaw: 0 });
});

test("nothing is laid beside a part that is larger than the plate, and all else goes on", () => {
  const beam = items("beam", 1, { place: { x: -1372, y: 118, yaw: 0 } });
  const set = { beds: [bed("a", beam)] };
  const broken = items("broken");
  // The standing beam blocks its whole plate, so even small parts go on to a new one.
  const laid = put({ set, bed: "a", items: [...items("square", 2), ...broken] }, meshes);
  expect(meshesOn(laid)).toEqual([
    ["a", "beam"],
    ["like a", "square", "square", "broken"],
  ]);
  // Now the beam is taken up too: what fits gets plate a first, and the beam is laid last, alone.
  const all = arranged([bed("a", [...beam, ...items("square", 2), ...broken])]);
  expect(meshesOn(all)).toEqual([
    ["a", "square", "square", "broken"],
    ["like a", "beam"],
  ]);
});

test("a bar that fits only from corner to corner keeps off the one that must stay clear", () => {
  // The rod reaches into two opposite corners, so each area rules out one diagonal and leaves the
  // other.
  for (const corner of [
    { x0: 0, y0: 0, x1: 18, y1: 28 },
    { x0: 238, y0: 0, x1: 256, y1: 28 },
  ]) {
    const room = { w: 256, h: 256, keepOut: [corner], several: false };
    const { set } = arranged([bed("a", items("rod"), { room })]);
    const checked = set.beds.map(({ id, items }) => ({
      ...{ id, room },
      items: items.map(({ id, place }) => ({
        ...{ id, mesh: "rod", name: "", color: "", rotation: STRAIGHT },
        place: place as Place,
      })),
    }));
    expect(check({ set: { beds: checked } }, meshes).problems).toEqual({});
  }
});

test("new parts go around what is there, turned as their like; whatever had no place gets one", () => {
  const there = items("ell", 1, { place: { x: 98, y: 98, yaw: 90 } });
  const adding = items("ell", 2);
  const loose = items("square");
  const { set } = put(
    { set: { beds: [bed("a", there), bed("b", loose)] }, bed: "a", items: adding },
    meshes,
  );
  const [a, b] = set.beds;
  // The new ones take their yaw from the placed ell of the same mesh and rotation.
  expect(a?.items.map(({ place }) => place?.yaw)).toEqual([90, 90, 90]);
  expect(a?.items[0]?.place).toEqual(there[0]?.place);
  // The loose square is placed by finish, in the middle: (256 - 62) / 2 = 97.
  expect(b?.items[0]?.place).toEqual({ x: 97, y: 97, yaw: 0 });
});
