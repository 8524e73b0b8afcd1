import { grouped } from "./grouped";
import { together } from "./keep-together";
import { colorOf, colorsOf, layAlone, layOn, type Share, type Site } from "./lay-on-one";
import type { Piece } from "./pack";

/** Gives a new plate, if it can one for parts of this colour. */
type Another = (color?: string) => Site;

/**
 * Lays pieces on the given plates in turn and then on new ones. Of the ways that it finds it takes
 * the one with the fewest plates; of those the one with the fewest changes of colour, and then the
 * one that keeps the copies of a part together.
 */
export function spread(
  pieces: readonly Piece[],
  sites: readonly Site[],
  another: Another,
): Share[] {
  const mixed = inTurn(pieces, sites, another);
  const isColorful = colorsOf(pieces).size > 1;
  const ways = [mixed];
  if (mixed.length > 1 && (isColorful || platesIn(mixed) > 1)) {
    const tidy = together(pieces, mixed);
    if (tidy) ways.push(tidy);
    if (isColorful) ways.push(byColor(pieces, sites, another));
  }
  return ways.reduce((best, way) => (isBetter(way, best) ? way : best));
}

/** How many plates it takes that were empty before. */
export const platesIn = (shares: readonly Share[]): number =>
  shares.filter(({ site }) => site.standing.length === 0).length;

function isBetter(way: readonly Share[], than: readonly Share[]): boolean {
  const [costs, others] = [costsOf(way), costsOf(than)];
  const differs = costs.findIndex((cost, i) => cost !== others[i]);
  return differs >= 0 && (costs[differs] as number) < (others[differs] as number);
}

/** The first that differs between two ways decides. */
function costsOf(shares: readonly Share[]): number[] {
  const added = shares.map(({ site, laid }) => {
    const pieces = laid.map(({ piece }) => piece);
    const before = Math.max(1, colorsOf(site.standing).size);
    return {
      colors: colorsOf(site.standing, pieces).size - before,
      kinds: new Set(pieces.map(({ kind }) => kind)).size,
    };
  });
  const sum = (of: "colors" | "kinds") => added.reduce((sum, one) => sum + one[of], 0);
  return [platesIn(shares), sum("colors"), sum("kinds")];
}

/** Each colour on plates of its own. */
function byColor(pieces: readonly Piece[], sites: readonly Site[], another: Another): Share[] {
  let open = [...sites];
  const all: Share[] = [];
  for (const [color, alike] of grouped(pieces, ({ color }) => color)) {
    const own = open.filter(({ bed }) => colorOf({}, bed) === color);
    const shares = spread(alike, [...new Set([...own, ...open])], () => another(color));
    all.push(...shares);
    open = open.filter((site) => !shares.some((share) => share.site === site));
  }
  return all;
}

/** On each plate as much as it has room for, whatever it is. */
export function inTurn(
  pieces: readonly Piece[],
  sites: readonly Site[],
  another: Another,
): Share[] {
  const shares: Share[] = [];
  let left = [...pieces];
  const layNext = (site: Site) => {
    const share = layOn(site, left);
    if (share.laid.length === 0) return false;
    shares.push(share);
    const there = new Set(share.laid.map(({ piece }) => piece));
    left = left.filter((piece) => !there.has(piece));
    return true;
  };
  for (const site of sites) if (left.length > 0) layNext(site);
  while (left.length > 0 && layNext(another())) {}
  // What is larger than any plate gets one to itself.
  const empty = sites.filter(
    (site) => site.standing.length === 0 && !shares.some((share) => share.site === site),
  );
  for (const piece of left) {
    const site = empty.shift() ?? another();
    shares.push({ site, laid: [layAlone(site, piece)], alone: true });
  }
  return shares;
}
