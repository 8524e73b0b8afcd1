/*
 * Works out where a laid part needs supports and splits the result in two: places that are held,
 * which become support lines and a volume, and places that hang free, which become findings
 * grouped by height. Both sides use the same test of a spot, one of them negated, so that they
 * cannot disagree about it.
 */
import { heldTriangles } from "../../geometry/held-triangles";
import { type Bed, type BedItem, type Catalog, VolumeKind } from "../../protocol";
import { kindOf, thresholdFor } from "../../rules/support-kinds";
import { cellMiddle, facetsOf, LYING, overhangs, type Place, placesOf } from "../mesh/overhangs";
import { isInside, type Soup } from "../mesh/soup";
import { supportLines, supportVolume, type Toolpath } from "./supports";

/**
 * The cells and their size go into the review geometry and the rest into the summary, as two lists
 * in the same order, so an entry's index links them.
 */
type Finding = {
  objectId: string;
  name: string;
  minZMm: number;
  areaMm2: number;
  count: number;
  cellMm: number;
  cells: number[];
};

export type Reviewed = { findings: Finding[]; lines: Toolpath[]; supportVolume: number };

/** In mm: supports are asked for just below the face that they hold. */
const BELOW = 0.1;

/**
 * What of a part hangs in the air, and the supports made under the rest. `origins` tells which of the
 * part's own triangles those of its body are, if they are not the same; `volumes` lie as it does.
 */
export function review(
  { catalog, bed, item }: { catalog: Catalog | undefined; bed: Bed; item: BedItem },
  body: Soup,
  origins: ArrayLike<number>,
  volumes: readonly { kind: VolumeKind; soup: Soup }[],
): Reviewed {
  const kind = kindOf(item, bed);
  const threshold = thresholdFor(catalog, bed, item);
  // No origins means that the body is the part itself and its indexes hold. Otherwise one painted
  // triangle may have become several: with origins [4, 4, -1, 7], paint on 4 gives triangles 0 and
  // 1.
  const painted = (triangles: readonly number[] = []) => {
    if (origins.length === 0) return triangles;
    const wanted = new Set(triangles);
    return Array.from(origins).flatMap((origin, triangle) => (wanted.has(origin) ? triangle : []));
  };
  const want = {
    ...kind,
    threshold,
    added: painted(item.supportPaint?.triangles),
    removed: painted(item.supportPaint?.blocked),
  };
  const held = new Set(heldTriangles({ part: facetsOf(body), turn: LYING, lowest: 0, want }));
  const hanging = overhangs(body, threshold);
  const inOne = (of: VolumeKind) => {
    const soups = volumes.filter(({ kind }) => kind === of).map(({ soup }) => soup);
    return (x: number, y: number, z: number) =>
      soups.some((soup) => isInside(soup, x, y, z - BELOW));
  };
  const [enforced, blocked] = [VolumeKind.SUPPORT_ENFORCER, VolumeKind.SUPPORT_BLOCKER].map(inOne);
  // An enforcer wins over a blocker, and a blocker wins over the held triangles.
  const isHeld = (triangle: number, x: number, y: number, z: number) =>
    enforced?.(x, y, z) || (held.has(triangle) && !blocked?.(x, y, z)) || false;

  // Hanging triangles are included even when not held, because an enforcer may still hold spots on
  // them.
  const under = placesOf(body, [...new Set([...held, ...hanging])], isHeld);
  const open = placesOf(body, hanging, (...spot) => !isHeld(...spot));
  // Places are grouped by whole millimetres: those at 9.6 and 10.4 share the key 10, and their
  // finding reports the lowest, 9.6.
  const byHeight = new Map<number, Place[]>();
  for (const place of open.places) {
    const height = Math.round(place.minZ);
    byHeight.set(height, [...(byHeight.get(height) ?? []), place]);
  }
  return {
    findings: [...byHeight.values()].map((places) => ({
      objectId: item.id,
      name: item.name,
      minZMm: rounded(Math.min(...places.map(({ minZ }) => minZ))),
      areaMm2: rounded(places.reduce((sum, { area }) => sum + area, 0)),
      count: places.length,
      cellMm: open.grid.side,
      cells: cellsOf(places, (cell) => cellMiddle(open.grid, cell)),
    })),
    lines: supportLines(under.grid, under.places, kind.style),
    supportVolume: supportVolume(under.grid, under.places, kind.style),
  };
}

export const rounded = (value: number) => Math.round(value * 100) / 100;

/**
 * Flat triples of x, y and z, so three numbers for each spot.
 */
const cellsOf = (places: readonly Place[], middle: (cell: number) => [number, number]) =>
  places.flatMap(({ spots }) => spots.flatMap(({ cell, z }) => [...middle(cell), z]));
