import type { Tag } from "./xml";

const KINDS = ["supports", "color", "seam", "fuzzy_skin"] as const;

/** How a triangle is painted: a code for each kind of paint that is on it. */
export type Paint = Partial<Record<(typeof KINDS)[number], string>>;

const UNPAINTED: Paint = {};

export function paintOn({ attribute }: Tag): Paint {
  let paint = UNPAINTED;
  for (const kind of KINDS) {
    const code = attribute(`paint_${kind}`);
    if (code) paint = { ...paint, [kind]: code };
  }
  return paint;
}

/** What is painted on the pieces of a triangle, which a brush cuts at its edge: 0 is nothing. */
export function statesIn(code: string): Set<number> {
  const states = new Set<number>();
  const digits = Array.from(code, (digit) => Number.parseInt(digit, 16)).reverse();
  for (let at = 0; at < digits.length; at++) {
    const digit = digits[at] ?? 0;
    const isCut = digit % 4 !== 0;
    // From 3 on the next digit tells how many more.
    if (digit === 12) states.add(3 + (digits[++at] ?? 0));
    else if (!isCut) states.add(digit / 4);
  }
  return states;
}
