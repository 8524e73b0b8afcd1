import type { Laid } from "./fill";
import { grouped } from "./grouped";
import type { Piece } from "./pack";
import { layAlone, layOn, type Site } from "./site";

/** What a plate takes of the pieces. */
export interface Share {
  site: Site;
  laid: Laid[];
}

/**
 * Lays pieces on the given plates in turn and then on new ones: on as few as it finds, and rather
 * each colour by itself than several on a plate.
 */
export function spread(
  pieces: readonly Piece[],
  sites: readonly Site[],
  another: () => Site,
): Share[] {
  const mixed = inTurn(pieces, sites, another);
  const colors = grouped(pieces, ({ color }) => color);
  if (mixed.length === 1 || colors.size === 1) return mixed;
  let open = [...sites];
  const byColor: Share[] = [];
  for (const [color, alike] of colors) {
    const own = open.filter(({ bed }) => (bed.color ?? "") === color);
    const shares = inTurn(alike, [...new Set([...own, ...open])], another);
    byColor.push(...shares);
    open = open.filter((site) => !shares.some((share) => share.site === site));
  }
  return byColor.length <= mixed.length ? byColor : mixed;
}

function inTurn(pieces: readonly Piece[], sites: readonly Site[], another: () => Site): Share[] {
  const shares: Share[] = [];
  let left = [...pieces];
  const layNext = (site: Site) => {
    const filled = layOn(site, left);
    left = filled.left;
    if (filled.laid.length > 0) shares.push({ site, laid: filled.laid });
    return filled.laid.length > 0;
  };
  for (const site of sites) if (left.length > 0) layNext(site);
  let site = another();
  while (left.length > 0 && layNext(site)) site = another();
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
