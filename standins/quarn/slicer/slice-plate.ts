/*
 * Works out what a bed comes to in print, by estimate rather than by real toolpaths for the parts.
 * Each part's shape is turned and moved to its place, its overhangs are sorted into those that
 * supports hold and those left open, and its plastic is derived from surface, walls and infill.
 * All that no printer has a say in is done once, up front. The returned summaryFor then checks the
 * fit and adds the time for one printer, so it can be called for several.
 */
import { setImmediate as turn } from "node:timers/promises";
import { create, type MessageInitShape, toBinary } from "@bufbuild/protobuf";
import {
  type Bed,
  type BedItem,
  ReviewGeometrySchema,
  type SliceSummarySchema,
  Supports,
} from "../../../protocol";
import { cellMiddle, middleOf, overhangs, type Place, placesOf } from "../mesh/overhangs";
import { type Drawn, picture } from "../mesh/picture";
import { areaOf, boundsOf, joined, laid, type Soup, volumeOf } from "../mesh/soup";
import { writeStl } from "../mesh/stl";
import type { PrinterModel } from "./catalog";
import { USUAL_PROCESS } from "./catalog";
import { lineOfPreset, withoutPrinter } from "./filaments";
import { supportLines, supportVolume, type Toolpath } from "./supports";

/**
 * Mesh, picture and review hold for all printers alike; only summaryFor looks at one.
 */
export type Sliced = {
  mesh: Uint8Array;
  picture: Uint8Array;
  /** A ReviewGeometry. */
  review: Uint8Array;
  /** What it comes to on a printer; fails with a sentence when it cannot be printed there. */
  summaryFor(printer: PrinterModel): MessageInitShape<typeof SliceSummarySchema>;
};

const USUAL_ANGLE = 30;
/**
 * Zero walls or zero infill count as not set and give these.
 */
const USUAL_WALLS = 2;
const USUAL_INFILL = 15;
/**
 * Width of one wall in mm: 2 walls make a shell of 0.84 mm.
 */
const WALL = 0.42;

/** Heating, levelling and the first moves, in seconds. */
const BEFORE = 360;

/** What the nozzle lays in a second on the slowest printer, in mm³, at the usual layer height. */
const FLOW = 9;

/** A slack for parts that touch the edge of the plate. */
const EDGE = 0.01;

type Lying = { item: BedItem; soup: Soup };

/**
 * Slices a bed; fails with a sentence when the slicer could not. Others get their turn between the
 * steps.
 */
export async function slicePlate(bed: Bed, shapeOf: (item: BedItem) => Soup): Promise<Sliced> {
  const lying = bed.items.map((item) => {
    // Nothing below can work without a place, so this stops the slice before any shape is
    // measured.
    if (!item.placement) throw new Error(`${item.name} has no place on the plate yet`);
    return { item, soup: laid(shapeOf(item), item.rotation, item.placement) };
  });

  const { settings } = bed;
  const process = withoutPrinter(settings?.process || USUAL_PROCESS);
  // The layer height is the number that the process name begins with; a name that begins with none
  // gives 0.2.
  const layer = Number.parseFloat(process) || 0.2;
  const line = lineOfPreset(settings?.filament ?? "");
  const material = line?.material ?? "PLA";
  const reviewed: Reviewed[] = [];
  for (const part of lying) {
    reviewed.push(review(part, bed));
    await turn();
  }
  const shell = (settings?.walls || USUAL_WALLS) * WALL;
  const infill = (settings?.infillPercent || USUAL_INFILL) / 100;
  // The shell is solid and only the rest is thinned by the infill. A cube of 20 mm has 2400 mm² of
  // surface, so 2016 mm³ of its 8000 are skin at 0.84 mm; 15 % of the other 5984 adds 897.6, which
  // makes 2913.6 mm³. The cap at the volume keeps a thin part from weighing more than a solid one.
  const used = lying.map(({ soup }, i) => {
    const volume = volumeOf(soup);
    const skin = Math.min(volume, areaOf(soup) * shell);
    return skin + (volume - skin) * infill + (reviewed[i]?.supportVolume ?? 0);
  });
  const height = Math.max(...lying.map(({ soup }) => boundsOf(soup).max[2]));
  const volume = used.reduce((sum, one) => sum + one, 0);
  // Thicker layers lay more in a second, but less than in proportion: 9 mm³ at 0.2 mm, about 5.2
  // at 0.1 mm.
  const flow = FLOW * (layer / 0.2) ** 0.8;
  const layers = Math.ceil(height / layer);

  const colorOf = (item: BedItem) => item.color || settings?.color || "";
  // Density is in g/cm³, hence the division: 2913.6 mm³ at 1.24 weigh 3.61 g.
  const gramsOf = (mm3: number) => (mm3 / 1000) * (line?.density ?? 1.24);
  // Keyed by colour, so parts of one colour share a filament.
  const weights = new Map<string, number>();
  lying.forEach(({ item }, i) => {
    weights.set(colorOf(item), (weights.get(colorOf(item)) ?? 0) + gramsOf(used[i] as number));
  });
  const filaments = [...weights].map(([color, grams]) => ({
    color,
    material,
    grams: rounded(grams),
    unused: false,
  }));
  // The bed's own colour stays listed, first and with no weight, even when each part has another.
  if (settings?.color && !weights.has(settings.color)) {
    filaments.unshift({ color: settings.color, material, grams: 0, unused: true });
  }

  await turn();
  const mesh = writeStl(joined(lying.map(({ soup }) => soup)));
  await turn();
  const drawn = lying.map(({ item, soup }): Drawn => ({ soup, color: colorOf(item) }));
  const findings = reviewed.flatMap((part) => part.findings);
  const withSupports = reviewed.filter((part) => part.lines.length > 0);
  // Summary and geometry are made from the same findings in the same order, so an entry of one
  // belongs to the entry of the other at the same index.
  return {
    mesh,
    picture: await picture(drawn),
    review: toBinary(
      ReviewGeometrySchema,
      create(ReviewGeometrySchema, {
        supports: reviewed.flatMap((part) => part.lines.map((points) => ({ points }))),
        findings: findings.map(({ cellMm, cells }) => ({ cellMm, cells })),
      }),
    ),
    summaryFor: (printer) => {
      // The fit is checked here and not earlier because the size of the plate depends on the
      // printer.
      for (const { item, soup } of lying) checkFits(item.name, soup, printer);
      // Only the laying and the 3 seconds a layer are divided by the pace, not the preparation. At
      // pace 1, 2913.6 mm³ in 100 layers of 0.2 mm take 360 + 323.7 + 300, so 984 seconds.
      return {
        model: printer.model,
        process: `${process} @BBL ${printer.model}`,
        material,
        color: settings?.color || filaments.find((one) => !one.unused)?.color || "",
        grams: rounded(gramsOf(volume)),
        estimateSeconds: Math.round(BEFORE + (volume / flow + layers * 3) / printer.pace),
        review: {
          supportsRead: true,
          itemSupports: withSupports.map(({ item }) => ({ objectId: item.id, name: item.name })),
          findings: findings.map(({ cellMm: _, cells: __, ...finding }) => finding),
        },
        parts: partsOf(bed.items),
        filaments,
      };
    },
  };
}

const rounded = (value: number) => Math.round(value * 100) / 100;

/**
 * The slack holds for the sides only: on a plate 200 mm wide a part may reach to 200.01, but none
 * may be higher than the printer's height.
 */
function checkFits(name: string, soup: Soup, { model, width, depth, height }: PrinterModel) {
  const { min, max } = boundsOf(soup);
  const out = min[0] < -EDGE || min[1] < -EDGE || max[0] > width + EDGE || max[1] > depth + EDGE;
  if (out) throw new Error(`${name} reaches over the edge of the plate of the ${model}`);
  if (max[2] > height) throw new Error(`${name} is too tall for the ${model}`);
}

/**
 * Items of the same revision and name are copies of one part, which takes its marks from the first
 * of them.
 */
function partsOf(items: readonly BedItem[]) {
  const parts = new Map<
    string,
    { name: string; copies: number; versionMark: string; codeMark: string }
  >();
  for (const { revisionId, name, registration } of items) {
    const part = parts.get(revisionId + name);
    if (part) part.copies += 1;
    else {
      const { versionMark = "", codeMark = "" } = registration ?? {};
      parts.set(revisionId + name, { name, copies: 1, versionMark, codeMark });
    }
  }
  return [...parts.values()];
}

type Finding = {
  objectId: string;
  name: string;
  minZMm: number;
  areaMm2: number;
  count: number;
  cellMm: number;
  cells: number[];
};

type Reviewed = { item: BedItem; findings: Finding[]; lines: Toolpath[]; supportVolume: number };

/** What of a part hangs in the air, and the supports made under the rest. */
function review({ item, soup }: Lying, bed: Bed): Reviewed {
  const { settings } = bed;
  const kind = item.supports || settings?.supports || Supports.OFF;
  const tree = kind === Supports.TREE;
  const paint = item.supportPaint;
  // The wish for marked places only has no effect while nothing is marked.
  const automatic = (tree || kind === Supports.NORMAL) && !(item.supportsOnlyMarked && paint);
  const angle = angleIn(item.overrides) ?? angleIn(settings?.overrides) ?? USUAL_ANGLE;
  const hanging = overhangs(soup, angle);
  const held = new Set(automatic ? hanging : []);
  for (const triangle of hanging) {
    // A triangle is nine numbers in the soup, three corners of three, so times nine leads to its
    // first.
    const low = paint && middleOf(soup, triangle * 9)[2] <= paint.belowMm;
    if (low || paint?.faces.length) held.add(triangle);
  }
  // Triangles marked by hand are held even where they do not hang; numbers beyond the mesh are
  // passed over.
  for (const triangle of paint?.triangles ?? []) {
    if (triangle >= 0 && triangle < soup.length / 9) held.add(triangle);
  }
  // Comes last, so that a blocked triangle stays without support whatever else chose it.
  for (const triangle of paint?.blocked ?? []) held.delete(triangle);
  const under = placesOf(soup, [...held]);
  const open = placesOf(
    soup,
    hanging.filter((triangle) => !held.has(triangle)),
  );
  // Open places at about the same height become one finding: 4.6 and 5.3 mm both round to 5, which
  // gives a count of 2 and a lowest point of 4.6.
  const byHeight = new Map<number, Place[]>();
  for (const place of open.places) {
    const height = Math.round(place.minZ);
    byHeight.set(height, [...(byHeight.get(height) ?? []), place]);
  }
  return {
    item,
    findings: [...byHeight.values()].map((places) => ({
      objectId: item.id,
      name: item.name,
      minZMm: rounded(Math.min(...places.map(({ minZ }) => minZ))),
      areaMm2: rounded(places.reduce((sum, { area }) => sum + area, 0)),
      count: places.length,
      cellMm: open.grid.side,
      cells: cellsOf(places, (cell) => cellMiddle(open.grid, cell)),
    })),
    lines: supportLines(under.grid, under.places, tree),
    supportVolume: supportVolume(under.grid, under.places, tree),
  };
}

/**
 * A flat list with three numbers a cell: the two of its middle, then its height.
 */
const cellsOf = (places: readonly Place[], middle: (cell: number) => [number, number]) =>
  places.flatMap(({ spots }) => spots.flatMap(({ cell, z }) => [...middle(cell), z]));

/**
 * Gives undefined for an angle that is missing, no number or outside 1 to 90, so that the caller
 * goes on to the next source.
 */
function angleIn(overrides: Record<string, string> | undefined): number | undefined {
  const angle = Number(overrides?.support_threshold_angle || Number.NaN);
  return angle >= 1 && angle <= 90 ? angle : undefined;
}
