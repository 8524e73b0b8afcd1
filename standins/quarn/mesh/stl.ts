/*
 * Turns STL bytes, binary or text, into nine coordinates per triangle, and writes such triangles
 * back as binary. Reading decides on the form first and passes the corners through `outwards`; the
 * normals in the file are skipped, and writing works them out from the corners.
 */
import { outwards } from "../../../geometry/outwards";
import { crossOf, type Soup, trianglesIn } from "./soup";

/**
 * The triangle count stands at byte 80 as a little-endian uint32, so the triangles begin at 84.
 */
const HEAD = 84;
/**
 * Twelve bytes of normal, 36 of corners, and two that stay zero on writing.
 */
const EACH = 50;

export const readStl = (bytes: Uint8Array): Soup => outwards(soupIn(bytes));

function soupIn(bytes: Uint8Array): Soup {
  if (isText(bytes)) return readText(bytes);
  if (bytes.length < HEAD) return new Float32Array();
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const there = Math.floor((bytes.length - HEAD) / EACH);
  // Some programs count wrong, and some write more after the triangles that they count.
  const isExact = bytes.length === HEAD + there * EACH;
  // A file of 200 bytes has room for 2 whole triangles: a count of 1 gives 1, while 9 or 0 gives
  // 2, so reading stays inside the view.
  return readBinary(view, isExact ? there : Math.min(view.getUint32(80, true) || there, there));
}

/** Some programs begin binary files with "solid" too, so the words after it decide. */
function isText(bytes: Uint8Array): boolean {
  const start = new TextDecoder("latin1").decode(bytes.subarray(0, 1024));
  return /^\s*solid\b/i.test(start) && /\b(facet|endsolid)\b/i.test(start);
}

function readBinary(view: DataView, count: number): Soup {
  const soup = new Float32Array(count * 9);
  for (let t = 0; t < count; t++) {
    const at = HEAD + t * EACH + 12;
    for (let i = 0; i < 9; i++) soup[t * 9 + i] = view.getFloat32(at + i * 4, true);
  }
  return soup;
}

function readText(bytes: Uint8Array): Soup {
  const numbers: number[] = [];
  const text = new TextDecoder().decode(bytes);
  for (const found of text.matchAll(/\bvertex\s+(\S+)\s+(\S+)\s+(\S+)/gi)) {
    numbers.push(Number(found[1]), Number(found[2]), Number(found[3]));
  }
  // An unfinished last triangle is dropped: 20 numbers become 18.
  return new Float32Array(numbers.slice(0, numbers.length - (numbers.length % 9)));
}

export function writeStl(soup: Soup): Uint8Array {
  const count = trianglesIn(soup);
  const bytes = new Uint8Array(HEAD + count * EACH);
  const view = new DataView(bytes.buffer);
  view.setUint32(80, count, true);
  const normal = new Float64Array(3);
  for (let t = 0; t < count; t++) {
    const at = HEAD + t * EACH;
    // A triangle without area would otherwise be divided by zero.
    const length = crossOf(soup, t * 9, normal) || 1;
    for (let i = 0; i < 3; i++) view.setFloat32(at + i * 4, (normal[i] as number) / length, true);
    for (let i = 0; i < 9; i++) view.setFloat32(at + 12 + i * 4, soup[t * 9 + i] as number, true);
  }
  return bytes;
}
