import type { Bed } from "../../../protocol";
import { same } from "../../server/compare";

/**
 * The plates in pools within which parts may change places, for they print in the same way, in the
 * same material and on the same printers, on each of a pool.
 */
export function poolsOf(plates: readonly Bed[]): Bed[][] {
  const pools: Bed[][] = [];
  for (const plate of plates) {
    const pool = pools.find(([first]) => first && printAlike(first, plate));
    if (pool) pool.push(plate);
    else pools.push([plate]);
  }
  return pools;
}

const printAlike = (a: Bed, b: Bed) => same(a.target, b.target) && same(printing(a), printing(b));

/** The room between parts is no matter of how they print. */
const printing = ({ settings }: Bed) => settings && { ...settings, partGap: 0 };
