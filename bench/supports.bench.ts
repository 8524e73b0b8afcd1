import { TorusKnotGeometry } from "three";
import { boxOf, read } from "../pages/view3d/part-mesh";
import { areasOf } from "../pages/view3d/supports/areas";
import { estimateSupports } from "../pages/view3d/supports/estimate";
import { facingDown, overhangs } from "../pages/view3d/supports/overhangs";
import type { SupportWant } from "../pages/view3d/supports/wants";
import { median } from "./median";

/** In ms: how often a brush stroke asks for a new estimate. */
const STROKE = 150;
const UNTURNED = { x: 0, y: 0, z: 0, w: 1 };

/** A knotted tube of 400,000 triangles, as the bytes of a binary STL file. */
function knot(): Uint8Array {
  const corners = new TorusKnotGeometry(60, 18, 1000, 200).toNonIndexed().getAttribute("position");
  const triangles = corners.count / 3;
  const view = new DataView(new ArrayBuffer(84 + 50 * triangles));
  view.setUint32(80, triangles, true);
  for (let i = 0; i < 3 * corners.count; i++) {
    const at = 96 + 50 * Math.floor(i / 9) + 4 * (i % 9);
    view.setFloat32(at, corners.array[i] ?? 0, true);
  }
  return new Uint8Array(view.buffer);
}

/** Overhangs and support estimates of a part with many triangles. */
export default async function measure(): Promise<string[]> {
  const part = read(knot());
  const lowest = boxOf(part).min.z;
  const bare = median(() => {
    let sum = 0;
    for (const list of [part.normals, part.middles]) {
      for (let i = 0; i < list.length; i++) sum += list[i] as number;
    }
    return sum;
  });
  const found = overhangs(part, UNTURNED, lowest);
  const finding = median(() => overhangs(part, UNTURNED, lowest));
  const joining = median(() => areasOf(part, found));

  const facing = facingDown(part, UNTURNED, lowest);
  const estimate = (change: Partial<SupportWant>) => {
    const want = {
      style: "normal",
      automatic: false,
      faces: false,
      below: 0,
      removed: [],
    } as const;
    const request = { part, turn: UNTURNED, lowest, want: { ...want, added: facing, ...change } };
    return `${median(() => estimateSupports(request)).toFixed(0)} ms (at most ${STROKE})`;
  };
  return [
    `overhangs of ${part.triangles} triangles: ${(finding / bare).toFixed(1)} × reading their normals and middles once`,
    `joining them into areas: ${(joining / bare).toFixed(1)} ×`,
    `supports under all ${facing.length} that face down: ${estimate({})}`,
    `the same as trees: ${estimate({ style: "tree" })}`,
  ];
}
