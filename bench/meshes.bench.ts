/*
 * Sets two steps of opening a part against what the libraries need on the same mesh of 400,000
 * triangles: reading against building a bare index, and finding creases against the library's
 * edges. All work on one geometry, so its index has to be taken off between them.
 */
import { EdgesGeometry } from "three";
import { MeshBVH } from "three-mesh-bvh";
import { creasesOf } from "../geometry/crease-lines";
import { read } from "../geometry/part-mesh";
import type { Figure } from "../tools/figure";
import { knot } from "./knot";
import { median } from "./median";

/** Reading a part of many triangles and finding its creases, against what the libraries do. */
export default async function measure(): Promise<Figure[]> {
  const stl = knot();
  const { geometry, triangles } = read(stl);
  // Building the tree gives the geometry an index, so each run takes it off first and starts from
  // the same state.
  const index = median(() => new MeshBVH(geometry.setIndex(null)));
  // The last run left an index behind, which the creases and edges below are not to see.
  geometry.setIndex(null);
  const reading = median(() => read(stl));
  // Each run works on its own copy, and the time of copying counts against the creases.
  const creases = median(() => creasesOf(geometry.clone()));
  // The library's edges are timed in a single run. The figure is their time over that of the
  // creases, so higher is better: 2000 ms against 400 ms would be 5.
  const started = performance.now();
  new EdgesGeometry(geometry, 30);
  const edges = performance.now() - started;
  return [
    {
      what: `reading ${triangles} triangles, beside their bare index`,
      is: reading / index,
      unit: "×",
      atMost: 2,
      why: "beside its index, a part is only to be copied and measured",
    },
    {
      what: "speed of their creases, beside the library's",
      is: edges / creases,
      unit: "×",
      atLeast: 4,
      why: "a part shows its creases as it opens",
    },
  ];
}
