/*
 * Turns an AMF file into one flat list of triangle corners in millimetres. Vertices gather per
 * mesh, and triangles look them up by index as they close, so a mesh's vertices must come before
 * its triangles.
 */
import type { Soup } from "./soup";
import { readXml } from "./xml";
import { unpack } from "./zip";

const MM: Record<string, number> = { inch: 25.4, feet: 304.8, meter: 1000, micron: 0.001 };

const AXES = ["x", "y", "z"];
const CORNERS = ["v1", "v2", "v3"];

/** Every object of the file where it stands; some programs put the text into a zip. */
export function readAmf(bytes: Uint8Array): Soup {
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b;
  const [file = bytes] = isZip ? unpack(bytes, (name) => /\.amf$/i.test(name)).values() : [];
  const corners: number[] = [];
  let scale = 1;
  let points: number[] = [];
  let said = "";
  readXml(file, {
    opened({ name, attribute }) {
      said = "";
      if (name === "amf") scale = MM[attribute("unit") ?? ""] ?? 1;
      if (name === "mesh") points = [];
    },
    text(text) {
      said += text;
    },
    closed(name) {
      if (AXES.includes(name)) points.push(Number(said) * scale);
      if (!CORNERS.includes(name)) return;
      // Vertex 2 lies at points 6 to 8; an index beyond the list gives NaN, not an error.
      const at = Number(said) * 3;
      for (const axis of [0, 1, 2]) corners.push(points[at + axis] ?? Number.NaN);
    },
  });
  return new Float32Array(corners);
}
