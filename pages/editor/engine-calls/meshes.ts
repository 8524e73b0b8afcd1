import type { BedItem, Size3 } from "../../../protocol";

/** By part: the mesh it was brought in with, for parts whose record names none. */
const meshes = new Map<string, string>();

export function rememberMesh(item: string, sha256: string): void {
  meshes.set(item, sha256);
}

/** The hash of a part's mesh; empty when it has none. */
export function meshOf({ id, previewSha256 }: Pick<BedItem, "id" | "previewSha256">): string {
  return previewSha256 || (meshes.get(id) ?? "");
}

/** A mesh that the engine needs for something. */
export interface NeededMesh {
  /** Its hash; empty for a part without one. */
  key: string;
  /** Of the part. */
  name: string;
  /** Where a box of that size will do as long as the mesh's file is not to be had. */
  size?: Pick<Size3, "x" | "y" | "z">;
}

export const shapeOf = (item: BedItem): NeededMesh => ({ key: meshOf(item), name: item.name });

/** For what takes a part's room and not its shape. */
export function roomOf(item: BedItem): NeededMesh {
  const { mesh: size } = item;
  return size ? { ...shapeOf(item), size } : shapeOf(item);
}
