/*
 * Reads AMF text into triangles in millimetres, using patterns in place of an XML parser.
 */
import type { Soup } from "./soup";
import { unpack } from "./zip";

const MM: Record<string, number> = { inch: 25.4, feet: 304.8, meter: 1000, micron: 0.001 };

/** Every object of the file where it stands; some programs put the text into a zip. */
export function readAmf(bytes: Uint8Array): Soup {
  // A zip begins with the letters PK.
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b;
  const [file = bytes] = isZip ? unpack(bytes, (name) => /\.amf$/i.test(name)).values() : [];
  const text = new TextDecoder().decode(file);
  // A missing unit, or one not in the table, counts as millimetres.
  const scale = MM[/<amf\b[^>]*\bunit\s*=\s*["'](\w+)/.exec(text)?.[1] ?? ""] ?? 1;
  const corners: number[] = [];
  for (const [mesh] of text.matchAll(/<mesh\b[\s\S]*?<\/mesh>/g)) {
    const numbers = (tags: string[]) =>
      [...mesh.matchAll(new RegExp(`<(?:${tags.join("|")})>\\s*([^<\\s]+)`, "g"))].map(
        ([, value]) => Number(value),
      );
    const points = numbers(["x", "y", "z"]).map((at) => at * scale);
    // Points lie flat in threes, so corner 2 takes numbers 6, 7 and 8. A corner without a point
    // becomes NaN.
    for (const point of numbers(["v1", "v2", "v3"]))
      for (const axis of [0, 1, 2]) corners.push(points[3 * point + axis] ?? Number.NaN);
  }
  return new Float32Array(corners);
}
