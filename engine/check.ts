/*
 * Judges every bed as it is laid out, with nothing moved. Each item first becomes a Part with its
 * stance, colour and any fault that holds wherever it stands, because the prime tower and the
 * overlaps can only be worked out from all parts of a bed together. Then each part gets at most
 * one problem: its fault, or else the first that problemOf finds for its place.
 */
import { Bitmap } from "./bitmap";
import { told } from "./faults";
import { closestTower, colorOf, type Standing, towerAmong } from "./lay-on-one";
import type { Meshes } from "./meshes";
import { isTooLarge } from "./pieces";
import type { Checked, CheckedBed, Rectangle } from "./records";
import { LARGEST } from "./shadow";
import { FINE } from "./stance";

/** In mm: sticking out by less is not worth a word. */
const GRAIN = 0.01;

const BARE = "is touching the plate only at corners or an edge, so it needs supports";

interface Part extends Standing {
  id: string;
  /** What keeps it from being printed anywhere; empty for nothing. */
  fault: string;
}

/** Says what cannot print where it is, and where the prime towers go. */
export function check({ set }: { set: { beds: CheckedBed[] } }, meshes: Meshes): Checked {
  const problems: Record<string, string> = {};
  const unfit: string[] = [];
  const loose: Record<string, string> = {};
  const towers: Record<string, Rectangle> = {};
  for (const bed of set.beds) {
    const parts = bed.items.map(({ id, mesh: key, rotation, place, color }) => {
      const mesh = meshes.get(key);
      const stance = mesh.stance(rotation, place.yaw);
      let fault = mesh.fault(rotation);
      if (!fault && isTooLarge(mesh, rotation, place.yaw, bed.room)) {
        fault = `is larger than the plate: ${told(mesh.size)}`;
      }
      // Kept apart from the problems: an item listed here can still be free of them, or also get
      // one for its place.
      if (!fault && mesh.standsBare(rotation)) loose[id] = BARE;
      return { id, fault, stance, place, color: colorOf({ color }, {}) };
    });
    const tower = towerFor(bed, parts);
    if (tower) towers[bed.id] = tower;
    // Parts with a fault still count here and for the tower, so a sound part that overlaps one is
    // reported too.
    const crowded = overlapping(parts);
    for (const part of parts) {
      const problem = part.fault || problemOf(part, bed.room, crowded, tower);
      if (problem) problems[part.id] = problem;
      if (part.fault) unfit.push(part.id);
    }
  }
  return { problems, unfit, loose, towers };
}

function problemOf(
  part: Part,
  { w, h, z = Infinity, keepOut }: CheckedBed["room"],
  crowded: Set<Part>,
  tower: Rectangle | undefined,
): string | undefined {
  const { x, y } = part.place;
  const { width, depth, height } = part.stance.shadow;
  // The place is the low corner of the shadow's box. With w = 256, a part 100 wide may stand at x
  // = 156.005 but not at 156.02.
  if (Math.min(x, y) < -GRAIN || x + width > w + GRAIN || y + depth > h + GRAIN) {
    return "is off the plate";
  }
  if (height > z + GRAIN) return "is too tall for the printer";
  if (crowded.has(part)) return "is on another part";
  if (keepOut.some((area) => covers(part, area))) return "is in a corner that must stay clear";
  if (tower && covers(part, tower)) return "is where the prime tower has to stand";
  return undefined;
}

function towerFor({ room, gap }: CheckedBed, parts: Part[]): Rectangle | undefined {
  const colors = new Set(parts.map(({ color }) => color));
  if (colors.size < 2) return undefined;
  // With no place left among the parts, the tower is placed as if the plate were empty, and
  // problemOf then reports the parts that cover it.
  return closestTower(room, parts, gap) ?? towerAmong(room, [], 0);
}

function overlapping(parts: Part[]): Set<Part> {
  const found = new Set<Part>();
  for (const [i, a] of parts.entries()) {
    for (const b of parts.slice(i + 1)) {
      // A pair is skipped only once both are found: if a overlaps b, a and c must still be
      // compared, or c would be missed.
      if ((found.has(a) && found.has(b)) || !overlap(a, b)) continue;
      found.add(a);
      found.add(b);
    }
  }
  return found;
}

/** In whole fine cells. */
const cellsTo = (mm: number) => Math.round(mm / FINE);

function overlap(a: Part, b: Part): boolean {
  const x = b.place.x - a.place.x;
  const y = b.place.y - a.place.y;
  const [from, to] = [a.stance.shadow, b.stance.shadow];
  // Boxes that merely touch do not overlap: with a 30 wide at 10 and b at 40, x is 30.
  if (x >= from.width || y >= from.depth || -x >= to.width || -y >= to.depth) return false;
  // Of what is larger than any plate only its box is known.
  if (Math.max(from.width, from.depth, to.width, to.depth) > LARGEST) return true;
  return a.stance.fine.meets(b.stance.fine, cellsTo(x), cellsTo(y));
}

/** Whether a part covers any of a rectangle of the plate. */
function covers({ stance, place }: Part, { x0, y0, x1, y1 }: Rectangle): boolean {
  const { width, depth } = stance.shadow;
  const { x, y } = place;
  if (x >= x1 || y >= y1 || x + width <= x0 || y + depth <= y0) return false;
  const area = new Bitmap(cellsTo(x1 - x0), cellsTo(y1 - y0));
  for (let row = 0; row < area.height; row++) area.fill(row, 0, area.width);
  return stance.fine.meets(area, cellsTo(x0 - x), cellsTo(y0 - y));
}
