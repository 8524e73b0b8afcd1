import { EdgesGeometry } from "three";
import { MeshBVH } from "three-mesh-bvh";
import { creasesOf } from "../pages/view3d/crease-lines";
import { read } from "../pages/view3d/part-mesh";
import { knot } from "./knot";
import { median } from "./median";

/** Reading a part of many triangles and finding its creases, against what the libraries do. */
export default async function measure(): Promise<string[]> {
  const stl = knot();
  const { geometry, triangles } = read(stl);
  const index = median(() => new MeshBVH(geometry.setIndex(null)));
  geometry.setIndex(null);
  const reading = median(() => read(stl));
  const creases = median(() => creasesOf(geometry.clone()));
  const started = performance.now();
  new EdgesGeometry(geometry, 30);
  const edges = performance.now() - started;
  return [
    `reading ${triangles} triangles, with normals, planes and index: ${(reading / index).toFixed(2)} × the library's own index alone (at most 2)`,
    `their creases: ${(edges / creases).toFixed(0)} times as fast as the library (at least 4), ${creases.toFixed(0)} ms`,
  ];
}
