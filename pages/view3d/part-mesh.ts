import { blobBytes } from "../server/transport";

/** A part's mesh. */
export interface PartMesh {
  triangles: number;
}

const KEEP = 64;
/** By hash, the one read longest ago first. */
const read = new Map<string, Promise<PartMesh>>();

/** Reads a stored mesh, once for all who ask while it is kept. */
export function partOf(sha256: string): Promise<PartMesh> {
  const known = read.get(sha256);
  if (known) return known;
  const mesh = blobBytes(sha256).then(meshIn);
  read.set(sha256, mesh);
  mesh.catch(() => read.delete(sha256));
  for (const oldest of read.keys()) {
    if (read.size <= KEEP) break;
    read.delete(oldest);
  }
  return mesh;
}

/** The server makes every mesh that is drawn a binary STL: 80 bytes, the count, 50 for each triangle. */
function meshIn({ buffer, byteLength }: Uint8Array<ArrayBuffer>): PartMesh {
  const triangles = byteLength < 84 ? 0 : new DataView(buffer).getUint32(80, true);
  if (triangles === 0 || byteLength < 84 + 50 * triangles) throw new Error("This is not a mesh");
  return { triangles };
}
