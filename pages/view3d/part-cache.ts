import type { BufferGeometry } from "three";
import { type PartMesh, read } from "../../geometry/part-mesh";
import { blobBytes } from "../server/transport";
import { Recent } from "./recent";

/** The most parts kept. */
export const KEEP = 64;
const MOST_MESH_BYTES = 2 ** 30;
const MOST_FILE_BYTES = 2 ** 28;
/** Corners with their normals, middles, normals, planes and the index. */
const BYTES_A_TRIANGLE = 120;

type Shows = (geometry: BufferGeometry) => boolean;
const views = new Set<Shows>();

const parts = new Recent<PartMesh>({
  number: KEEP,
  bytes: MOST_MESH_BYTES,
  sizeOf: ({ triangles }) => BYTES_A_TRIANGLE * triangles,
  stays: ({ geometry }) => [...views].some((shows) => shows(geometry)),
  gone: ({ geometry }) => geometry.dispose(),
});

/** The files that the parts were read from, for the layout engine. */
const files = new Recent<Uint8Array<ArrayBuffer>>({
  number: KEEP,
  bytes: MOST_FILE_BYTES,
  sizeOf: ({ length }) => length,
});

/** A stored mesh, read once for all who ask. Its geometry is shared: nobody disposes it. */
export function partOf(sha256: string): Promise<PartMesh> {
  const known = parts.get(sha256);
  if (known) return known;
  return parts.put(sha256, fileOf(sha256).then(read));
}

const fileOf = (sha256: string) => files.get(sha256) ?? files.put(sha256, blobBytes(sha256));

/** The mesh if it has been read. */
export const partNow = (sha256: string): PartMesh | undefined => parts.now(sha256);

/** The layout engine's two workers, each of which asks for a file once. */
const TAKERS = 2;
const taken = new Map<string, number>();

/** A mesh file's bytes to send away, kept until nobody is likely to ask for them again. */
export function takeBytes(sha256: string): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = fileOf(sha256);
  const times = (taken.get(sha256) ?? 0) + 1;
  if (times < TAKERS || !parts.get(sha256)) taken.set(sha256, times);
  else {
    taken.delete(sha256);
    void files.take(sha256);
  }
  return bytes;
}

/** Keeps what a view shows, until the function given back is called. */
export function keepShown(shows: Shows): () => void {
  views.add(shows);
  return () => views.delete(shows);
}
