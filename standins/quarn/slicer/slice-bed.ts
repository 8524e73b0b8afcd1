import type { MessageInitShape } from "@bufbuild/protobuf";
import type { EngineMark } from "../../../engine/records";
import type { Bed, Catalog, Placement, SliceSummarySchema } from "../../../protocol";
import { checked, type Files, laidOut, marksOn, meshesOf } from "../beds/laying";
import { readStl } from "../mesh/stl";
import type { PrinterModel } from "./catalog";
import { slicePlate } from "./slice-plate";

/** All that a slice follows from. */
export interface Order {
  bed: Bed;
  catalog: Catalog | undefined;
  /** Those it is to print on. */
  printers: readonly PrinterModel[];
  /** The meshes of its parts, and of the volumes in them. */
  files: Files;
}

export interface Outcome {
  mesh: Uint8Array;
  picture: Uint8Array;
  /** A ReviewGeometry. */
  review: Uint8Array;
  warning: string;
  /** By part: what was cut into it, and where. */
  marks: Record<string, EngineMark[]>;
  /** Where each part lies; those that had no place were given one. */
  places: (Placement | undefined)[];
  /** What it comes to on each of the printers. */
  summaries: MessageInitShape<typeof SliceSummarySchema>[];
}

/** Slices a bed; fails with a sentence when it cannot be printed. */
export async function sliceBed({ bed, catalog, printers, files }: Order): Promise<Outcome> {
  const meshes = meshesOf(bed.items, files);
  const laid = laidOut(bed, meshes);
  const { problem, tower } = checked(laid, meshes);
  if (problem) throw new Error(problem);
  const marks = marksOn(laid.items, meshes);
  const soups = new Map(Array.from(files, ([sha256, bytes]) => [sha256, readStl(bytes)]));
  const plate = { bed: laid, catalog, meshes: soups, marks, tower };
  const { summaryFor, ...made } = await slicePlate(plate);
  const places = laid.items.map(({ placement }) => placement);
  return { ...made, marks, places, summaries: printers.map(summaryFor) };
}
