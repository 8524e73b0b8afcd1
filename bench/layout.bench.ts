/*
 * Runs the layout engine in this process and measures how many plates it needs for known sets, and
 * how long it takes to arrange, to check a drag and to cast a shadow. Actions go to the engine as
 * JSON and come back as JSON, while the shadow is called directly. The engine has to be given the
 * meshes of all shapes before the first layout, because items name theirs by key.
 */
import { TorusKnotGeometry } from "three";
import type { Action, EngineItem, LaidBed } from "../engine/records";
import "../engine/main";
import { shadowOf } from "../engine/shadow";
import { matrixOf, STRAIGHT } from "../engine/turn";
import { type Soup, sizeOf } from "../quarn/mesh/soup";
import { writeStl } from "../quarn/mesh/stl";
import { FELT, type Figure } from "../tools/figure";
import { platesOfBoxes } from "./boxes";
import { keysOf, MIXED, type PartSet, SETS, SHAPES } from "./part-sets";

const ROUNDS = 15;
const room = { w: 256, h: 256, several: false };
/** The usual room between parts, in mm. */
const GAP = 3;

/**
 * This relies on the import of the engine's main module, which is there for its effect alone,
 * having run by now.
 */
const engine = globalThis.quarnEngine as NonNullable<typeof globalThis.quarnEngine>;
/**
 * Text is written and parsed on both ways, and the times below include that.
 */
const run = (action: Action) => JSON.parse(engine.run(JSON.stringify(action)));

/** The median time of one run, in ms. */
function time(work: (round: number) => unknown): number {
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    const started = performance.now();
    work(round);
    return performance.now() - started;
  });
  // Of 15 sorted times, index 15 >> 1 = 7 is the eighth, with seven on either side.
  return times.sort((a, b) => a - b)[ROUNDS >> 1] ?? 0;
}

/**
 * The id comes from the position and the mesh from the key, so several items may share one mesh
 * and still be told apart.
 */
const item = (mesh: string, i: number): EngineItem => ({
  ...{ id: `part ${i}`, part: mesh, mesh, name: mesh, color: "#ff0000" },
  marks: { engrave: false, uid: "", text: "", choice: 0, depth: 0, textMarks: [] },
});

/** Lays parts out on one plate, and on as many more as they take. */
function arrange(items: EngineItem[]): LaidBed[] {
  const beds = [{ id: "bed", room, held: true, items }];
  const how = { bed: "bed", ids: [], byPart: false, every: false };
  // The first bed comes back with those added for what did not fit, so the length of this list is
  // the number of plates.
  return run({ op: "arrange", set: { beds }, ...how }).laid.set.beds;
}

/** One of the parts on a plate is dragged over the others. */
function drag(items: EngineItem[]): number {
  // The layout is made once, outside the timed work. A part that did not land on the first plate
  // is not found here and lies at 0, 0 instead.
  const places = arrange(items)[0]?.items ?? [];
  return time((round) => {
    const dragged = items.map(({ id, mesh, color = "" }, i) => {
      const place = places.find((laid) => laid.id === id)?.place ?? { x: 0, y: 0, yaw: 0 };
      // Part 0 alone moves, 10 further in each round: from 0 in the first to 140 in the fifteenth.
      // So the rounds check different overlaps and not the same one again.
      const x = i ? place.x : 10 * round;
      return { id, mesh, name: "", rotation: STRAIGHT, place: { ...place, x }, color };
    });
    const bed = { id: "bed", room: { ...room, keepOut: [] }, items: dragged };
    run({ op: "check", set: { beds: [bed] } });
  });
}

/** What a set takes, beside what it would as boxes. */
function platesFor(set: PartSet): Figure {
  const keys = keysOf(set);
  // The boxes have the outer width and depth of each shape. Their count of plates is told in the
  // text to compare with, while the limit is the set's own.
  const boxes = keys.map((key) => {
    const { x, y } = sizeOf(SHAPES.get(key) as Soup);
    return { w: x, h: y };
  });
  return {
    what: `plates that ${set.what} take (${platesOfBoxes(boxes, room.w, GAP)} as boxes)`,
    is: arrange(keys.map(item)).length,
    unit: "",
    atMost: set.plates,
    why: "a closer packing is known",
  };
}

/** What the layout engine takes to lay parts out, and how close it gets. */
export default async function measure(): Promise<Figure[]> {
  for (const [key, shape] of SHAPES) engine.mesh(key, writeStl(shape), key);
  const mixed = keysOf(MIXED).map(item);
  // Taken in turn, 20 parts are 7 clips, 7 hooks and 6 rooks.
  const twenty = Array.from({ length: 20 }, (_, i) =>
    item(["clip", "hook", "rook"][i % 3] as string, i),
  );
  // 1000 × 100 segments of two triangles make 200,000. Without an index each has nine numbers,
  // hence the division by 9 in the text.
  const knot = new TorusKnotGeometry(40, 12, 1000, 100).toNonIndexed();
  const large = knot.getAttribute("position").array as Float32Array;
  return [
    ...SETS.map(platesFor),
    {
      what: `laying ${MIXED.what} out`,
      is: time(() => arrange(mixed)),
      unit: "ms",
      atMost: 1000,
      why: "a person waits for it",
    },
    {
      what: "a check of 20 parts in a drag",
      is: drag(twenty),
      unit: "ms",
      atMost: 5,
      why: "it shares a frame with all else",
    },
    {
      what: `the shadow of ${large.length / 9} triangles`,
      is: time(() => shadowOf(large, matrixOf(STRAIGHT), 1)),
      unit: "ms",
      ...FELT,
    },
  ];
}
