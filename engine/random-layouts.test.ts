/*
 * Plays random edits on plates and checks the layout after each one. The shapes are outlines,
 * raised into meshes for the engine; distances are measured here from the outlines themselves, so
 * that the engine's cells are not their own judge. All choices draw on one seeded state, so adding
 * or moving a draw changes what a seed plays. Each edit's answer becomes the plates of the next.
 */
import { expect, test } from "vitest";
import { turned } from "../geometry/outline";
import { polygon, raised } from "../quarn/mesh/shapes";
import { writeStl } from "../quarn/mesh/stl";
import { check } from "./check";
import { arrange, put } from "./layouts";
import { Meshes } from "./meshes";
import type { EngineBed, EngineItem, Laid, Place } from "./records";
import { STRAIGHT } from "./turn";

type Point = [x: number, y: number];

const SETS = 30;
const EDITS = 8;

/** This one once had a part laid over others beyond the edge of the ground. */
const SEED = Number(process.env.SEED ?? 100582588);
let state = SEED;
/** A number from 0 up to but not including 1; one seed gives the same ones each time. */
function random(): number {
  state = (state + 0x6d2b79f5) | 0;
  let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  // The shift by 0 makes the 32 bits unsigned; without it, results could be negative.
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
}
/**
 * Both ends count: upTo(7) gives 0 to 7.
 */
const upTo = (most: number) => Math.floor(random() * (most + 1));
const oneOf = <T>(list: readonly T[]) => list[upTo(list.length - 1)] as T;

/**
 * The ell and the bow are hollow on one side, so parts may be well apart though their boxes
 * overlap.
 */
const outlines = new Map<string, Point[]>([
  [
    "square",
    [
      [0, 0],
      [20.3, 0],
      [20.3, 20.3],
      [0, 20.3],
    ],
  ],
  [
    "bar",
    [
      [0, 0],
      [95, 0],
      [95, 11.6],
      [0, 11.6],
    ],
  ],
  [
    "ell",
    [
      [0, 0],
      [60, 0],
      [60, 20],
      [20, 20],
      [20, 60],
      [0, 60],
    ],
  ],
  [
    "wedge",
    [
      [0, 0],
      [70, 0],
      [12, 44],
    ],
  ],
  [
    "bow",
    [
      [0, 0],
      [50, 0],
      [50, 40],
      [38, 40],
      [38, 12],
      [12, 12],
      [12, 40],
      [0, 40],
    ],
  ],
  ["disc", Array.from({ length: 24 }, (_, i) => turned([[17.2, 0]], 15 * i)[0] as Point)],
]);
const meshes = new Meshes();
for (const [key, outline] of outlines) meshes.take(key, writeStl(raised(polygon(outline), 5)));

let made = 0;
function item(): EngineItem {
  const mesh = oneOf([...outlines.keys()]);
  return {
    ...{ id: `part ${++made}`, part: mesh, mesh, name: "" },
    color: random() < 0.1 ? "#ff0000" : undefined,
    marks: { engrave: false, uid: "", text: "", choice: 0, depth: 0, textMarks: [] },
  };
}

/** The part's outline on its plate. */
function standing(mesh: string, { x, y, yaw }: Place): Point[] {
  // Turned about the origin first, then moved by its box's lowest corner. At yaw 180 the bar's x
  // runs from -95 to 0, so 95 is added before the place's x.
  const outline = turned(outlines.get(mesh) as Point[], yaw);
  const [x0, y0] = [0, 1].map((axis) => Math.min(...outline.map((point) => point[axis] as number)));
  return outline.map(([px, py]) => [px - (x0 as number) + x, py - (y0 as number) + y]);
}

/** In mm; 0 when one is in or over the other. */
function distance(a: Point[], b: Point[]): number {
  // One corner of each will do: where no edges cross, an outline lies wholly inside the other or
  // wholly outside.
  if (inside(a[0] as Point, b) || inside(b[0] as Point, a)) return 0;
  let least = Infinity;
  for (const [from, to] of edges(a)) {
    for (const [start, end] of edges(b)) {
      // Each edge has its ends on opposite sides of the other. Mere touching gives a product of 0
      // here, and a distance of 0 below.
      if (
        cross(from, to, start) * cross(from, to, end) < 0 &&
        cross(start, end, from) * cross(start, end, to) < 0
      )
        return 0;
      // Edges that do not cross are closest at an end of one. The ends left out here begin the
      // next edges, so they get their turn.
      least = Math.min(least, toEdge(from, start, end), toEdge(start, from, to));
    }
  }
  return least;
}
const edges = (outline: Point[]) =>
  outline.map((point, i) => [point, outline[(i + 1) % outline.length] as Point] as const);
/**
 * Positive when b lies to the left of the line from o to a, 0 when it lies on it.
 */
const cross = (o: Point, a: Point, b: Point) =>
  (a[0] - o[0]) * (b[1] - o[1]) - (a[1] - o[1]) * (b[0] - o[0]);
function toEdge([x, y]: Point, [ax, ay]: Point, [bx, by]: Point): number {
  const [dx, dy] = [bx - ax, by - ay];
  // Held between 0 and 1, so that a point past an end is measured to that end. The edge must have
  // a length, or this divides by 0.
  const part = Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy)));
  return Math.hypot(ax + part * dx - x, ay + part * dy - y);
}
/**
 * Counts the edges crossed on the way from the point towards greater x: an odd count means inside.
 * Level edges drop out at the first test, so by - ay is not 0 in the division.
 */
const inside = ([x, y]: Point, outline: Point[]) =>
  edges(outline).filter(
    ([[ax, ay], [bx, by]]) => ay > y !== by > y && x < ax + ((y - ay) / (by - ay)) * (bx - ax),
  ).length %
    2 ===
  1;

/** Something that a person does with the plates. */
function edit(beds: EngineBed[]): () => { laid: Laid; adding: EngineItem[] } {
  // Makes every draw before it returns, so that calling the returned function twice asks for the
  // same thing.
  const bed = oneOf(beds);
  const adding = random() < 0.5 ? Array.from({ length: 1 + upTo(7) }, item) : [];
  const asks = { set: { beds }, bed: bed.id };
  if (adding.length > 0) return () => ({ laid: put({ ...asks, items: adding }, meshes), adding });
  const ids = bed.items.filter(() => random() < 0.3).map(({ id }) => id);
  const how = { ids, byPart: random() < 0.2, every: random() < 0.3 };
  return () => ({ laid: arrange({ ...asks, ...how }, meshes), adding });
}

test(`parts never overlap, leave their plates or get lost (SEED=${SEED})`, () => {
  for (let set = 0; set < SETS; set++) {
    // Shared by all plates of a set. Listing undefined twice makes a brim come up one time in
    // three.
    const like = {
      room: {
        w: oneOf([180, 256]),
        h: oneOf([180, 256]),
        keepOut: oneOf([[], [{ x0: 0, y0: 0, x1: 18, y1: 28 }]]),
        several: false,
      },
      gap: oneOf([undefined, 1, 5.5]),
      brim: oneOf([undefined, undefined, 2.5]),
      held: true,
    };
    let beds: EngineBed[] = [{ id: "bed", ...like, items: [] }];
    for (let i = 0; i < EDITS; i++) {
      const run = edit(beds);
      const { laid, adding } = run();
      // Asked again, the engine must answer the same, whatever the first run left behind in the
      // meshes or the plates.
      expect(run().laid).toEqual(laid);
      const items = new Map(
        [...beds.flatMap((bed) => bed.items), ...adding].map((it) => [it.id, it]),
      );
      // Compared as sorted lists, not sets, so a part laid twice fails as well as a lost one.
      expect(laid.set.beds.flatMap((bed) => bed.items.map(({ id }) => id)).sort()).toEqual(
        [...items.keys()].sort(),
      );
      // A plate not there before gets the edit and its position added to its id, so that an id
      // given again in a later edit does not clash.
      beds = laid.set.beds.map(({ id, items: on }, at) => ({
        ...like,
        id: beds.some((bed) => bed.id === id) ? id : `${id} ${i} ${at}`,
        items: on.map(({ id, place }) => ({ ...(items.get(id) as EngineItem), place })),
      }));
      for (const bed of beds) expectSound(bed);
    }
  }
  // Most of a minute on a busy computer.
}, 300_000);

function expectSound({ id, room, gap = 3, brim = 0, items }: EngineBed): void {
  // Brims of neighbours must not meet: a gap of 1 with a brim of 2.5 asks for 5 mm, less 0.01 for
  // rounding.
  const apart = Math.max(gap, 2 * brim) - 0.01;
  const parts = items.map(({ mesh, place }) => standing(mesh, place as Place));
  for (const [i, part] of parts.entries()) {
    for (const [x, y] of part) {
      // Corners are enough, since an edge between two points within a rectangle stays within it.
      expect(Math.min(x, y, room.w - x, room.h - y)).toBeGreaterThan(brim - 0.01);
    }
    for (const other of parts.slice(i + 1)) expect(distance(part, other)).toBeGreaterThan(apart);
    for (const { x0, y0, x1, y1 } of room.keepOut ?? []) {
      expect(
        distance(part, [
          [x0, y0],
          [x1, y0],
          [x1, y1],
          [x0, y1],
        ]),
      ).toBeGreaterThan(brim - 0.01);
    }
  }
  const checked = items.map(({ id, mesh, color = "", place }) => ({
    ...{ id, mesh, name: "", rotation: STRAIGHT, color },
    place: place as Place,
  }));
  const keepOut = room.keepOut ?? [];
  const asks = { set: { beds: [{ id, room: { ...room, keepOut }, gap, items: checked }] } };
  // The engine's own check has to agree with the distances measured above.
  expect(check(asks, meshes).problems).toEqual({});
}
