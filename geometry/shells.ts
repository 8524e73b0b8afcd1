import { after, edgesOf } from "./edges";

/** A closed surface of triangles that hang together by their edges. */
export interface Shell {
  triangles: number[];
  /** In mm³, below 0 where it looks inwards; 0 for one that has no inside. */
  volume: number;
  low: number[];
  high: number[];
}

/** In mm: what is thinner on the whole has no inside. */
const THIN = 1e-3;

/** Fewer triangles enclose nothing. */
const LEAST = 4;

/** In the place of an edge's neighbour: it has none, or several. */
const NONE = -1;
const SEVERAL = -2;
const UNSEEN = 2;

/** The solids of a mesh; `odd` has a 1 for each triangle that looks the other way than most of its own. */
export function shellsOf(corners: Float32Array): { shells: Shell[]; odd: Uint8Array } {
  const { places, first } = edgesOf(corners);
  const across = acrossEdges(first);
  const isUp = (edge: number) => (places[edge] as number) < (places[after(edge)] as number);
  const odd = new Uint8Array(corners.length / 9).fill(UNSEEN);
  const shells: Shell[] = [];
  for (let start = 0; start < odd.length; start++) {
    if (odd[start] !== UNSEEN) continue;
    odd[start] = 0;
    const triangles = [start];
    let odds = 0;
    let closed = true;
    for (const triangle of triangles) {
      for (let edge = 3 * triangle; edge < 3 * triangle + 3; edge++) {
        const other = across[edge] as number;
        const isPoint = places[edge] === places[after(edge)];
        if (other === NONE && !isPoint) closed = false;
        if (other < 0) continue;
        const beside = Math.floor(other / 3);
        // Two that look the same way run along their edge in opposite ways.
        const is = (odd[triangle] as number) ^ (isUp(edge) === isUp(other) ? 1 : 0);
        if (odd[beside] === UNSEEN) {
          odd[beside] = is;
          odds += is;
          triangles.push(beside);
        } else if (odd[beside] !== is) closed = false;
      }
    }
    if (2 * odds > triangles.length)
      for (const triangle of triangles) odd[triangle] = 1 - (odd[triangle] as number);
    if (closed && triangles.length >= LEAST)
      shells.push({ triangles, ...measured(corners, triangles, odd) });
  }
  return { shells, odd };
}

/** For each edge the one of the triangle beside it. */
function acrossEdges(first: Int32Array): Int32Array {
  const across = new Int32Array(first.length).fill(NONE);
  const times = new Uint8Array(first.length);
  for (let edge = 0; edge < first.length; edge++) {
    const one = first[edge] as number;
    if (one === edge) continue;
    const other = across[one] as number;
    if (times[one] === 0) {
      across[one] = edge;
      across[edge] = one;
      times[one] = 1;
    } else {
      across[edge] = SEVERAL;
      across[one] = SEVERAL;
      if (other >= 0) across[other] = SEVERAL;
    }
  }
  return across;
}

function measured(corners: Float32Array, triangles: readonly number[], odd: Uint8Array) {
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (const triangle of triangles)
    for (let i = 9 * triangle; i < 9 * triangle + 9; i++) {
      const at = corners[i] as number;
      low[i % 3] = Math.min(low[i % 3] as number, at);
      high[i % 3] = Math.max(high[i % 3] as number, at);
    }
  // From its middle, numbers are small and exact.
  const [mx = 0, my = 0, mz = 0] = low.map((least, axis) => (least + (high[axis] as number)) / 2);
  let sixfold = 0;
  let twice = 0;
  for (const triangle of triangles) {
    const i = 9 * triangle;
    const ax = (corners[i] as number) - mx;
    const ay = (corners[i + 1] as number) - my;
    const az = (corners[i + 2] as number) - mz;
    const bx = (corners[i + 3] as number) - mx;
    const by = (corners[i + 4] as number) - my;
    const bz = (corners[i + 5] as number) - mz;
    const cx = (corners[i + 6] as number) - mx;
    const cy = (corners[i + 7] as number) - my;
    const cz = (corners[i + 8] as number) - mz;
    const x = (by - ay) * (cz - az) - (bz - az) * (cy - ay);
    const y = (bz - az) * (cx - ax) - (bx - ax) * (cz - az);
    const z = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
    sixfold += (odd[triangle] ? -1 : 1) * (x * ax + y * ay + z * az);
    twice += Math.sqrt(x * x + y * y + z * z);
  }
  const volume = sixfold / 6;
  return { low, high, volume: Math.abs(volume) > (THIN * twice) / 2 ? volume : 0 };
}

/** Whether the corner that begins at place `at` of the corners lies in a shell. */
export function isInside(corners: Float32Array, shell: Shell, at: number): boolean {
  const { low, high, triangles } = shell;
  const px = corners[at] as number;
  const py = corners[at + 1] as number;
  const z = corners[at + 2] as number;
  // Asked of each pair of shells, of which there may be thousands.
  if (px < (low[0] as number) || py < (low[1] as number) || z < (low[2] as number)) return false;
  if (px > (high[0] as number) || py > (high[1] as number) || z > (high[2] as number)) return false;
  // Moved a little, so that it lies under no edge between two triangles.
  const [x, y] = [px + 0.00137, py + 0.00241];
  let above = 0;
  for (const triangle of triangles) {
    const i = 9 * triangle;
    const ax = (corners[i] as number) - x;
    const ay = (corners[i + 1] as number) - y;
    const bx = (corners[i + 3] as number) - x;
    const by = (corners[i + 4] as number) - y;
    const cx = (corners[i + 6] as number) - x;
    const cy = (corners[i + 7] as number) - y;
    const a = bx * cy - cx * by;
    const b = cx * ay - ax * cy;
    const c = ax * by - bx * ay;
    if (Math.min(a, b, c) < 0 && Math.max(a, b, c) > 0) continue;
    const area = a + b + c;
    if (area === 0) continue;
    const [az = 0, bz = 0, cz = 0] = [corners[i + 2], corners[i + 5], corners[i + 8]];
    if ((a * az + b * bz + c * cz) / area > z) above++;
  }
  return above % 2 === 1;
}
