import type { CatalogModel } from "../../protocol";
import type { BedLook } from "./plate";

/** A printer model's bed in mm. */
export function bedOf({ bedX, bedY }: CatalogModel): { width: number; depth: number } {
  return { width: bedX || 256, depth: bedY || 256 };
}

/** A printer model's own bed, where it has a model to draw. */
export function lookOf(model: CatalogModel | undefined): BedLook | undefined {
  if (!model?.bedModelSha256) return undefined;
  return { model: model.bedModelSha256, texture: model.bedTextureSha256 };
}

/** The first printer model on whose own bed a part of this size fits. */
export function forFile(
  models: readonly CatalogModel[],
  x: number,
  y: number,
): CatalogModel | undefined {
  return models.find((model) => {
    const { width, depth } = bedOf(model);
    return lookOf(model) && width >= x && depth >= y;
  });
}

/** The printer model as whose bed a plate is drawn: of its own size if there is one, and with a look. */
export function previewedAs(
  plate: { models: readonly string[]; width: number; depth: number },
  catalog: readonly CatalogModel[],
): CatalogModel | undefined {
  const known = plate.models.flatMap((name) => catalog.find(({ model }) => model === name) ?? []);
  const fitting = known.filter((model) => {
    const { width, depth } = bedOf(model);
    return width === plate.width && depth === plate.depth;
  });
  const models = fitting.length > 0 ? fitting : known;
  return models.find(lookOf) ?? models[0];
}
