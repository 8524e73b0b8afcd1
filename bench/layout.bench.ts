import { TorusKnotGeometry } from "three";
import type { Action, EngineItem, LaidBed } from "../engine/records";
import "../engine/main";
import { shadowOf } from "../engine/shadow";
import { matrixOf, STRAIGHT } from "../engine/turn";
import { DEMO_PARTS } from "../standins/quarn/mesh/demo-parts";
import { polygon, raised } from "../standins/quarn/mesh/shapes";
import { writeStl } from "../standins/quarn/mesh/stl";
import type { Figure } from "./figure";

const ROUNDS = 15;
const room = { w: 256, h: 256, several: false };

const engine = globalThis.quarnEngine as NonNullable<typeof globalThis.quarnEngine>;
const run = (action: Action) => JSON.parse(engine.run(JSON.stringify(action)));

/** The median time of one run, in ms. */
function time(work: (round: number) => unknown): number {
  const times = Array.from({ length: ROUNDS }, (_, round) => {
    const started = performance.now();
    work(round);
    return performance.now() - started;
  });
  return times.sort((a, b) => a - b)[ROUNDS >> 1] ?? 0;
}

const shapes = new Map(DEMO_PARTS.map(({ key, shape }) => [key, shape()]));
const corners = [0, 0, 60, 0, 60, 20, 20, 20, 20, 60, 0, 60];
const ell = polygon(corners.flatMap((x, i) => (i % 2 ? [] : [[x, corners[i + 1] as number]])));
shapes.set("ell", raised(ell, 10));

const item = (mesh: string, i: number): EngineItem => ({
  ...{ id: `part ${i}`, part: mesh, mesh, name: mesh, color: "#ff0000" },
  marks: { engrave: false, uid: "", text: "", choice: 0, depth: 0, textMarks: [] },
});

/** Lays parts out on one plate, and on as many more as they take. */
function arrange(items: EngineItem[]): LaidBed[] {
  const beds = [{ id: "bed", room, held: true, items }];
  const how = { bed: "bed", ids: [], byPart: false, every: false };
  return run({ op: "arrange", set: { beds }, ...how }).laid.set.beds;
}

/** One of the parts on a plate is dragged over the others. */
function drag(items: EngineItem[]): number {
  const places = arrange(items)[0]?.items ?? [];
  return time((round) => {
    const dragged = items.map(({ id, mesh, color = "" }, i) => {
      const place = places.find((laid) => laid.id === id)?.place ?? { x: 0, y: 0, yaw: 0 };
      const x = i ? place.x : 10 * round;
      return { id, mesh, name: "", rotation: STRAIGHT, place: { ...place, x }, color };
    });
    const bed = { id: "bed", room: { ...room, keepOut: [] }, items: dragged };
    run({ op: "check", set: { beds: [bed] } });
  });
}

/** What the layout engine takes to lay parts out, and how close it gets. */
export default async function measure(): Promise<Figure[]> {
  for (const [key, shape] of shapes) engine.mesh(key, writeStl(shape), key);
  const keys = [...DEMO_PARTS.keys()].map((i) => DEMO_PARTS[i]?.key as string);
  const ells = Array.from({ length: 24 }, (_, i) => item("ell", i));
  const mixed = Array.from({ length: 40 }, (_, i) => item(keys[i % keys.length] as string, i));
  const twenty = Array.from({ length: 20 }, (_, i) =>
    item(["clip", "hook", "rook"][i % 3] as string, i),
  );

  const straight = matrixOf(STRAIGHT);
  const covered = mixed.reduce((sum, { mesh }) => {
    return sum + shadowOf(shapes.get(mesh) as Float32Array, straight, 1).cells.count();
  }, 0);
  const least = Math.ceil(covered / (room.w * room.h));
  const knot = new TorusKnotGeometry(40, 12, 1000, 100).toNonIndexed();
  const large = knot.getAttribute("position").array as Float32Array;
  return [
    { what: "plates that 24 L shapes take", is: arrange(ells).length, unit: "", atMost: 1 },
    {
      what: "plates that 40 mixed parts take",
      is: arrange(mixed).length,
      unit: "",
      atMost: 2 * least,
    },
    { what: "laying them out", is: time(() => arrange(mixed)), unit: "ms", atMost: 1000 },
    { what: "a check of 20 parts in a drag", is: drag(twenty), unit: "ms", atMost: 5 },
    {
      what: `the shadow of ${large.length / 9} triangles`,
      is: time(() => shadowOf(large, straight, 1)),
      unit: "ms",
      atMost: 50,
    },
  ];
}
