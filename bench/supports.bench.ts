/*
 * Times the search for overhangs, their joining into areas and the estimate of supports on the
 * knot mesh. The first two are given as multiples of one plain pass over the part's normals and
 * middles, the estimates in ms against the pace of a brush stroke.
 */
import { areasOf } from "../geometry/areas";
import type { SupportWant } from "../geometry/held-triangles";
import { facingDown, overhangs } from "../geometry/overhangs";
import { boxOf, read } from "../geometry/part-mesh";
import { estimateSupports } from "../pages/view3d/supports/estimate";
import type { Figure } from "../tools/figure";
import { knot } from "./knot";
import { median } from "./median";

/** In ms: how often a brush stroke asks for a new estimate. */
const STROKE = 150;
/**
 * The quaternion that turns nothing: the part stays as it was read.
 */
const UNTURNED = { x: 0, y: 0, z: 0, w: 1 };

/** Overhangs and support estimates of a part with many triangles. */
export default async function measure(): Promise<Figure[]> {
  const part = read(knot());
  const lowest = boxOf(part).min.z;
  const bare = median(() => {
    let sum = 0;
    for (const list of [part.normals, part.middles]) {
      for (let i = 0; i < list.length; i++) sum += list[i] as number;
    }
    // The sum gives the reading a result, without which the engine could leave it out.
    return sum;
  });
  // Found once beforehand, so that the time for joining holds no searching.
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
    // change comes last and wins: { style: "tree" } replaces the style alone, and the added faces
    // stay.
    const request = { part, turn: UNTURNED, lowest, want: { ...want, added: facing, ...change } };
    return {
      is: median(() => estimateSupports(request)),
      unit: "ms",
      atMost: STROKE,
      why: "a brush asks for the next by then",
    };
  };
  return [
    {
      what: `overhangs of ${part.triangles} triangles, beside reading them once`,
      is: finding / bare,
      unit: "×",
    },
    { what: "joining them into areas", is: joining / bare, unit: "×" },
    { what: `supports under all ${facing.length} that face down`, ...estimate({}) },
    { what: "the same as trees", ...estimate({ style: "tree" }) },
  ];
}
