import type { MessageInitShape } from "@bufbuild/protobuf";
import type { EngineMark } from "../../engine/records";
import type { Bed, BedVariant, Catalog, Placement, SliceSummarySchema } from "../../protocol";
import { checked, type Files, laidOut, marksOn, meshesOf } from "../beds/laying";
import type { Room } from "../beds/plates";
import { readStl } from "../mesh/stl";
import { presetProblem } from "./presets";
import { slicePlate } from "./slice-plate";

/** All that a slice follows from. */
interface Order {
  bed: Bed;
  catalog: Catalog | undefined;
  /** What it has on each of the printers that it is to print on. */
  rooms: readonly Room[];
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
  /** What it comes to on each of the printers that can print it. */
  summaries: MessageInitShape<typeof SliceSummarySchema>[];
  /** The others, and why they cannot. */
  unfit: Pick<BedVariant, "model" | "sliceError">[];
}

/** Slices a bed; fails with a sentence when no printer can print it. */
export async function sliceBed({ bed, catalog, rooms, files }: Order): Promise<Outcome> {
  const meshes = meshesOf(bed.items, files);
  const laid = laidOut(bed, meshes);
  const checks = rooms.map((room) => {
    const { problem, tower } = checked(laid, room, meshes);
    return { room, tower, problem: problem || presetProblem(catalog, bed, room.model) };
  });
  const [unfit, fit] = [
    checks.filter(({ problem }) => problem),
    checks.filter((one) => !one.problem),
  ];
  // The last is the largest, on which the least is in the way.
  if (!fit[0]) throw new Error(unfit.at(-1)?.problem);
  const { tower } = fit[0];
  const marks = marksOn(laid.items, meshes);
  const soups = new Map(Array.from(files, ([sha256, bytes]) => [sha256, readStl(bytes)]));
  const plate = { bed: laid, catalog, meshes: soups, marks, tower };
  const { summaryFor, ...made } = await slicePlate(plate);
  const places = laid.items.map(({ placement }) => placement);
  return {
    ...made,
    marks,
    places,
    summaries: fit.map(({ room }) => summaryFor(room)),
    unfit: unfit.map(({ room, problem }) => ({ model: room.model, sliceError: problem })),
  };
}
