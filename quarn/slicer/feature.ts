/*
 * Serves the presets and slices to clients, fills the catalog when seeded, and starts the slicer.
 * Listing, seeding and the control that changes fields all go through the one catalog value.
 */
import { create, type JsonObject } from "@bufbuild/protobuf";
import { CatalogSchema, SliceService } from "../../protocol";
import { sha256 } from "../blobs";
import { drawn } from "../drawings";
import { type Feature, serve } from "../feature";
import { found } from "../refusals";
import { withFields } from "../table";
import { makeCatalog } from "./catalog";
import { catalogOf } from "./presets";
import { slicerOf } from "./slicing";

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
      // The callback must return a hash at once, while storing is asynchronous, so the files are
      // collected first and then stored one after another before the catalog is handed back.
      const catalog = makeCatalog((bytes) => {
        files.push(bytes);
        return sha256(bytes);
      });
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
