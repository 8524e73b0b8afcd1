/*
 * Turns a bed into the records that the scene draws and the engine checks. `specOf` and
 * `checkedAs` build on the same two helpers, so a plate has the same size, gap and parts whether
 * it is drawn or only checked. Only `specOf` keeps its result.
 */
import { Quaternion } from "three";
import { stripExt } from "../../../bridge/file-names";
import type { CheckPlate } from "../../../engine/bed-records";
import { TOWER_GAP } from "../../../engine/records";
import type { Bed, BedItem, Catalog } from "../../../protocol";
import { angleIn, kindOf, thresholdFor } from "../../../rules/support-kinds";
import { lookOf, previewedAs } from "../../view3d/bed-looks";
import { NEUTRAL } from "../../view3d/palette";
import { meshOf } from "../engine-calls/meshes";
import { plateToCheck } from "../scene/plate-to-check";
import type { PartShape, PlateShape, PlateSpec } from "../scene/records";

/** In mm; where the printers' plate is not known. */
const USUAL_SIDE = 256;

/**
 * Keyed by the bed object itself, so an entry can go when its bed does. A bed changed in place
 * would still get its old spec.
 */
const specs = new WeakMap<Bed, { name: string; catalog: Catalog | undefined; spec: PlateSpec }>();

/** A plate as the scene draws it: the same record as long as the plate is the same. */
export function specOf(plate: Bed, name: string, catalog: Catalog | undefined): PlateSpec {
  const known = specs.get(plate);
  // Only the last name and catalog are kept for each bed; another of either builds the spec anew
  // and replaces it.
  if (known?.name === name && known.catalog === catalog) return known.spec;
  const threshold = thresholdFor(catalog, plate);
  const spec: PlateSpec = {
    id: plate.id,
    name,
    parts: plate.items.length,
    shape: shapeOf(plate, catalog),
    items: plate.items.map((item) => partShape(item, plate, threshold)),
  };
  specs.set(plate, { name, catalog, spec });
  return spec;
}

/** A plate as the engine checks it when it is not drawn. */
export function checkedAs(plate: Bed, catalog: Catalog | undefined): CheckPlate {
  const threshold = thresholdFor(catalog, plate);
  const parts = plate.items.map((item) => partShape(item, plate, threshold));
  return plateToCheck(plate.id, shapeOf(plate, catalog), parts);
}

function shapeOf({ plate, settings }: Bed, catalog: Catalog | undefined): PlateShape {
  const model = plate && previewedAs(plate, catalog?.models ?? []);
  // Zero counts as not known for width, depth and gap, hence `||`: a width of 0 becomes 256. A
  // height of 0 stays 0.
  return {
    width: plate?.width || USUAL_SIDE,
    depth: plate?.depth || USUAL_SIDE,
    height: plate?.height ?? 0,
    keepOut: plate?.keepOut.map(({ x0, y0, x1, y1 }) => ({ x0, y0, x1, y1 })) ?? [],
    gap: settings?.partGap || TOWER_GAP,
    look: lookOf(model),
  };
}

/**
 * An angle of the part's own goes before the plate's, even if it is 0. `kindOf` is spread last, so
 * its fields win over any of the same name above.
 */
function partShape(item: BedItem, plate: Bed, threshold: number): PartShape {
  const { x = 0, y = 0, yawDegrees: yaw = 0 } = item.placement ?? {};
  return {
    id: item.id,
    sha: meshOf(item),
    size: item.mesh,
    name: stripExt(item.name),
    rotation: rotationOf(item),
    yaw,
    x,
    y,
    color: item.color || plate.settings?.color || NEUTRAL,
    threshold: angleIn(item.overrides) ?? threshold,
    added: item.supportPaint?.triangles ?? [],
    removed: item.supportPaint?.blocked ?? [],
    volumes: item.volumes.map(({ id, kind, meshSha256: sha }) => ({ id, kind, sha })),
    ...kindOf(item, plate),
  };
}

/** A part that was never turned may come with four zeros. */
export function rotationOf({ rotation }: Pick<BedItem, "rotation">): Quaternion {
  // Four zeros are no rotation, so they give the identity; anything else is brought to length one,
  // as 0, 0, 0, 2 to 0, 0, 0, 1.
  const { x = 0, y = 0, z = 0, w = 0 } = rotation ?? {};
  return x || y || z || w ? new Quaternion(x, y, z, w).normalize() : new Quaternion();
}
