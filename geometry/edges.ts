import { firstAlike } from "./first-alike";

interface Edges {
  /** For each corner, the first at the same place: those that agree to a thousandth of a millimetre. */
  places: Int32Array;
  /** For each edge, which has the number of the corner that it begins at, the first between the same places. */
  first: Int32Array;
}

/** The corner, and the edge, that follows one in its triangle. */
export const after = (corner: number) => (corner % 3 === 2 ? corner - 2 : corner + 1);

/** Which edges of triangles, nine numbers each, are one. */
export function edgesOf(corners: Float32Array): Edges {
  const rounded = new Int32Array(corners.length);
  for (let i = 0; i < rounded.length; i++) rounded[i] = Math.round((corners[i] as number) * 1000);
  const places = firstAlike(rounded, 3);
  const ends = new Int32Array(places.length * 2);
  for (let i = 0; i < places.length; i++) {
    const from = places[i] as number;
    const to = places[after(i)] as number;
    ends[2 * i] = Math.min(from, to);
    ends[2 * i + 1] = Math.max(from, to);
  }
  return { places, first: firstAlike(ends, 2) };
}
