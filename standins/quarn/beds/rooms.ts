/*
 * Finds new places on the plate for changed parts that no longer fit where they lie. Parts are
 * treated as upright rectangles seen from above. The areas to keep out of and the unchanged parts
 * are taken first; then the changed parts claim room one by one, each where it was if possible and
 * otherwise at the first free spot.
 */
import type { Bed, BedItem } from "../../../protocol";
import { boundsOf, laid, type Soup } from "../mesh/soup";

type Area = { x0: number; y0: number; x1: number; y1: number };

/**
 * Kept only around parts that are moved; one that stays may touch its neighbours.
 */
const GAP = 3;
const STEP = 4;

/**
 * Edges that just touch do not meet. With a gap of 3, an area ending at 10 meets one starting at
 * 12 but not one starting at 13.
 */
const meet = (a: Area, b: Area, gap = 0) =>
  a.x0 < b.x1 + gap && b.x0 < a.x1 + gap && a.y0 < b.y1 + gap && b.y0 < a.y1 + gap;

function areaOf({ rotation, placement }: BedItem, soup: Soup): Area {
  const { min, max } = boundsOf(laid(soup, rotation, placement));
  return { x0: min[0], y0: min[1], x1: max[0], y1: max[1] };
}

/**
 * The items as they lie, but those of `changed` that no longer fit where they were in a place of
 * their own; none when there is no room left for one of them.
 */
export function withRoom(
  { items, plate }: Pick<Bed, "items" | "plate">,
  changed: ReadonlySet<string>,
  shapeOf: (item: BedItem) => Soup,
): { items: BedItem[]; replaced: number } | undefined {
  // Without a plate the size is 0 by 0, so a changed part finds no room.
  const { width = 0, depth = 0, keepOut = [] } = plate ?? {};
  const isOn = ({ x0, y0, x1, y1 }: Area) => x0 >= 0 && y0 >= 0 && x1 <= width && y1 <= depth;
  // Parts without a placement take no room and are returned as they are.
  const placed = items.filter((item) => item.placement && !changed.has(item.id));
  const taken = [...keepOut, ...placed.map((item) => areaOf(item, shapeOf(item)))];
  const moved = new Map<string, BedItem>();
  for (const item of items) {
    const { placement } = item;
    if (!placement || !changed.has(item.id)) continue;
    const area = areaOf(item, shapeOf(item));
    let spot: Area | undefined = area;
    if (!isOn(area) || taken.some((other) => meet(area, other))) {
      const size = { x: area.x1 - area.x0, y: area.y1 - area.y0 };
      spot = freeSpot(size, { width, depth }, taken);
      if (!spot) return undefined;
      // A copy is made, so the item passed in stays as it was, and its yaw is kept.
      moved.set(item.id, { ...item, placement: { ...placement, x: spot.x0, y: spot.y0 } });
    }
    // Later changed parts must avoid this one, whether it moved or not.
    taken.push(spot);
  }
  return { items: items.map((item) => moved.get(item.id) ?? item), replaced: moved.size };
}

/**
 * Scans along x first, then y. On a width of 256, a part 250 wide is tried at 0 and 4 only.
 */
function freeSpot(
  size: { x: number; y: number },
  plate: { width: number; depth: number },
  taken: readonly Area[],
): Area | undefined {
  for (let y0 = 0; y0 + size.y <= plate.depth; y0 += STEP) {
    for (let x0 = 0; x0 + size.x <= plate.width; x0 += STEP) {
      const area = { x0, y0, x1: x0 + size.x, y1: y0 + size.y };
      if (!taken.some((other) => meet(area, other, GAP))) return area;
    }
  }
  return undefined;
}
