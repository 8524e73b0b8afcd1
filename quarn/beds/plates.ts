import { create } from "@bufbuild/protobuf";
import type { Rectangle } from "../../engine/records";
import {
  type Bed,
  type BedItem,
  type BedPlate,
  BedPlateSchema,
  type MaterialDefault,
  MaterialDefaultSchema,
  SliceState,
} from "../../protocol";
import { keptClear } from "../printers/changers";
import type { Quarn } from "../quarn";
import { BRIM } from "../slicer/brim";
import { MODELS, modelNamed, type PrinterModel } from "../slicer/catalog";
import { lineOfPreset } from "../slicer/filaments";
import { materialDefaults } from "./material-defaults";
import { turnedBox } from "./turned-box";

/** These cut their filament in a corner, where no part may lie. */
const CUTTERS = /^(P1|X1)/;
const CUTTER: Rectangle = { x0: 0, y0: 0, x1: 18, y1: 28 };

/** What a new bed is laid out for while there are no printers. */
const NO_PRINTER = "P1S";

type Aimed = Pick<Bed, "settings" | "target">;

/** What a printer has for beds. */
export interface Offer {
  id: string;
  model: string;
  isBroken: boolean;
  /** What its plate changer needs kept clear. */
  keepOut: Rectangle[];
}

export const offersOf = (quarn: Quarn): Offer[] =>
  quarn.printers.list().map((printer) => {
    const { id, model, broken } = printer;
    return { id, model, isBroken: Boolean(broken), keepOut: areasIn(keptClear(quarn, printer)) };
  });

/** What a bed has on the printers of a model. */
export interface Room extends PrinterModel {
  /** Where no part may lie on one of them. */
  keepOut: Rectangle[];
}

/** The rooms of the printer models a bed is sliced for, in the catalogue's order. */
export function roomsIn(offers: readonly Offer[], { settings, target }: Aimed): Room[] {
  const ids = new Set(target?.printerIds);
  const wanted = settings?.model || target?.model;
  const isMeant = ({ id, model }: Offer) =>
    (!wanted || model === wanted) && (ids.size === 0 || ids.has(id));
  const meant = offers.filter(isMeant);
  const named = modelNamed(wanted ?? "");
  const whole = meant.filter(({ isBroken }) => ids.size > 0 || !isBroken);
  // Where all are broken, beds wait for them to be mended.
  const models = new Set((whole.length > 0 ? whole : meant).map(({ model }) => model));
  const known = named ? [named] : MODELS.filter(({ model }) => models.has(model));
  const usual = MODELS.filter(({ model }) => model === NO_PRINTER);
  return (known.length > 0 ? known : usual).map((one) => {
    const own = meant.filter(({ model }) => model === one.model).flatMap(({ keepOut }) => keepOut);
    return { ...one, keepOut: each(CUTTERS.test(one.model) ? [CUTTER, ...own] : own) };
  });
}

export const roomsOf = (quarn: Quarn, bed: Aimed): Room[] => roomsIn(offersOf(quarn), bed);

export function defaultsOf(quarn: Quarn, { settings }: Bed): MaterialDefault {
  const material = settings?.anyFilament
    ? ""
    : (lineOfPreset(settings?.filament ?? "")?.material ?? "");
  const kept = materialDefaults(quarn).value.find((it) => it.material === material);
  return create(MaterialDefaultSchema, kept ?? { material });
}

/**
 * The plate that a bed is laid out on: what its printers have in common, but for those too small for
 * one of its parts, or for the plate on which its parts lie already.
 */
export function plateOf(quarn: Quarn, bed: Bed, rooms = roomsOf(quarn, bed)): BedPlate {
  const { width = 0, depth = 0 } = (bed.items.length > 0 && bed.plate) || {};
  const large = rooms.filter((room) => bed.items.every(fitsIn(room)));
  const alike = large.filter((room) => room.width >= width && room.depth >= depth);
  const shared = [alike, large, rooms].find(({ length }) => length > 0) ?? rooms;
  const least = (size: (room: Room) => number) => Math.min(...shared.map(size));
  const brim = bed.settings?.brim ?? defaultsOf(quarn, bed).brim;
  return create(BedPlateSchema, {
    width: least(({ width }) => width),
    depth: least(({ depth }) => depth),
    height: least(({ height }) => height),
    keepOut: each(shared.flatMap(({ keepOut }) => keepOut)),
    models: shared.map(({ model }) => model),
    brim: brim ? BRIM : 0,
  });
}

/** Whether a part has room somewhere on a plate, lying straight or turned by a quarter. */
const fitsIn =
  ({ width, depth, height }: Room) =>
  (item: BedItem) => {
    const { x, y, z } = turnedBox(item);
    const isOn = (x: number, y: number) => x <= width && y <= depth;
    return z <= height && (isOn(x, y) || isOn(y, x));
  };

const each = (areas: readonly Rectangle[]): Rectangle[] => [
  ...new Map(areas.map((area) => [JSON.stringify(area), area])).values(),
];

function around(corners: readonly number[][]): Rectangle {
  const xs = corners.map(([x = 0]) => x);
  const ys = corners.map(([, y = 0]) => y);
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

/** The areas between corners such as "18x28". */
function areasIn(values: readonly string[]): Rectangle[] {
  const corners = values.map((corner) => corner.split(/[x,]/).map(Number));
  if (corners.length < 3 || corners.flat().some(Number.isNaN)) return [];
  // Four corners make an area; another number of them is one area with as many.
  const size = corners.length % 4 ? corners.length : 4;
  const starts = corners.map((_, at) => at).filter((at) => at % size === 0);
  return starts.map((at) => around(corners.slice(at, at + size)));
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
