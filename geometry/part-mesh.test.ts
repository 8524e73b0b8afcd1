/*
 * Reads meshes from STL bytes made in memory and checks what is derived from them: numbering,
 * planes, boxes, ray hits, nearness and picking in a scene. Most tests share one grid of eight
 * blocks with twelve triangles each, so a number tells its block: 26 is the third triangle of the
 * third block, on its top.
 */
import { Mesh, Ray, Raycaster, Vector3 } from "three";
import { expect, test } from "vitest";
import { boxOf, flat, near, read } from "./part-mesh";
import { block, stlOf } from "./test-stl";
import { pickable } from "./triangles";

const at = (x: number, y: number, z: number) => new Vector3(x, y, z);
const ray = (from: Vector3, towards: Vector3) => new Ray(from, towards);
/**
 * Negative zeros, because dividing by them gives minus infinity where a plain zero gives plus
 * infinity.
 */
const down = at(-0, -0, -1);

/** A grid of blocks, enough for an index of several levels, the second row higher. */
const blocks = [0, 1, 2, 3].flatMap((column) =>
  [0, 1].flatMap((row) =>
    block([10 * column, 10 * row, 0], [10 * column + 5, 10 * row + 5, 5 + row]),
  ),
);

test("triangles keep the file's numbers, and each knows its plane", () => {
  // The header begins with the word that opens a text file, so that word alone must not decide how
  // the bytes are read.
  const part = read(stlOf(blocks, "solid, though binary"));
  expect([...part.geometry.getAttribute("position").array]).toEqual(blocks.flat(2));
  expect(part.triangles).toBe(96);
  expect([...part.normals.subarray(6, 9), part.planes[2]]).toEqual([0, 0, 1, 5]);
  // Triangle 2 again, here with its normal repeated for each of its three corners.
  expect([...part.geometry.getAttribute("normal").array.subarray(18, 27)]).toEqual(
    [1, 2, 3].flatMap(() => [0, 0, 1]),
  );
  // The tops of the first row, over all blocks.
  expect(flat(part, 2)).toEqual([2, 3, 26, 27, 50, 51, 74, 75]);
});

test("rays meet the front of what is first, also along a side of a box", () => {
  const { tris } = read(stlOf(blocks));
  // From z = 50 down to a top at 5 is 45.
  expect(tris.nearest(ray(at(12, 1, 50), down))).toEqual({ distance: 45, triangle: 26 });
  // Points on the rim and one corner of that top: a ray that runs along a side must still meet the
  // top.
  for (const [x, y] of [
    [10, 3],
    [15, 3],
    [12, 0],
    [12, 5],
    [10, 0],
  ] as const)
    expect(tris.nearest(ray(at(x, y, 50), down)), `${x}, ${y}`).toMatchObject({ distance: 45 });
  // Starting inside the block, the ray meets its bottom from behind, which does not count.
  expect(tris.nearest(ray(at(12, 1, 2), down))).toBeUndefined();
  // x = 7 falls in the gap between blocks, which end at 5 and begin again at 10.
  expect(tris.nearest(ray(at(7, 1, 50), down))).toBeUndefined();
  // Here backs count as well: from x = -5 the ray enters and leaves four blocks, nearest first.
  const through = tris.through(ray(at(-5, 1, 2), at(1, 0, 0))).map(({ distance }) => distance);
  expect(through).toEqual([5, 10, 15, 20, 25, 30, 35, 40]);
});

test("a big triangle is near anywhere along it", () => {
  const part = read(stlOf(blocks));
  expect(near(part, 1, 1, 5, 0)).toEqual([2, 3]);
  // The point is 0.5 above the top and about 0.61 from the further of its two triangles, while the
  // sides are at least 2 away.
  expect(near(part, 2.5, 2, 5.5, 0.7)).toEqual([2, 3]);
  // In the middle of the gap both blocks are 2.5 away, just out of reach.
  expect(near(part, 7.5, 2.5, 2.5, 2.4)).toEqual([]);
});

test("a moved part is picked where it stands", () => {
  const part = read(stlOf(blocks));
  const mesh = new Mesh(part.geometry);
  pickable(mesh, part.tris);
  mesh.position.set(100, 0, 0);
  mesh.scale.setScalar(2);
  // Nothing is drawn here, so the matrix that picking uses must be brought up to date by hand.
  mesh.updateMatrixWorld();
  const caster = new Raycaster(at(102, 1, 50), down);
  const [hit] = caster.intersectObject(mesh);
  // At twice the size the top stands at 10, and 50 - 10 = 40: the distance is measured in the
  // scene, not in the part.
  expect(hit).toMatchObject({ distance: 40, faceIndex: 2, object: mesh });
  caster.far = 39;
  expect(caster.intersectObject(mesh)).toEqual([]);
});

test("text, and files that hold nothing or too little", () => {
  const bytes = (text: string) => new TextEncoder().encode(text);
  const facet = "facet normal 0 0 0\nouter loop\nvertex 0 0 1e1\nvertex 1 0 10\nvertex 0 1 10.0\n";
  // The name may end its line, share it with the first facet, or contain a word that also begins a
  // corner.
  for (const name of ["a\n", "a ", "vertex cover for the lid\n"])
    expect(
      boxOf(read(bytes(`solid ${name}${facet}endloop endfacet\nendsolid ${name}`))),
    ).toMatchObject({ min: { x: 0, y: 0, z: 10 }, max: { x: 1, y: 1, z: 10 } });
  const damaged = read(
    stlOf([
      [
        [0, Number.NaN, 0],
        [9, 9, 9],
        [8, 9, 9],
      ],
      ...block([0, 0, 0], [1, 2, 3]),
    ]),
  );
  // The damaged triangle still counts, 1 + 12 = 13, so later numbers hold, but its corners at 9 do
  // not widen the box.
  expect([damaged.triangles, boxOf(damaged).max]).toMatchObject([13, { x: 1, y: 2, z: 3 }]);
  // Without triangles the box must come out at 0, not at infinity.
  const empty = read(stlOf([]));
  expect([boxOf(empty).min.z, empty.tris.nearest(ray(at(0, 0, 1), down))]).toEqual([0, undefined]);
  for (const header of ["solid", ""])
    expect(() => read(stlOf(blocks, header).subarray(0, -1))).toThrow("The file is cut short");
});
