import { fromBinary } from "@bufbuild/protobuf";
import { BufferAttribute, BufferGeometry } from "three";
import { stripExt } from "../../../bridge/file-names";
import {
  type ReviewFinding,
  type ReviewGeometry,
  ReviewGeometrySchema,
  type SliceReview,
} from "../../../protocol";
import { blobBytes } from "../../server/transport";
import { Recent } from "../recent";

/** What the look at a slice found on one part, the lowest first. */
export interface PartFindings {
  key: string;
  /** The bed item. */
  itemId: string;
  name: string;
  /** Each with its place in the review. */
  rows: { index: number; finding: ReviewFinding }[];
}

export function byPart(review: SliceReview | undefined): PartFindings[] {
  const parts = new Map<string, PartFindings>();
  review?.findings.forEach((finding, index) => {
    const { objectId: itemId, name } = finding;
    const key = `${itemId}\n${name}`;
    const part = parts.get(key) ?? { key, itemId, name: stripExt(name), rows: [] };
    part.rows.push({ index, finding });
    parts.set(key, part);
  });
  for (const { rows } of parts.values()) rows.sort((a, b) => a.finding.minZMm - b.finding.minZMm);
  return [...parts.values()];
}

const drawings = new Recent<ReviewGeometry>({
  number: 16,
  bytes: Number.POSITIVE_INFINITY,
  sizeOf: () => 0,
});

/** The drawing that came with a review, read once for all who ask. */
export function geometryOf(sha256: string): Promise<ReviewGeometry> {
  return drawings.get(sha256) ?? drawings.put(sha256, blobBytes(sha256).then(readGeometry));
}

function readGeometry(bytes: Uint8Array): ReviewGeometry {
  return fromBinary(ReviewGeometrySchema, bytes);
}

/** The slicer's supports as line segments, where it made any. */
export function supportLines(geometry: ReviewGeometry | undefined): BufferGeometry | undefined {
  const paths = geometry?.supports.filter(({ points }) => points.length >= 6) ?? [];
  if (paths.length === 0) return undefined;
  const segments = paths.reduce((sum, { points }) => sum + Math.floor(points.length / 3) - 1, 0);
  const ends = new Float32Array(6 * segments);
  let to = 0;
  for (const { points } of paths) {
    for (let i = 0; i + 6 <= points.length; i += 3) {
      for (let k = i; k < i + 6; k++) ends[to++] = points[k] as number;
    }
  }
  return new BufferGeometry().setAttribute("position", new BufferAttribute(ends, 3));
}
