/*
 * Builds the presets catalog from fixed tables: for each printer model its plate, filaments,
 * machines and processes, and beside them one list of filament colours. Plate drawings are made as
 * bytes and handed to the caller's callback, and the catalog holds only the hashes that come back.
 * The usual process named here is also the fallback for a bed that names none.
 */
import { create } from "@bufbuild/protobuf";
import { type Catalog, CatalogSchema } from "../../protocol";
import { bedModel, bedPicture } from "./bed-look";
import { FILAMENTS, presetName } from "./filaments";

/**
 * Sizes are in mm. The pace divides only the printing time of an estimate, not the fixed 360
 * seconds before it: 3600 s of printing at 1.25 gives 360 + 2880 = 3240 s.
 */
export type PrinterModel = {
  model: string;
  width: number;
  depth: number;
  height: number;
  /** How much quicker than the slowest it prints. */
  pace: number;
  /** Its slicer came without a drawing of its plate. */
  plain?: true;
};

export const MODELS: readonly PrinterModel[] = [
  { model: "A1 mini", width: 180, depth: 180, height: 180, pace: 1 },
  { model: "A1", width: 256, depth: 256, height: 256, pace: 1 },
  { model: "P1P", width: 256, depth: 256, height: 256, pace: 1.05, plain: true },
  { model: "P1S", width: 256, depth: 256, height: 256, pace: 1.1 },
  { model: "X1C", width: 256, depth: 256, height: 256, pace: 1.15 },
  { model: "H2D", width: 350, depth: 320, height: 325, pace: 1.25 },
];

export const modelNamed = (name: string) => MODELS.find(({ model }) => model === name);

export const PLATE_TYPES = [
  "Textured PEI Plate",
  "Smooth PEI Plate",
  "Cool Plate",
  "Engineering Plate",
];

/**
 * A name must begin with its layer height in mm, since a bed's filling is parsed from the name and
 * not from layerHeight: "0.20mm Standard" gives 0.2. A bed's nozzle must equal a listed one to
 * fit.
 */
export const PROCESSES = [
  { name: "0.08mm Extra Fine", layerHeight: 0.08, nozzles: [0.4] },
  { name: "0.12mm Fine", layerHeight: 0.12, nozzles: [0.4] },
  { name: "0.16mm Optimal", layerHeight: 0.16, nozzles: [0.4] },
  { name: "0.20mm Standard", layerHeight: 0.2, nozzles: [0.4] },
  { name: "0.24mm Draft", layerHeight: 0.24, nozzles: [0.4] },
  { name: "0.28mm Extra Draft", layerHeight: 0.28, nozzles: [0.4] },
  { name: "0.30mm Standard", layerHeight: 0.3, nozzles: [0.6] },
];

export const USUAL_PROCESS = "0.20mm Standard";

const END_GCODE =
  "; the end of a print\nM104 S0 ; the nozzle cools\nM140 S0 ; the plate cools\nG1 Z{max_layer_z + 20} F900\nM84\n";

/** The slicer's presets; `keep` stores a file and gives its hash. */
export function makeCatalog(keep: (bytes: Uint8Array) => string): Catalog {
  // Printers with plates of one size share their drawings: A1, P1S and X1C are all 256 × 256, so
  // the callback gets that pair of files once.
  const looks = new Map<string, { bedModelSha256: string; bedTextureSha256: string }>();
  const lookOf = ({ width, depth, plain }: PrinterModel) => {
    if (plain) return {};
    const size = `${width} × ${depth}`;
    const look = looks.get(size) ?? {
      bedModelSha256: keep(bedModel(width, depth)),
      bedTextureSha256: keep(bedPicture(width, depth)),
    };
    looks.set(size, look);
    return look;
  };
  // Filaments get no nozzle list here, and a preset with an empty one passes for every nozzle.
  return create(CatalogSchema, {
    models: MODELS.map((model) => ({
      model: model.model,
      bedX: model.width,
      bedY: model.depth,
      ...lookOf(model),
      plateTypes: PLATE_TYPES,
      filaments: FILAMENTS.map((line) => ({
        name: `${presetName(line)} @BBL ${model.model}`,
        filamentId: line.id,
        vendor: line.vendor === "Bambu" ? "Bambu Lab" : "Generic",
        material: line.material,
      })),
      machines: [0.2, 0.4, 0.6, 0.8].map((nozzle) => ({ nozzle, endGcode: END_GCODE })),
      processes: PROCESSES.map((process) => ({
        ...process,
        name: `${process.name} @BBL ${model.model}`,
        supportThresholdAngle: 30,
      })),
    })),
    colors: FILAMENTS.flatMap((line) =>
      line.colors.map(([name, color, code]) => ({
        name,
        code,
        filament: line.name,
        filamentId: line.id,
        colors: [color],
      })),
    ),
  });
}
