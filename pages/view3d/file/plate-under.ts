import { Box3, Vector3 } from "three";
import type { CatalogModel } from "../../../protocol";
import { bedOf, forFile, lookOf } from "../bed-looks";
import { type BedLook, THICKNESS } from "../plate";

/** A plate that a part can stand on. */
export interface PlateShape {
  width: number;
  depth: number;
  /** A printer's own bed. */
  look?: BedLook | undefined;
}

/** The least room around a part on a plate made for it, and the least side of such a plate, in mm. */
const ROOM = 5;
const LEAST = 20;

/** The first printer's bed that a part of this size fits on as it lies. */
export function bedFor(size: Vector3, models: readonly CatalogModel[]): PlateShape | undefined {
  const model = forFile(models, size.x, size.y);
  return model && { ...bedOf(model), look: lookOf(model) };
}

/** The plate under a part: the printer's if the part fits on it, else one made for the part. */
export function plateUnder(size: Vector3, printer: PlateShape | undefined): PlateShape {
  if (printer && size.x <= printer.width && size.y <= printer.depth) return printer;
  const room = Math.max(ROOM, Math.max(size.x, size.y) / 6);
  const side = (length: number) => Math.max(LEAST, Math.ceil((length + 2 * room) / 10) * 10);
  return { width: side(size.x), depth: side(size.y) };
}

/** What the camera is put to: all of a plate made for the part, or of a printer's what is around it. */
export function boxAround(size: Vector3, { width, depth, look }: PlateShape): Box3 {
  const margin = look ? 0.25 * Math.max(size.x, size.y) + 10 : Number.POSITIVE_INFINITY;
  const x = Math.min(width / 2, size.x / 2 + margin);
  const y = Math.min(depth / 2, size.y / 2 + margin);
  return new Box3(
    new Vector3(width / 2 - x, depth / 2 - y, -THICKNESS),
    new Vector3(width / 2 + x, depth / 2 + y, Math.max(size.z, 1)),
  );
}
