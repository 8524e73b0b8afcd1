import { outwards } from "./outwards";

const HEADER = 84;
const FACET = 50;

/**
 * The corners of an STL file's triangles in the file's order, nine numbers each, binary or text. Those
 * of a solid look outwards, also where the file has them the wrong way round. A file that ends too
 * early is refused: half a part looks like one.
 */
export function cornersIn(bytes: Uint8Array): Float32Array {
  const corners = isText(bytes) ? textCorners(bytes) : binaryCorners(bytes);
  if (corners.length === 0 && bytes.length > HEADER)
    throw new Error("No triangles were found in it");
  return outwards(corners);
}

/** Many binary files begin with "solid" as well: the words after it tell, or a length that is right. */
function isText(bytes: Uint8Array): boolean {
  const start = new TextDecoder().decode(bytes.subarray(0, 4096)).trimStart();
  const hasWords = /^solid/i.test(start) && /\b(facet|endsolid)\b/i.test(start);
  return hasWords && bytes.length !== HEADER + FACET * countIn(bytes);
}

function countIn(bytes: Uint8Array): number {
  return bytes.length < HEADER ? 0 : viewOf(bytes).getUint32(HEADER - 4, true);
}

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new DataView(buffer, byteOffset, byteLength);

/** Some programs count none or too few, and some write more after the triangles that they count. */
function trianglesIn(bytes: Uint8Array): number {
  const counted = countIn(bytes);
  const there = (bytes.length - HEADER) / FACET;
  if (bytes.length < HEADER || counted > there) throw new Error("The file is cut short");
  return counted === 0 || Number.isInteger(there) ? Math.floor(there) : counted;
}

function binaryCorners(bytes: Uint8Array): Float32Array {
  const triangles = trianglesIn(bytes);
  const view = viewOf(bytes);
  const corners = new Float32Array(9 * triangles);
  let to = 0;
  for (let triangle = 0; triangle < triangles; triangle++) {
    // The stored normal comes first; many programs leave it empty.
    const from = HEADER + FACET * triangle + 12;
    for (let i = 0; i < 36; i += 4) corners[to++] = view.getFloat32(from + i, true);
  }
  return corners;
}

/** A corner, or what the solid is called: any words, up to the line's end or its first facet. */
const CORNER_OR_NAME = /solid\b.*?(?=\bfacet\b|$)|vertex\s+(\S+)\s+(\S+)\s+(\S+)/gim;

function textCorners(bytes: Uint8Array): Float32Array {
  const corners: number[] = [];
  const text = new TextDecoder().decode(bytes);
  let end = 0;
  for (const { 1: x, 2: y, 3: z, index } of text.matchAll(CORNER_OR_NAME)) {
    if (x === undefined) continue;
    corners.push(Number(x), Number(y), Number(z));
    end = index;
  }
  if (corners.length % 9 || !/endsolid/i.test(text.slice(end)))
    throw new Error("The file is cut short");
  return new Float32Array(corners);
}

/** Where a facet has room for a colour: five bits each of red, green and blue, under one that says so. */
const COLOR = 48;
const HAS_COLOR = 0x8000;
const SHADES = 31;

/** Says in a binary file what colour some of its triangles have, such as "#0078bf". */
export function colorTriangles(stl: Uint8Array, from: number, to: number, color: string): void {
  const rgb = Number.parseInt(color.slice(1), 16);
  const shade = (bits: number) => Math.round((((rgb >> bits) & 255) / 255) * SHADES);
  const value = HAS_COLOR | (shade(16) << 10) | (shade(8) << 5) | shade(0);
  const view = viewOf(stl);
  for (let triangle = from; triangle < to; triangle++)
    view.setUint16(HEADER + FACET * triangle + COLOR, value, true);
}

/** The corners as `cornersIn` gives them, by the colour that the file says they have; "" for none. */
export function cornersByColor(bytes: Uint8Array): Map<string, Float32Array> {
  const corners = cornersIn(bytes);
  const colors = isText(bytes) ? new Uint16Array() : colorsIn(bytes, corners.length / 9);
  const lengths = new Map<number, number>();
  for (const color of colors) lengths.set(color, (lengths.get(color) ?? 0) + 9);
  if (lengths.size === 0 || lengths.get(0) === corners.length) return new Map([["", corners]]);
  const parts = new Map([...lengths].map(([color, length]) => [color, new Float32Array(length)]));
  const filled = new Map<number, number>();
  for (const [triangle, color] of colors.entries()) {
    const at = filled.get(color) ?? 0;
    parts.get(color)?.set(corners.subarray(9 * triangle, 9 * triangle + 9), at);
    filled.set(color, at + 9);
  }
  return new Map(Array.from(parts, ([color, part]) => [textOf(color), part]));
}

function colorsIn(bytes: Uint8Array, triangles: number): Uint16Array {
  const view = viewOf(bytes);
  return new Uint16Array(triangles).map((_, triangle) => {
    const value = view.getUint16(HEADER + FACET * triangle + COLOR, true);
    return value & HAS_COLOR ? value : 0;
  });
}

function textOf(color: number): string {
  if (color === 0) return "";
  const shades = [10, 5, 0].map((bits) => ((color >> bits) & SHADES) / SHADES);
  return `#${shades
    .map((shade) =>
      Math.round(shade * 255)
        .toString(16)
        .padStart(2, "0"),
    )
    .join("")}`;
}

/** Corners, nine numbers a triangle, as a binary file. */
export function stlFile(corners: Float32Array): Uint8Array<ArrayBuffer> {
  const triangles = corners.length / 9;
  const bytes = new Uint8Array(HEADER + FACET * triangles);
  const view = viewOf(bytes);
  view.setUint32(HEADER - 4, triangles, true);
  for (const [i, at] of corners.entries())
    view.setFloat32(HEADER + FACET * Math.floor(i / 9) + 12 + 4 * (i % 9), at, true);
  return bytes;
}
