import type { MessageInitShape } from "@bufbuild/protobuf";
import { type BedItem, FileKind, type RevisionMeshSchema } from "../../protocol";
import { picture } from "../mesh/picture";
import { type Soup, sizeOf, trianglesIn, volumeOf } from "../mesh/soup";
import { writeStl } from "../mesh/stl";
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

/** The hashes of the files with the shapes of parts and of the volumes in them. */
export function shapesOf(items: readonly BedItem[]): Set<string> {
  const all = items.flatMap(({ previewSha256, volumes }) => [
    previewSha256,
    ...volumes.map(({ meshSha256 }) => meshSha256),
  ]);
  return new Set(all.filter(Boolean));
}

/** The files with the shapes of parts and of the volumes in them, by their hashes. */
export async function shapesOn(
  { blobs }: Quarn,
  items: readonly BedItem[],
): Promise<Map<string, Uint8Array>> {
  const files = new Map<string, Uint8Array>();
  for (const sha256 of shapesOf(items)) files.set(sha256, await blobs.readWhole(sha256));
  return files;
}

/** The drive without which the shapes of parts cannot be had; none when they can. */
export function driveAwayOf({ blobs }: Quarn, items: readonly BedItem[]): string {
  if (!blobs.away) return "";
  return [...shapesOf(items)].map((sha256) => blobs.missing(sha256)).find(Boolean) ?? "";
}
