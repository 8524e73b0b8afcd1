/*
 * Checks that wrongly wound triangles are turned over and that right or open surfaces stay as they
 * are. Solids are put together from blocks, some are spoiled by `flipped` or `some`, and the
 * normals after `outwards` are compared with those of the expected solid.
 */
import { expect, test } from "vitest";
import { facesOf } from "./faces";
import { outwards } from "./outwards";
import { block } from "./test-stl";

type Triangles = ReturnType<typeof block>;

/**
 * Swapping the last two corners reverses the normal. `outwards` makes the same swap, so a triangle
 * turned back has exactly its old corners.
 */
const flipped = (triangles: Triangles) => triangles.map(([a, b, c]) => [a, c, b] as Triangles[0]);
/**
 * Flips the first of every three triangles.
 */
const some = (triangles: Triangles) =>
  triangles.map((triangle, i) => (i % 3 ? triangle : (flipped([triangle])[0] as Triangles[0])));

const box = block([0, 0, 0], [40, 40, 40]);
const beside = block([50, 0, 0], [60, 10, 10]);
/**
 * The wall of a hollow looks into the empty space, which is out of the solid around it.
 */
const hollow = flipped(block([5, 5, 5], [35, 35, 35]));
const inHollow = block([10, 10, 10], [20, 20, 20]);
/**
 * Touches `box` only along the upright edge at x = 40, y = 40, where triangles of both blocks
 * meet.
 */
const edged = block([40, 40, 0], [50, 50, 40]);
/** Without one of the two triangles of its top. */
const open = box.toSpliced(2, 1);
const cage = [...box, ...hollow, ...inHollow];

test.each<[string, read: Triangles, is?: Triangles]>([
  ["a box the wrong way round", flipped(box), box],
  ["a box with some triangles the wrong way round", some(box), box],
  ["one of two boxes", [...box, ...flipped(beside)], [...box, ...beside]],
  ["a hollow box with a block in it", flipped(cage), cage],
  [
    "the outer wall of a hollow box alone",
    [...flipped(box), ...some(flipped(hollow))],
    [...box, ...hollow],
  ],
  ["one of two boxes that share an edge", [...box, ...flipped(edged)], [...box, ...edged]],
  ["nothing of what is right", cage],
  ["nothing of an open box, whichever way it looks", [...open, ...flipped(beside.slice(1))]],
])("turned over: %s", (_, triangles, is = triangles) => {
  // Makes a new array at each call, as `outwards` changes the one it gets.
  const corners = (of: Triangles) => new Float32Array(of.flat(2));
  const turned = outwards(corners(triangles));
  // Triangles keep their numbers, so normals can be compared place by place.
  expect(facesOf(turned).normals).toEqual(facesOf(corners(is)).normals);
});

test("a hundred thousand loose triangles are left alone, and hold up nobody for minutes", () => {
  // Scattered but repeatable coordinates from 0 to 655.35; nine for each triangle make 900,000.
  const anywhere = (i: number) => (Math.imul(i * i, 0x9e3779b1) >>> 16) / 100;
  const loose = Float32Array.from({ length: 900_000 }, (_, i) => anywhere(i));
  const bytesOf = ({ buffer }: Float32Array) => Buffer.from(buffer as ArrayBuffer);
  // The copy is what may be changed; `loose` stays as the measure, compared byte by byte.
  expect(bytesOf(outwards(loose.slice())).equals(bytesOf(loose))).toBe(true);
});
