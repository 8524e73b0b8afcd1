import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  type Bed,
  type BedPlate,
  BedPlateSchema,
  type KeepOutSchema,
  type MaterialDefault,
  MaterialDefaultSchema,
  type Printer,
  SliceState,
} from "../../../protocol";
import { keptClear } from "../printers/changers";
import type { Quarn } from "../quarn";
import { BRIM } from "../slicer/brim";
import { MODELS, modelNamed, type PrinterModel } from "../slicer/catalog";
import { lineOfPreset } from "../slicer/filaments";
import { materialDefaults } from "./material-defaults";

/** These cut their filament in a corner, where no part may lie. */
const CUTTERS = /^(P1|X1)/;
type KeepOutInit = MessageInitShape<typeof KeepOutSchema>;
const CUTTER: KeepOutInit = { x0: 0, y0: 0, x1: 18, y1: 28 };

/** What a new bed is laid out for while there are no printers. */
const NO_PRINTER = "P1S";

type Aimed = Pick<Bed, "settings" | "target">;

/** The printers a bed may go to. */
function printersFor(quarn: Quarn, { settings, target }: Aimed): Printer[] {
  const ids = new Set(target?.printerIds);
  const model = settings?.model || target?.model;
  return quarn.printers
    .list()
    .filter((printer) => !model || printer.model === model)
    .filter(({ id, broken }) => (ids.size > 0 ? ids.has(id) : model || !broken));
}

/** The printer models a bed is sliced for, in the catalogue's order. */
export function modelsOf(quarn: Quarn, bed: Aimed): PrinterModel[] {
  const named = modelNamed(bed.settings?.model || bed.target?.model || "");
  if (named) return [named];
  const models = new Set(printersFor(quarn, bed).map(({ model }) => model));
  const known = MODELS.filter(({ model }) => models.has(model));
  return known.length > 0 ? known : MODELS.filter(({ model }) => model === NO_PRINTER);
}

export function defaultsOf(quarn: Quarn, { settings }: Bed): MaterialDefault {
  const material = settings?.anyFilament
    ? ""
    : (lineOfPreset(settings?.filament ?? "")?.material ?? "");
  const kept = materialDefaults(quarn).value.find((it) => it.material === material);
  return create(MaterialDefaultSchema, kept ?? { material });
}

/** The plate that every printer the bed may go to has room for. */
export function plateOf(quarn: Quarn, bed: Bed): BedPlate {
  const models = modelsOf(quarn, bed);
  const least = (size: (model: PrinterModel) => number) => Math.min(...models.map(size));
  const brim = bed.settings?.brim ?? defaultsOf(quarn, bed).brim;
  return create(BedPlateSchema, {
    width: least(({ width }) => width),
    depth: least(({ depth }) => depth),
    height: least(({ height }) => height),
    keepOut: keepOutOf(quarn, bed, models),
    models: models.map(({ model }) => model),
    brim: brim ? BRIM : 0,
  });
}

function around(corners: readonly number[][]): KeepOutInit {
  const xs = corners.map(([x = 0]) => x);
  const ys = corners.map(([, y = 0]) => y);
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

/** Where no part may lie on any of the printers. */
function keepOutOf(quarn: Quarn, bed: Aimed, models: PrinterModel[]) {
  const areas = new Map<string, KeepOutInit>();
  if (models.some(({ model }) => CUTTERS.test(model))) areas.set("cutter", CUTTER);
  for (const printer of printersFor(quarn, bed)) {
    const corners = keptClear(quarn, printer).map((corner) => corner.split(/[x,]/).map(Number));
    if (corners.length < 3 || corners.flat().some(Number.isNaN)) continue;
    // Four corners make an area; another number of them is one area with as many.
    const each = corners.length % 4 ? corners.length : 4;
    for (let at = 0; at < corners.length; at += each) {
      const area = around(corners.slice(at, at + each));
      areas.set(JSON.stringify(area), area);
    }
  }
  return [...areas.values()];
}

/** The bed's slice no longer fits it. */
export function outdate(bed: Bed): void {
  const empty = bed.items.length === 0;
  bed.stale = true;
  bed.sliceState = empty ? SliceState.UNSPECIFIED : SliceState.PENDING;
  bed.sliceError = "";
  if (!empty) return;
  bed.sliceId = "";
  bed.summary = undefined;
  bed.variants = [];
}
