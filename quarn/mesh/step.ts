/*
 * Turns a STEP file into loose triangles: the importer gives meshes whose corners are listed once
 * and named by index, and each index is swapped for its corner's three numbers before the meshes
 * are joined.
 */
import { joined, type Soup } from "./soup";
import { Unreadable } from "./unreadable";

interface Reader {
  ReadStepFile(
    bytes: Uint8Array,
    settings: object,
  ): {
    success: boolean;
    meshes: { attributes: { position: { array: number[] } }; index: { array: number[] } }[];
  };
}

let reader: Promise<Reader> | undefined;

/** The file's solids as triangles, in mm. */
export async function readStep(bytes: Uint8Array): Promise<Soup> {
  // The promise is kept, not its result, so calls that arrive during loading share one load.
  reader ??= import("occt-import-js").then(({ default: load }) => load({ print: () => {} }));
  const settings = { linearUnit: "millimeter", linearDeflectionType: "bounding_box_ratio" };
  const { success, meshes } = (await reader).ReadStepFile(bytes, settings);
  if (!success) throw new Unreadable("the file is damaged");
  return joined(
    meshes.map(({ attributes, index }) => {
      const points = attributes.position.array;
      // Index 2 takes numbers 6 to 8.
      return Float32Array.from(index.array.flatMap((at) => points.slice(3 * at, 3 * at + 3)));
    }),
  );
}
