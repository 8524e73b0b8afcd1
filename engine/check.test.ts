/*
 * Lays small L-shaped parts on a bed, runs the check and compares what it reports: problems by
 * part, unfit parts, loose parts and prime towers. The tests share one store of meshes, and a mesh
 * has to be taken into it before a check names it. `place` makes an item and `checked` puts items
 * on a bed of 256 × 256 mm, so each case states just what differs.
 */
import { expect, test } from "vitest";
import { polygon, raised } from "../quarn/mesh/shapes";
import { writeStl } from "../quarn/mesh/stl";
import { check } from "./check";
import { Meshes } from "./meshes";
import type { CheckedBed, CheckedItem } from "./records";
import { STRAIGHT } from "./turn";

const meshes = new Meshes();
/**
 * Arms 20 mm wide on a square of 60 mm, with an open notch from 20, 20 to 60, 60. An L at 50, 50
 * thus has its notch from 70, 70 on.
 */
const ell = [
  [0, 0],
  [60, 0],
  [60, 20],
  [20, 20],
  [20, 60],
  [0, 60],
] as const;
// It is 10 mm tall, which is why a room 9.5 mm high is too low for it below.
meshes.take("ell", writeStl(raised(polygon(ell), 10)));

const place = (id: string, x: number, y: number, more: Partial<CheckedItem> = {}): CheckedItem => ({
  ...{ id, mesh: "ell", name: "", rotation: STRAIGHT, place: { x, y, yaw: 0 }, color: "" },
  ...more,
});
/**
 * `more` is spread last and replaces whole members, so a case that gives a room has to repeat its
 * width, depth and `keepOut`.
 */
const checked = (items: CheckedItem[], more: Partial<CheckedBed> = {}) =>
  check(
    { set: { beds: [{ id: "bed", room: { w: 256, h: 256, keepOut: [] }, items, ...more }] } },
    meshes,
  );

test("says what cannot print where it is, by real outlines", () => {
  const corner = { w: 256, h: 256, keepOut: [{ x0: 90, y0: 90, x1: 110, y1: 110 }] };
  const on = "is on another part";
  // At 196 an L ends at 256, just on the plate; at 197 it is off. A second L at 69, 69 cuts 1 mm
  // into the first, and at 70.3 it clears it by 0.3 mm. The L at 69, 69 has its notch from 89 on,
  // so the corner kept clear from 90 lies inside that notch.
  const cases: [CheckedItem[], Record<string, string>, Partial<CheckedBed>?][] = [
    [[place("a", 0, 0), place("b", 196, 196)], {}],
    [[place("a", -0.5, 0), place("b", 197, 50)], { a: "is off the plate", b: "is off the plate" }],
    [[place("a", 50, 50), place("b", 69, 69)], { a: on, b: on }],
    // One in the other's notch, nearer than any gap: their boxes overlap, they do not.
    [[place("a", 50, 50), place("b", 70.3, 70.3)], {}],
    [[place("a", 50, 50)], { a: "is too tall for the printer" }, { room: { ...corner, z: 9.5 } }],
    [[place("a", 80, 50)], { a: "is in a corner that must stay clear" }, { room: corner }],
    [[place("a", 69, 69)], {}, { room: corner }],
  ];
  for (const [items, problems, more] of cases) {
    expect(checked(items, more)).toMatchObject({ problems, unfit: [], towers: {} });
  }
});

test("says what is wrong with a part wherever it stands, and its size", () => {
  const block = raised(polygon(ell), 40);
  const scaled = (by: number) => block.map((mm) => mm * by);
  // Drops whole triangles: the nine numbers of one share the same middle, so they stay or go
  // together.
  const without = (isGone: (middle: number[]) => boolean) =>
    block.filter((_, i) => {
      // The first number of the triangle that holds number i: for 13 it is 9.
      const from = i - (i % 9);
      const middle = [0, 1, 2].map((axis) => {
        return [0, 3, 6].reduce((sum, at) => sum + (block[from + at + axis] as number) / 3, 0);
      });
      return !isGone(middle);
    });
  // Leaving out the wall at x = 0 opens every layer, while leaving out the bottom does not. The
  // smallest block is 0.18 × 0.18 × 0.12 mm before rounding.
  const cases: [mesh: Float32Array, problem: string | undefined][] = [
    [block, undefined],
    [scaled(0.003), "is only 0.2 × 0.2 × 0.1 mm: was it made in metres?"],
    [scaled(5), "is larger than the plate: 300 × 300 × 200 mm"],
    [scaled(50), "is 3,000 × 3,000 × 2,000 mm: was it made in another unit?"],
    [block.map((mm, i) => (i % 3 === 2 ? 0 : mm)), "is too thin to print: 60 × 60 × 0 mm"],
    [without(([x = 0]) => x < 0.01), "is open: a part of its surface is missing"],
    // Each layer still closes.
    [without(([, , z = 0]) => z < 0.01), undefined],
    [new Float32Array(), "is damaged: it holds no triangles"],
    [block.with(4, Number.NaN), "is damaged: some of its corners are nowhere"],
  ];
  for (const [mesh, problem] of cases) {
    // Each round takes its mesh under the same name, so the check has to see the latest one.
    meshes.take("other", writeStl(mesh));
    const { problems, unfit, loose } = checked([place("b", 0, 0, { mesh: "other" })]);
    // Faults of the mesh itself also list the part as unfit; the faults of placement in the test
    // above leave that list empty.
    expect([problems?.b, unfit, loose]).toEqual([problem, problem ? ["b"] : [], {}]);
  }
});

test("tells of a part that touches the plate only at corners", () => {
  // A quaternion holds half the angle, so this is 45° about Y, which sets the L on an edge.
  const onEdge = { X: 0, Y: Math.sin(Math.PI / 8), Z: 0, W: Math.cos(Math.PI / 8) };
  const { problems, loose } = checked([
    place("a", 50, 50, { rotation: onEdge }),
    place("b", 150, 50),
  ]);
  // Poor footing is told apart from the problems, and the part lying flat is not named.
  expect(problems).toEqual({});
  expect(loose).toEqual({ a: expect.stringMatching(/^is touching the plate only at/) });
});

test("keeps a prime tower clear of parts of several colours, and says which leave it no room", () => {
  const red = { color: "#ff0000" };
  const [a, b] = [place("a", 50, 50), place("b", 196, 196, red)];
  expect(checked([a, place("b", 196, 196)]).towers).toEqual({});
  const { problems, towers } = checked([a, b], { gap: 1 });
  expect(problems).toEqual({});
  // With no tower the zeros make the size below fail plainly.
  const { x0, y0, x1, y1 } = towers?.bed ?? { x0: 0, y0: 0, x1: 0, y1: 0 };
  // The notch of the L at 196 runs from 216 to 256, and its 40 mm are too few for 43 × 45.
  expect([x1 - x0, y1 - y0]).toEqual([43, 45]);
  // In the notch of the one in the back corner there is none, so it stands beside it, clear of its brim.
  expect(x1 <= 190 || y1 <= 190).toBe(true);

  // Both fit on 62 mm, but they overlap, and that is what is told rather than the lack of room for
  // a tower.
  const room = { w: 62, h: 62, keepOut: [] };
  expect(checked([place("a", 0, 0), place("b", 1, 1, red)], { room }).problems).toEqual({
    a: "is on another part",
    b: "is on another part",
  });
  // The notch and the rim beyond leave 42 mm each way, less than the tower needs.
  const small = [place("a", 0, 0), place("b", 40, 40, { ...red, mesh: "" })];
  expect(checked(small, { room }).problems).toMatchObject({
    a: "is where the prime tower has to stand",
  });
});
