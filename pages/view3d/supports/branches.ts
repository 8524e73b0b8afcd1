import { Vector3 } from "three";
import type { SupportEstimate } from "../../../geometry/held-triangles";
import { cellAt, type Grid, ROOM, type Spans } from "./grid";

/** Where a branch touches the part, and the height of the surface below. */
interface Contact {
  x: number;
  y: number;
  z: number;
  floor: number;
}

/** In mm: contacts nearer than this become one. */
const SPACING = 4;
/** With more contacts than this the spacing doubles, up to so many cells. */
const MOST = 250;
const WIDEST = 1024;
/** In mm, across: how near a contact is to the first of those that share its trunk. */
const GATHER = 14;
/** A branch leans at most 40 degrees from the vertical. */
const LEAN = Math.tan((40 * Math.PI) / 180);
/** Radii in mm. */
const BRANCH = 0.7;
const TRUNK = 1.6;

const X = new Vector3(1, 0, 0);
const Z = new Vector3(0, 0, 1);

/** Trunks that branch out to what they hold; `floorBelow` gives the surface under a height. */
export function branches(
  grid: Grid,
  held: readonly Spans[],
  floorBelow: (cell: number, height: number) => number,
): SupportEstimate {
  const body: number[] = [];
  for (const tree of trees(contactsOf(grid, held))) {
    const x = tree.reduce((sum, contact) => sum + contact.x, 0) / tree.length;
    const y = tree.reduce((sum, contact) => sum + contact.y, 0) / tree.length;
    const away = (contact: Contact) => Math.hypot(contact.x - x, contact.y - y);
    const highest = Math.min(...tree.map((contact) => contact.z - away(contact) / LEAN));
    const floor = floorBelow(cellAt(grid, x, y), highest);
    const fork = new Vector3(x, y, Math.max(highest, floor));
    if (fork.z - floor > ROOM) tube(body, new Vector3(x, y, floor), fork, TRUNK);
    for (const contact of tree) {
      const tip = new Vector3(contact.x, contact.y, contact.z);
      if (contact.floor > fork.z) {
        // The part itself is between: the branch stands on it.
        tube(body, new Vector3(contact.x, contact.y, contact.floor), tip, BRANCH);
      } else if (away(contact) > 0.01 || contact.z - fork.z > ROOM) {
        tube(body, tip, fork, BRANCH);
      }
    }
  }
  return { body: new Float32Array(body), lines: new Float32Array() };
}

function contactsOf(grid: Grid, held: readonly Spans[]): Contact[] {
  let stride = Math.max(1, Math.round(SPACING / grid.side));
  let blocks = merged(grid, held, stride);
  while (blocks.length > MOST && stride <= WIDEST) {
    stride *= 2;
    blocks = merged(grid, held, stride);
  }
  return blocks.sort((a, b) => a.y - b.y || a.x - b.x);
}

/** One contact for all held heights of a block of cells that are within a millimetre. */
function merged(grid: Grid, held: readonly Spans[], stride: number): Contact[] {
  const { x0, y0, side, nx } = grid;
  const blocks = new Map<string, Contact & { count: number }>();
  held.forEach((spans, cell) => {
    const i = cell % nx;
    const j = Math.floor(cell / nx);
    for (let k = 0; k < spans.length; k += 2) {
      const z = spans[k + 1] as number;
      const key = `${Math.floor(i / stride)},${Math.floor(j / stride)},${Math.round(z)}`;
      const block = blocks.get(key) ?? { x: 0, y: 0, z: 0, floor: 0, count: 0 };
      blocks.set(key, block);
      block.x += x0 + (i + 0.5) * side;
      block.y += y0 + (j + 0.5) * side;
      block.z += z;
      block.floor += spans[k] as number;
      block.count++;
    }
  });
  return [...blocks.values()].map(({ x, y, z, floor, count }) => ({
    x: x / count,
    y: y / count,
    z: z / count,
    floor: floor / count,
  }));
}

/** Contacts that share a trunk. */
function trees(contacts: readonly Contact[]): Contact[][] {
  const found: [Contact, ...Contact[]][] = [];
  for (const contact of contacts) {
    const near = found.find(
      ([first]) => Math.hypot(first.x - contact.x, first.y - contact.y) <= GATHER,
    );
    if (near) near.push(contact);
    else found.push([contact]);
  }
  return found;
}

/** Adds a six-sided tube without ends. */
function tube(body: number[], from: Vector3, to: Vector3, radius: number): void {
  const way = to.clone().sub(from);
  if (way.length() < 1e-6) return;
  way.normalize();
  const u = way
    .clone()
    .cross(Math.abs(way.z) > 0.9 ? X : Z)
    .normalize();
  const v = way.clone().cross(u);
  const rim = Array.from({ length: 7 }, (_, k) => {
    const angle = (k * Math.PI) / 3;
    const across = u.clone().multiplyScalar(radius * Math.cos(angle));
    return across.addScaledVector(v, radius * Math.sin(angle));
  });
  for (let k = 0; k < 6; k++) {
    const [low, next] = rim.slice(k, k + 2) as [Vector3, Vector3];
    const a = from.clone().add(low);
    const b = from.clone().add(next);
    const c = to.clone().add(next);
    const d = to.clone().add(low);
    for (const corner of [a, b, c, a, c, d]) body.push(corner.x, corner.y, corner.z);
  }
}
