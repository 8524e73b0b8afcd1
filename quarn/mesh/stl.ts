/*
 * Reads STL bytes into a soup and writes soups as binary STL, with colours if wanted. The coloured
 * writer first writes all parts as one and then marks ranges of triangles, which fits because
 * joining keeps the parts in order.
 */
import { colorTriangles, cornersIn } from "../../geometry/stl";
import { crossOf, joined, type Soup, trianglesIn } from "./soup";
import { Unreadable } from "./unreadable";

const HEAD = 84;
const EACH = 50;

/** As the pages read it. */
export function readStl(bytes: Uint8Array): Soup {
  try {
    return cornersIn(bytes);
  } catch (error) {
    const { message } = error as Error;
    throw new Unreadable(message.charAt(0).toLowerCase() + message.slice(1));
  }
}

export function writeStl(soup: Soup): Uint8Array {
  const count = trianglesIn(soup);
  const bytes = new Uint8Array(HEAD + count * EACH);
  const view = new DataView(bytes.buffer);
  view.setUint32(80, count, true);
  const normal = new Float64Array(3);
  for (let t = 0; t < count; t++) {
    const at = HEAD + t * EACH;
    // A triangle without area has length 0; dividing by 1 keeps its normal at zero instead of NaN.
    const length = crossOf(soup, t * 9, normal) || 1;
    for (let i = 0; i < 3; i++) view.setFloat32(at + i * 4, (normal[i] as number) / length, true);
    for (let i = 0; i < 9; i++) view.setFloat32(at + 12 + i * 4, soup[t * 9 + i] as number, true);
  }
  return bytes;
}

/** Parts in one file, whose triangles say in what colour they are. */
export function writeColoredStl(parts: readonly { soup: Soup; color: string }[]): Uint8Array {
  const stl = writeStl(joined(parts.map(({ soup }) => soup)));
  let from = 0;
  for (const { soup, color } of parts) {
    const to = from + trianglesIn(soup);
    // Parts of 4 and 6 triangles have the ranges 0 to 4 and 4 to 10; one without a colour still
    // moves the count on.
    if (color) colorTriangles(stl, from, to, color);
    from = to;
  }
  return stl;
}
