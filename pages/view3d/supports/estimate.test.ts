import { Quaternion, Vector3 } from "three";
import { expect, test } from "vitest";
import { holds, type SupportWant } from "../../../geometry/held-triangles";
import type { Turn } from "../../../geometry/overhangs";
import { read } from "../../../geometry/part-mesh";
import { block, stlOf } from "../../../geometry/test-stl";
import { estimateSupports } from "./estimate";

const UNTURNED = { x: 0, y: 0, z: 0, w: 1 };
const NORMAL: SupportWant = {
  style: "normal",
  automatic: true,
  faces: false,
  below: 0,
  added: [],
  removed: [],
};

type Blocks = Parameters<typeof block>[];

/** The estimate for a part of blocks on a plate at height 0, and the heights it stands between. */
function estimate(blocks: Blocks, want: Partial<SupportWant> = {}, turn: Turn = UNTURNED) {
  const part = read(stlOf(blocks.flatMap((corners) => block(...corners))));
  const { body, lines } = estimateSupports({ part, turn, lowest: 0, want: { ...NORMAL, ...want } });
  const heights = (x: number) => {
    const found = new Set<number>();
    for (let i = 0; i < body.length; i += 9) {
      const middle = ((body[i] ?? 0) + (body[i + 3] ?? 0) + (body[i + 6] ?? 0)) / 3;
      if (Math.floor(middle) !== x) continue;
      for (const k of [i + 2, i + 5, i + 8]) found.add(Number(body[k]?.toFixed(2)));
    }
    return [...found].sort((a, b) => a - b);
  };
  return { triangles: body.length / 9, walls: lines.length / 12, heights };
}

test("neighbouring columns are one block, however the part was turned", () => {
  const flat = estimate([
    [
      [0, 0, 12.3],
      [30, 30, 15.7],
    ],
  ]);
  expect(flat.walls).toBe(120);
  expect(flat.triangles).toBe(2 * (2 * 900 + 120));
  // The same block, which leans in its file and stands straight as it lies.
  const leaning = new Quaternion().setFromAxisAngle(new Vector3(3, 1, 2).normalize(), 1);
  const part = read(stlOf(block([0, 0, 12.3], [30, 30, 15.7])));
  part.geometry.applyQuaternion(leaning);
  const corners = part.geometry.getAttribute("position").array as Float32Array;
  const triangles = Array.from({ length: 12 }, (_, t) =>
    [0, 3, 6].map(
      (i) => [...corners.subarray(9 * t + i, 9 * t + i + 3)] as [number, number, number],
    ),
  );
  const request = { part: read(stlOf(triangles)), turn: leaning.invert(), lowest: 0, want: NORMAL };
  expect(estimateSupports(request).lines.length / 12).toBe(120);
});

test("a column stands on what is below it", () => {
  const { heights } = estimate([
    [
      [0, 0, 0],
      [5, 10, 20],
    ],
    [
      [5, 0, 0],
      [10, 10, 8],
    ],
    [
      [0, 0, 20],
      [20, 10, 25],
    ],
    // Too near to what is below for a support.
    [
      [15, 0, 19.8],
      [20, 10, 19.9],
    ],
  ]);
  // The shelf lies on the first block, so there is no air between them.
  expect(heights(2)).toEqual([]);
  expect(heights(7)).toEqual([8, 20]);
  expect(heights(12)).toEqual([0, 20]);
  expect(heights(17)).toEqual([0, 19.8]);
});

test("only what is asked for is held up", () => {
  const shelves: Blocks = [
    [
      [0, 0, 0],
      [5, 10, 0.2],
    ],
    [
      [5, 0, 5],
      [10, 10, 6],
    ],
    [
      [10, 0, 15],
      [15, 10, 16],
    ],
  ];
  const held = (want: Partial<SupportWant>) => {
    const { heights } = estimate(shelves, want);
    expect(holds({ ...NORMAL, ...want })).toBe(
      want.automatic !== false || Object.keys(want).length > 1,
    );
    return [2, 7, 12].filter((x) => heights(x).length > 0);
  };
  const automatic = false;
  expect(held({})).toEqual([7, 12]);
  expect(held({ automatic })).toEqual([]);
  expect(held({ automatic, faces: true })).toEqual([7, 12]);
  expect(held({ automatic, below: 10 })).toEqual([7]);
  // The second shelf's underside, a top, and none of the part's.
  expect(held({ automatic, added: [12, 13, 14, 999] })).toEqual([7]);
  expect(held({ removed: [12, 13] })).toEqual([12]);
});

test("branches gather on trunks", () => {
  const knob = (x: number): Blocks[number] => [
    [x, 0, 20],
    [x + 1, 1, 22],
  ];
  const tubes = (...blocks: Blocks) => estimate(blocks, { style: "tree" }).triangles / 12;
  expect(tubes(knob(0))).toBe(1);
  // Two share a trunk; the third is too far from the first.
  expect(tubes(knob(0), knob(10), knob(20))).toBe(4);
  // A step below the second keeps its branch from the trunk.
  const [x, top] = [10, 19];
  const { heights } = estimate(
    [
      knob(0),
      knob(x),
      [
        [x, 0, 0],
        [x + 1, 1, top],
      ],
    ],
    { style: "tree" },
  );
  expect(heights(x)).toEqual([top, 20]);
});
