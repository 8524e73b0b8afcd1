import type { Quarn } from "./quarn";

/** What several features share: one for each quarn, made when it is first asked for. */
export function once<T>(make: (quarn: Quarn) => T): (quarn: Quarn) => T {
  const made = new WeakMap<Quarn, { it: T }>();
  return (quarn) => {
    const known = made.get(quarn) ?? { it: make(quarn) };
    made.set(quarn, known);
    return known.it;
  };
}
