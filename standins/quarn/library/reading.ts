/*
 * Turns a shape into what the library keeps of it, tells the kind of a file from its name, and
 * holds recently used shapes in memory. derive stores an STL and a picture and gives their hashes;
 * Shapes reads such an STL back by its hash. As a hash stands for one content, a remembered shape
 * cannot go stale.
 */
import type { MessageInitShape } from "@bufbuild/protobuf";
import { FileKind, type RevisionMeshSchema } from "../../../protocol";
import { picture } from "../mesh/picture";
import { type Soup, sizeOf, trianglesIn, volumeOf } from "../mesh/soup";
import { readStl, writeStl } from "../mesh/stl";
import { once } from "../once";
import type { Quarn } from "../quarn";

export type Derived = {
  previewSha256: string;
  thumbnailSha256: string;
  mesh: MessageInitShape<typeof RevisionMeshSchema>;
};

/** Takes files and gives their hashes. */
export interface Keeper {
  blobs: { put(bytes: Uint8Array): Promise<string> };
}

const PART_COLOR = "#9aa7b5";

/** Keeps a part's shape as an STL, with its picture and its size. */
export async function derive({ blobs }: Keeper, soup: Soup): Promise<Derived> {
  const previewSha256 = await blobs.put(writeStl(soup));
  const thumbnailSha256 = await blobs.put(await picture([{ soup, color: PART_COLOR }]));
  return {
    previewSha256,
    thumbnailSha256,
    mesh: { ...sizeOf(soup), volume: volumeOf(soup), triangles: trianglesIn(soup) },
  };
}

/**
 * The first match wins, so the longer ending has to stand first: "cube.gcode.3mf" also fits the
 * second line and would pass for a project.
 */
const KINDS: readonly [RegExp, FileKind][] = [
  [/\.gcode\.3mf$/i, FileKind.SLICED],
  [/\.3mf$/i, FileKind.PROJECT],
  [/\.stl$/i, FileKind.STL],
  [/\.obj$/i, FileKind.OBJ],
  [/\.(step|stp)$/i, FileKind.STEP],
  [/\.amf$/i, FileKind.AMF],
  [/\.(gltf|glb)$/i, FileKind.GLTF],
  [/\.fbx$/i, FileKind.FBX],
];

export const kindOf = (name: string) =>
  KINDS.find(([ending]) => ending.test(name))?.[1] ?? FileKind.UNSPECIFIED;

const SHAPES_KEPT = 40;

/** The shapes last used, since one part often lies on many plates. */
class Shapes {
  readonly #quarn: Quarn;
  readonly #known = new Map<string, Soup>();

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
  }

  async read(previewSha256: string): Promise<Soup> {
    const soup =
      this.#known.get(previewSha256) ?? readStl(await this.#quarn.blobs.read(previewSha256));
    // A Map keeps the order of insertion. Taking the shape out and putting it back moves it to the
    // end, which leaves the one unused for longest in front. When a 41st comes in, that one goes.
    this.#known.delete(previewSha256);
    this.#known.set(previewSha256, soup);
    const oldest = this.#known.keys().next().value;
    if (this.#known.size > SHAPES_KEPT && oldest) this.#known.delete(oldest);
    return soup;
  }
}

export const shapesOf = once((quarn) => new Shapes(quarn));
