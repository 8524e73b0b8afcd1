import { facesOf } from "../../geometry/faces";
import { type Facets, overhangs as hangingOf } from "../../geometry/overhangs";
import { crossOf, type Soup } from "./soup";

/** Squares over the plate: cell (i, j) is number j · nx + i. */
export type Grid = { x0: number; y0: number; side: number; nx: number; ny: number };

/** A spot of a face that hangs over the air: its height there and that of what lies below. */
export type Hanging = { cell: number; z: number; floor: number };

/** Hanging faces that touch one another, and their area in mm². */
export type Place = { spots: Hanging[]; minZ: number; area: number };

const SMALLEST_CELL = 1;
const MOST_CELLS = 12_000;

/** Just off a cell's middle, so that the point looked at lies on no edge between two triangles. */
const ASIDE = 0.50137;

/** Smaller places, in mm², bridge themselves. */
const SMALLEST_PLACE = 6;

/** Heights in one cell closer than this are one. */
const SAME = 0.05;

/** What is told of the triangles of a part as it lies on its plate. */
export const facetsOf = (soup: Soup): Facets => ({
  triangles: soup.length / 9,
  ...facesOf(soup),
});

/** The triangles of a part, as it lies on its plate, that the slicer would leave in the air. */
export const overhangs = (soup: Soup, threshold: number): number[] =>
  hangingOf(facetsOf(soup), LYING, 0, threshold);

/** It is turned already. */
export const LYING = { x: 0, y: 0, z: 0, w: 1 };

export function middleOf(soup: Soup, at: number): [number, number, number] {
  const mean = (i: number) =>
    ((soup[at + i] as number) + (soup[at + 3 + i] as number) + (soup[at + 6 + i] as number)) / 3;
  return [mean(0), mean(1), mean(2)];
}

/**
 * The places where the given triangles hang, with what lies under each of their spots; only spots
 * that `counts` says are looked at.
 */
export function placesOf(
  soup: Soup,
  triangles: readonly number[],
  counts: (triangle: number, x: number, y: number, z: number) => boolean = () => true,
): { grid: Grid; places: Place[] } {
  const grid = gridOver(soup, triangles);
  const heights = new Map<number, number[]>();
  const add = (triangle: number, cell: number, z: number) => {
    if (!counts(triangle, ...cellMiddle(grid, cell), z)) return;
    const list = heights.get(cell);
    if (!list) heights.set(cell, [z]);
    else if (list.every((other) => Math.abs(other - z) >= grid.side)) list.push(z);
  };
  for (const t of triangles) {
    scan(soup, t * 9, grid, (cell, z) => add(t, cell, z));
    // A thin triangle may lie between the middles of the cells.
    const [x, y, z] = middleOf(soup, t * 9);
    add(t, cellAt(grid, x, y), z);
  }
  const surfaces = surfacesOver(soup, grid);
  const spots = [...heights].flatMap(([cell, list]) => {
    const here = surfaces.get(cell) ?? [];
    return list
      .filter((z) => !inAnotherSolid(here, z))
      .map((z) => ({ cell, z, floor: floorUnder(here, z) }));
  });
  return { grid, places: touching(spots, grid) };
}

export function cellMiddle(grid: Grid, cell: number): [number, number] {
  const i = cell % grid.nx;
  return [grid.x0 + (i + 0.5) * grid.side, grid.y0 + ((cell - i) / grid.nx + 0.5) * grid.side];
}

function gridOver(soup: Soup, triangles: readonly number[]): Grid {
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const t of triangles) {
    for (let at = t * 9; at < t * 9 + 9; at += 3) {
      x0 = Math.min(x0, soup[at] as number);
      x1 = Math.max(x1, soup[at] as number);
      y0 = Math.min(y0, soup[at + 1] as number);
      y1 = Math.max(y1, soup[at + 1] as number);
    }
  }
  if (x0 > x1) return { x0: 0, y0: 0, side: SMALLEST_CELL, nx: 1, ny: 1 };
  const side = Math.max(SMALLEST_CELL, Math.sqrt(((x1 - x0) * (y1 - y0)) / MOST_CELLS));
  const cells = (length: number) => Math.max(1, Math.ceil(length / side));
  return { x0, y0, side, nx: cells(x1 - x0), ny: cells(y1 - y0) };
}

function cellAt({ x0, y0, side, nx, ny }: Grid, x: number, y: number): number {
  const i = Math.min(nx - 1, Math.max(0, Math.floor((x - x0) / side)));
  const j = Math.min(ny - 1, Math.max(0, Math.floor((y - y0) / side)));
  return j * nx + i;
}

/** Visits each cell whose middle lies over the triangle, with the triangle's height there. */
function scan(soup: Soup, at: number, grid: Grid, visit: (cell: number, z: number) => void) {
  const [ax, ay, az] = [soup[at] as number, soup[at + 1] as number, soup[at + 2] as number];
  const [bx, by, bz] = [soup[at + 3] as number, soup[at + 4] as number, soup[at + 5] as number];
  const [cx, cy, cz] = [soup[at + 6] as number, soup[at + 7] as number, soup[at + 8] as number];
  const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
  if (Math.abs(area) < 1e-9) return;
  const first = (least: number, start: number) =>
    Math.max(0, Math.floor((least - start) / grid.side - 0.5));
  const last = (most: number, start: number, count: number) =>
    Math.min(count - 1, Math.ceil((most - start) / grid.side - 0.5));
  const iEnd = last(Math.max(ax, bx, cx), grid.x0, grid.nx);
  const jEnd = last(Math.max(ay, by, cy), grid.y0, grid.ny);
  for (let j = first(Math.min(ay, by, cy), grid.y0); j <= jEnd; j++) {
    for (let i = first(Math.min(ax, bx, cx), grid.x0); i <= iEnd; i++) {
      const x = grid.x0 + (i + ASIDE) * grid.side;
      const y = grid.y0 + (j + ASIDE * ASIDE * 2) * grid.side;
      const a = ((bx - x) * (cy - y) - (cx - x) * (by - y)) / area;
      const b = ((cx - x) * (ay - y) - (ax - x) * (cy - y)) / area;
      const c = 1 - a - b;
      if (Math.min(a, b, c) >= -1e-6) visit(j * grid.nx + i, a * az + b * bz + c * cz);
    }
  }
}

type Surface = { z: number; up: boolean };

function surfacesOver(soup: Soup, grid: Grid): Map<number, Surface[]> {
  const surfaces = new Map<number, Surface[]>();
  const normal = new Float64Array(3);
  for (let at = 0; at < soup.length; at += 9) {
    crossOf(soup, at, normal);
    const up = (normal[2] as number) > 0;
    scan(soup, at, grid, (cell, z) => {
      const list = surfaces.get(cell);
      if (list) list.push({ z, up });
      else surfaces.set(cell, [{ z, up }]);
    });
  }
  return surfaces;
}

const floorUnder = (surfaces: readonly Surface[], z: number) =>
  surfaces.reduce((floor, it) => (it.up && it.z < z - SAME && it.z > floor ? it.z : floor), 0);

/** Parts are often made of solids pushed into one another: such a face hangs over no air. */
const inAnotherSolid = (surfaces: readonly Surface[], z: number) =>
  surfaces.reduce((depth, it) => depth + (it.z < z - SAME ? 0 : it.up ? 1 : -1), 0) > 0;

function touching(spots: readonly Hanging[], grid: Grid): Place[] {
  const byCell = new Map<number, Hanging[]>();
  for (const spot of spots) byCell.set(spot.cell, [...(byCell.get(spot.cell) ?? []), spot]);
  const placeOf = new Map<Hanging, Place>();
  const near = ({ cell, z }: Hanging) => {
    const i = cell % grid.nx;
    const beside = [-1, 0, 1].flatMap((dj) =>
      [-1, 0, 1]
        .filter((di) => i + di >= 0 && i + di < grid.nx)
        .map((di) => cell + di + dj * grid.nx),
    );
    return beside
      .flatMap((other) => byCell.get(other) ?? [])
      .filter((other) => Math.abs(other.z - z) <= 1.5 * grid.side);
  };
  const places: Place[] = [];
  for (const start of spots) {
    if (placeOf.has(start)) continue;
    const place: Place = { spots: [], minZ: Infinity, area: 0 };
    places.push(place);
    placeOf.set(start, place);
    const open = [start];
    for (let spot = open.pop(); spot; spot = open.pop()) {
      place.spots.push(spot);
      place.minZ = Math.min(place.minZ, spot.z);
      for (const next of near(spot)) {
        if (placeOf.has(next)) continue;
        placeOf.set(next, place);
        open.push(next);
      }
    }
  }
  return places.filter((place) => {
    place.area = place.spots.length * grid.side ** 2;
    return place.area >= SMALLEST_PLACE;
  });
}
