import type { BedItem } from "../../../protocol";

/** By part: the mesh it was brought in with, for parts whose record names none. */
const meshes = new Map<string, string>();
const names = new Map<string, string>();

export function meshFor(item: string, sha256: string, name: string): void {
  meshes.set(item, sha256);
  names.set(sha256, name);
}

/** The hash of a part's mesh; empty when it has none. */
export function meshOf({ id, previewSha256 }: Pick<BedItem, "id" | "previewSha256">): string {
  return previewSha256 || (meshes.get(id) ?? "");
}

export const meshName = (sha256: string): string => names.get(sha256) ?? "";
