import { TorusKnotGeometry } from "three";

/** A knotted tube as the bytes of a binary STL file, of 400,000 triangles unless it is told. */
export function knot(along = 1000, around = 200): Uint8Array {
  const tube = new TorusKnotGeometry(60, 18, along, around);
  const corners = tube.toNonIndexed().getAttribute("position");
  const triangles = corners.count / 3;
  const view = new DataView(new ArrayBuffer(84 + 50 * triangles));
  view.setUint32(80, triangles, true);
  for (let i = 0; i < 3 * corners.count; i++) {
    const at = 96 + 50 * Math.floor(i / 9) + 4 * (i % 9);
    view.setFloat32(at, corners.array[i] ?? 0, true);
  }
  return new Uint8Array(view.buffer);
}
