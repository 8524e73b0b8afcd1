import { same } from "../../server/compare";

/** Stands for what is not the same on all the plates or parts that a control is for. */
export const MIXED = Symbol("mixed");
export type Agreed<Value> = Value | typeof MIXED;

/** What each of the things gives, when all give the same. */
export function agreed<Thing, Value>(
  things: readonly Thing[],
  of: (thing: Thing) => Value,
): Agreed<Value> {
  const [first, ...others] = things.map(of);
  return others.every((other) => same(first, other)) ? (first as Value) : MIXED;
}
