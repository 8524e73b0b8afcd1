import { BufferAttribute, BufferGeometry } from "three";
import { after } from "./edges";
import { firstAlike } from "./first-alike";

/** Faces that meet at this angle or more make a crease. */
const SHARP = Math.cos(Math.PI / 6);

const known = new WeakMap<BufferGeometry, BufferGeometry>();

/** The lines where a mesh's faces meet sharply and where it ends, found once for all who draw it. */
export function creasesOf(mesh: BufferGeometry): BufferGeometry {
  let lines = known.get(mesh);
  if (!lines) {
    const position = mesh.getAttribute("position").array as Float32Array;
    const normal = mesh.getAttribute("normal").array as Float32Array;
    const ends = linesIn(position, creaseEdges(position, normal));
    const made = new BufferGeometry().setAttribute("position", new BufferAttribute(ends, 3));
    mesh.addEventListener("dispose", () => made.dispose());
    known.set(mesh, made);
    lines = made;
  }
  return lines;
}

/** An edge has the number of the corner that it begins at. */
function creaseEdges(position: Float32Array, normal: Float32Array): number[] {
  // Corners that agree to a ten-thousandth of a millimetre are one.
  const places = new Int32Array(position.length);
  for (let i = 0; i < places.length; i++) places[i] = Math.round((position[i] as number) * 1e4);
  const corners = firstAlike(places, 3);

  // By the corner that they begin at, the edges whose other side has not been met yet.
  const open = new Int32Array(corners.length).fill(-1);
  const next = new Int32Array(corners.length);
  const creases: number[] = [];
  for (let edge = 0; edge < corners.length; edge++) {
    const from = corners[edge] as number;
    const to = corners[after(edge)] as number;
    if (from === to) continue;
    let before = -1;
    let other = open[to] as number;
    while (other >= 0 && corners[after(other)] !== from) {
      before = other;
      other = next[other] as number;
    }
    if (other < 0) {
      next[edge] = open[from] as number;
      open[from] = edge;
      continue;
    }
    if (before < 0) open[to] = next[other] as number;
    else next[before] = next[other] as number;
    const [a, b] = [3 * edge, 3 * other];
    const alike =
      (normal[a] as number) * (normal[b] as number) +
      (normal[a + 1] as number) * (normal[b + 1] as number) +
      (normal[a + 2] as number) * (normal[b + 2] as number);
    if (alike <= SHARP) creases.push(edge);
  }
  for (const first of open)
    for (let edge = first; edge >= 0; edge = next[edge] as number) creases.push(edge);
  return creases;
}

function linesIn(position: Float32Array, edges: number[]): Float32Array {
  const ends = new Float32Array(6 * edges.length);
  edges.forEach((edge, i) => {
    ends.set(position.subarray(3 * edge, 3 * edge + 3), 6 * i);
    ends.set(position.subarray(3 * after(edge), 3 * after(edge) + 3), 6 * i + 3);
  });
  return ends;
}
