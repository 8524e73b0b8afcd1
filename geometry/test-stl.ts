type Point = readonly [number, number, number];

/** For tests: a binary STL file of these triangles, without normals. */
export function stlOf(
  triangles: readonly (readonly Point[])[],
  header = "",
): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(84 + 50 * triangles.length);
  new TextEncoder().encodeInto(header, bytes);
  const view = new DataView(bytes.buffer);
  view.setUint32(80, triangles.length, true);
  triangles.forEach((corners, k) => {
    corners.flat().forEach((value, i) => {
      view.setFloat32(96 + 50 * k + 4 * i, value, true);
    });
  });
  return bytes;
}

/** For tests: a block from one corner to the other, two triangles a side: bottom, top, then around. */
export function block([x, y, z]: Point, [X, Y, Z]: Point): Point[][] {
  const side = (a: Point, b: Point, c: Point, d: Point) => [
    [a, b, c],
    [a, c, d],
  ];
  return [
    ...side([x, y, z], [x, Y, z], [X, Y, z], [X, y, z]),
    ...side([x, y, Z], [X, y, Z], [X, Y, Z], [x, Y, Z]),
    ...side([x, y, z], [X, y, z], [X, y, Z], [x, y, Z]),
    ...side([X, y, z], [X, Y, z], [X, Y, Z], [X, y, Z]),
    ...side([X, Y, z], [x, Y, z], [x, Y, Z], [X, Y, Z]),
    ...side([x, Y, z], [x, y, z], [x, y, Z], [x, Y, Z]),
  ];
}
