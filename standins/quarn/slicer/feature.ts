/*
 * Serves the slicer's presets and slices, and fills the preset catalog when a quarn is seeded.
 * Seeding and the `catalog` control both write through the accessor that `catalogOf` gives, and
 * `listPresets` reads from it.
 */
import { create, type JsonObject } from "@bufbuild/protobuf";
import { type Catalog, CatalogSchema, SliceService, Topic } from "../../../protocol";
import { sha256 } from "../blobs";
import { drawn } from "../drawings";
import { type Feature, serve } from "../feature";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { messages, withFields } from "../records";
import { found } from "../refusals";
import { makeCatalog } from "./catalog";
import { slicerOf } from "./slicing";

/** The slicer's presets, kept with the files that draw its plates. */
const catalogOf = once((quarn: Quarn) => {
  // One fixed id for whatever catalog is put, so the table has a single record to look up.
  const id = () => "catalog";
  const table = quarn.records.table("catalog", messages(CatalogSchema, id), () =>
    quarn.changes.tell(Topic.PRESETS),
  );
  return {
    get value() {
      return table.get(id());
    },
    set value(catalog: Catalog | undefined) {
      // Setting undefined changes nothing; it does not clear the catalog.
      if (catalog) table.put(catalog);
    },
  };
});

export const slicer: Feature = {
  services: [
    serve(SliceService, (quarn) => ({
      listPresets: () => ({ catalog: catalogOf(quarn).value }),
      getSlice: ({ id }) => ({ slice: found(quarn.slices.get(id), "the slice") }),
    })),
  ],
  seed: async (quarn) => {
    catalogOf(quarn).value = await drawn(quarn, "catalog", async () => {
      const files: Uint8Array[] = [];
      const catalog = makeCatalog((bytes) => {
        // The callback must return the hash at once, but storing is asynchronous, so the bytes are
        // gathered here and put afterwards.
        files.push(bytes);
        return sha256(bytes);
      });
      // Awaited before the catalog is returned, so a failed put keeps it from being set with
      // hashes of files that were not stored.
      for (const file of files) await quarn.blobs.put(file);
      return catalog;
    });
  },
  start: (quarn) => slicerOf(quarn).start(),
  controls: (quarn) => ({
    catalog: (fields: JsonObject) => {
      const catalog = catalogOf(quarn);
      catalog.value = withFields(CatalogSchema, catalog.value ?? create(CatalogSchema), fields);
      return {};
    },
  }),
};
