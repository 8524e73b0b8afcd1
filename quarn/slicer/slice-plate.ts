import { setImmediate as turn } from "node:timers/promises";
import { create, type MessageInitShape, toBinary } from "@bufbuild/protobuf";
import type { EngineMark, Rectangle } from "../../engine/records";
import {
  type Bed,
  type BedItem,
  type Catalog,
  ReviewGeometrySchema,
  type SliceSummarySchema,
} from "../../protocol";
import { type Drawn, picture } from "../mesh/picture";
import { polygon, raised } from "../mesh/shapes";
import { areaOf, boundsOf, joined, layingOf, type Soup, transformed, volumeOf } from "../mesh/soup";
import { writeColoredStl } from "../mesh/stl";
import { openWorkshop } from "../mesh/workshop";
import { brimAround } from "./brim";
import type { PrinterModel } from "./catalog";
import { type Cut, cutOut } from "./cutting";
import { lineOfPreset } from "./filaments";
import { type Filling, filledWith, fillingOf, processOf } from "./presets";
import { type Reviewed, review, rounded } from "./review";
import { warningsOf } from "./warnings";

interface Plate {
  bed: Bed;
  catalog: Catalog | undefined;
  /** Parts and the volumes in them, by their files. */
  meshes: ReadonlyMap<string, Soup>;
  /** By part. */
  marks: Readonly<Record<string, readonly EngineMark[]>>;
  /** Where filament is cleaned off between two colours. */
  tower: Rectangle | undefined;
}

interface Sliced {
  mesh: Uint8Array;
  picture: Uint8Array;
  /** A ReviewGeometry. */
  review: Uint8Array;
  warning: string;
  /** What it comes to on a printer. */
  summaryFor(printer: PrinterModel): MessageInitShape<typeof SliceSummarySchema>;
}

/** The plastic that a wall is wide, in mm. */
const WALL = 0.42;

/** Heating, levelling and the first moves, in seconds. */
const BEFORE = 360;

/** What the nozzle lays in a second on the slowest printer, in mm³, at the usual layer height. */
const FLOW = 9;

/** In seconds: a layer's own moves, and the change to another colour. */
const EACH_LAYER = 3;
const EACH_CHANGE = 22;

/** So much of a prime tower is plastic. */
const TOWER = 0.12;

interface Printed {
  item: BedItem;
  cut: Cut;
  soup: Soup;
  brim: Soup;
  filling: Filling;
  reviewed: Reviewed;
  /** In mm³, with its brim and supports. */
  plastic: number;
}

/** Slices a bed. Others get their turn between the steps. */
export async function slicePlate(plate: Plate): Promise<Sliced> {
  const { bed, tower } = plate;
  const { settings } = bed;
  const tools = await openWorkshop();
  const parts: Printed[] = [];
  for (const item of bed.items) {
    parts.push(printed(tools, plate, item));
    await turn();
  }

  const line = lineOfPreset(settings?.filament ?? "");
  const material = line?.material ?? "PLA";
  const colorOf = (item: BedItem) => item.color || settings?.color || "";
  const gramsOf = (mm3: number) => (mm3 / 1000) * (line?.density ?? 1.24);
  const colors = new Map<string, { plastic: number; height: number }>();
  for (const { item, soup, plastic } of parts) {
    const one = colors.get(colorOf(item)) ?? { plastic: 0, height: 0 };
    one.plastic += plastic;
    one.height = Math.max(one.height, boundsOf(soup).max[2]);
    colors.set(colorOf(item), one);
  }
  const [, shared = 0] = [...colors.values()].map((one) => one.height).sort((a, b) => b - a);
  // As high as two colours are printed side by side.
  const cleaned = tower && shared > 0 ? boxOver(tower, shared) : new Float32Array();
  for (const one of colors.values()) one.plastic += (volumeOf(cleaned) * TOWER) / colors.size;
  const filaments = [...colors].map(([color, { plastic }]) => ({
    color,
    material,
    grams: rounded(gramsOf(plastic)),
    unused: false,
  }));
  if (settings?.color && !colors.has(settings.color))
    filaments.unshift({ color: settings.color, material, grams: 0, unused: true });

  const { layer } = fillingOf(bed);
  const layersIn = ({ soup, filling }: Printed) =>
    // Heights are rounded to 32 bits in a mesh.
    Math.ceil(boundsOf(soup).max[2] / filling.layer - 0.001);
  const layers = Math.max(1, ...parts.map(layersIn));
  const printing = parts.reduce(
    (sum, { plastic, filling }) => sum + plastic / (FLOW * (filling.layer / 0.2) ** 0.8),
    layers * EACH_LAYER + Math.floor(shared / layer) * EACH_CHANGE,
  );

  // The others are drawn in the colour of the plate, which may be any.
  const inColors = parts.map(({ item, soup, brim }) => ({
    soup: joined([soup, brim]),
    color: item.color,
  }));
  const drawn = parts.map(({ item, soup }): Drawn => ({ soup, color: colorOf(item) }));
  const findings = parts.flatMap(({ reviewed }) => reviewed.findings);
  return {
    mesh: writeColoredStl([...inColors, { soup: cleaned, color: "" }]),
    picture: await picture(drawn),
    review: toBinary(
      ReviewGeometrySchema,
      create(ReviewGeometrySchema, {
        supports: parts.flatMap(({ reviewed }) => reviewed.lines.map((points) => ({ points }))),
        findings: findings.map(({ cellMm, cells }) => ({ cellMm, cells })),
      }),
    ),
    warning: warningsOf(plate, material, parts).join(" "),
    summaryFor: (printer) => ({
      model: printer.model,
      process: `${processOf(bed)} @BBL ${printer.model}`,
      material,
      // Where some parts may have any colour, the plate has none.
      color: settings?.color || (colors.has("") ? "" : (filaments[0]?.color ?? "")),
      grams: rounded(filaments.reduce((sum, { grams }) => sum + grams, 0)),
      estimateSeconds: Math.round(BEFORE + printing / printer.pace),
      review: {
        supportsRead: true,
        itemSupports: parts
          .filter(({ reviewed }) => reviewed.lines.length > 0)
          .map(({ item }) => ({ objectId: item.id, name: item.name })),
        findings: findings.map(({ cellMm: _, cells: __, ...finding }) => finding),
      },
      parts: partsOf(bed.items),
      filaments,
      layers,
    }),
  };
}

const boxOver = ({ x0, y0, x1, y1 }: Rectangle, height: number): Soup =>
  raised(
    polygon([
      [x0, y0],
      [x1, y0],
      [x1, y1],
      [x0, y1],
    ]),
    height,
  );

function printed(
  tools: Awaited<ReturnType<typeof openWorkshop>>,
  { bed, catalog, meshes, marks }: Plate,
  item: BedItem,
): Printed {
  const part = meshes.get(item.previewSha256) ?? new Float32Array();
  const laying = layingOf(part, item.rotation, item.placement);
  const cut = cutOut(tools, item, meshes, part, marks[item.id] ?? []);
  const soup = transformed(cut.whole, laying);
  const volumes = item.volumes.flatMap(({ kind, meshSha256 }) => {
    const mesh = meshes.get(meshSha256);
    return mesh ? { kind, soup: transformed(mesh, laying) } : [];
  });
  const body = transformed(cut.body, laying);
  const reviewed = review({ catalog, bed, item }, body, cut.origins, volumes);
  const brim = brimAround(tools, bed, soup);
  const filling = filledWith(item.overrides, fillingOf(bed));
  const plastic = plasticIn(cut, filling) + volumeOf(brim) + reviewed.supportVolume;
  return { item, cut, soup, brim, filling, reviewed, plastic };
}

/** What the walls and the infill of a part take, in mm³. */
function plasticIn({ whole, modified }: Cut, filling: Filling): number {
  const [volume, area] = [volumeOf(whole), areaOf(whole)];
  const filled = ({ walls, infill }: Filling, share: number) => {
    const skin = Math.min(volume, area * walls * WALL);
    return share * (skin + (volume - skin) * infill);
  };
  const left = Math.max(0, 1 - modified.reduce((sum, { share }) => sum + share, 0));
  return modified.reduce(
    (sum, { volume: { settings }, share }) => sum + filled(filledWith(settings, filling), share),
    filled(filling, left),
  );
}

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
