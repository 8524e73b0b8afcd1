import { grouped } from "./grouped";
import type { Piece } from "./pack";
import { colorOf, layAlone, layOn, type Share, type Site } from "./site";

/** Gives a new plate, if it can one for parts of this colour. */
type Another = (color?: string) => Site;

/**
 * Lays pieces on the given plates in turn and then on new ones: on as few as it finds, and rather
 * each colour by itself than several on a plate.
 */
export function spread(
  pieces: readonly Piece[],
  sites: readonly Site[],
  another: Another,
): Share[] {
  const mixed = inTurn(pieces, sites, another);
  const colors = grouped(pieces, ({ color }) => color);
  if (mixed.length === 1 || colors.size === 1) return mixed;
  let open = [...sites];
  const byColor: Share[] = [];
  for (const [color, alike] of colors) {
    const own = open.filter(({ bed }) => colorOf({}, bed) === color);
    const shares = inTurn(alike, [...new Set([...own, ...open])], () => another(color));
    byColor.push(...shares);
    open = open.filter((site) => !shares.some((share) => share.site === site));
  }
  return byColor.length <= mixed.length ? byColor : mixed;
}

function inTurn(pieces: readonly Piece[], sites: readonly Site[], another: Another): Share[] {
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
    shares.push({ site, laid: [layAlone(site, piece)] });
  }
  return shares;
}
