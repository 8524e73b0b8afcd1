import { edgesOf } from "./edges";
import type { PartMesh } from "./part-mesh";

/** Triangles joined where they share edges. */
export interface Areas {
  list: number[][];
  /** For each triangle of the part its area's place in the list; -1 for none. */
  of: Int32Array;
}

const NONE = -1;
const WAITING = -2;

const across = new WeakMap<PartMesh, Int32Array>();

/**
 * For edge e of triangle t, from its corner e to the next, the triangle across it stands at 3t + e;
 * -1 where there is none.
 */
function neighbors(part: PartMesh): Int32Array {
  let table = across.get(part);
  if (!table) {
    table = neighborTable(part.geometry.getAttribute("position").array as Float32Array);
    across.set(part, table);
  }
  return table;
}

function neighborTable(corners: Float32Array): Int32Array {
  const { first } = edgesOf(corners);
  const table = new Int32Array(first.length).fill(NONE);
  first.forEach((one, edge) => {
    // Of the triangles on one edge only the first two are neighbours.
    if (one === edge || table[one] !== NONE) return;
    table[one] = Math.floor(edge / 3);
    table[edge] = Math.floor(one / 3);
  });
  return table;
}

/** Joins chosen triangles into areas, those that only touch at a corner apart. */
export function areasOf(part: PartMesh, chosen: readonly number[]): Areas {
  const next = neighbors(part);
  const of = new Int32Array(part.triangles).fill(NONE);
  // A number that is none of the part's triangles finds no place here.
  for (const triangle of chosen) of[triangle] = WAITING;
  const list: number[][] = [];
  for (const start of chosen) {
    if (of[start] !== WAITING) continue;
    const area: number[] = [];
    const reached = [start];
    of[start] = list.length;
    for (let at = reached.pop(); at !== undefined; at = reached.pop()) {
      area.push(at);
      for (let edge = 3 * at; edge < 3 * at + 3; edge++) {
        const beside = next[edge] as number;
        if (of[beside] !== WAITING) continue;
        of[beside] = list.length;
        reached.push(beside);
      }
    }
    list.push(area);
  }
  return { list, of };
}

/** Painted triangles with an area's added or taken off, ascending. */
export function toggled(
  painted: readonly number[],
  area: readonly number[],
  add: boolean,
): number[] {
  const all = new Set(painted);
  for (const triangle of area) {
    if (add) all.add(triangle);
    else all.delete(triangle);
  }
  return [...all].sort((a, b) => a - b);
}
