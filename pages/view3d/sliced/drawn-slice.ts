import type { Catalog, SliceSummary } from "../../../protocol";
import { lookOf } from "../bed-looks";
import type { BedLook } from "../plate";

interface DrawnSlice {
  /** The hash of the parts' mesh. */
  mesh: string;
  /** The hash of the drawing that came with the review; empty for none. */
  review: string;
  width: number;
  depth: number;
  look: BedLook | undefined;
  layerHeight: number;
  color: string;
}

/** What a slice is drawn as; `name` is the printer model of one that names none. */
export function drawnSlice(
  { model, process, color, meshSha256, review }: SliceSummary,
  catalog: Catalog | undefined,
  name = "",
  room?: { width: number; depth: number },
): DrawnSlice {
  const printer = catalog?.models.find((one) => one.model === (model || name));
  const preset = printer?.processes.find((one) => one.name === process);
  return {
    mesh: meshSha256,
    review: review?.geometrySha256 ?? "",
    width: printer?.bedX || room?.width || 256,
    depth: printer?.bedY || room?.depth || 256,
    look: lookOf(printer),
    layerHeight: preset?.layerHeight || 0.2,
    color,
  };
}

/** How many layers a part of that height has; heights are rounded to 32 bits in a mesh. */
export function layersIn(top: number, layerHeight: number): number {
  if (top <= 0 || layerHeight <= 0) return 0;
  return Math.max(1, Math.ceil(top / layerHeight - 0.001));
}
