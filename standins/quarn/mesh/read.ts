import { readAmf } from "./amf";
import { readObj } from "./obj";
import { readFbx, readGltf } from "./scenes";
import { boundsOf, joined, type Soup } from "./soup";
import { readStep } from "./step";
import { readStl } from "./stl";
import { readProject } from "./three-mf";
import { unpack } from "./zip";

const PART = /\.(stl|obj|3mf|step|stp|amf|glb|gltf|fbx)$/i;

/** In mm: what is beyond all measure is no length. */
const BEYOND = 1e6;

export const isPart = (name: string) => PART.test(name) && !/\.gcode\.3mf$/i.test(name);

/** The shape in a part's file; fails with the reason when it cannot be read. */
export async function readPart(name: string, bytes: Uint8Array): Promise<Soup> {
  const ending = name.split(".").pop()?.toLowerCase() ?? "";
  const read = READERS[ending];
  if (!read) throw new Error(`quarn cannot read ${ending.toUpperCase() || "such"} files here`);
  const soup = await read(bytes);
  if (soup.length === 0) throw new Error("the file holds no shape");
  const { min, max } = boundsOf(soup);
  const isMeasurable =
    soup.every(Number.isFinite) && max.every((end, i) => end - (min[i] ?? 0) < BEYOND);
  if (!isMeasurable) throw new Error("the file is damaged");
  return soup;
}

const READERS: Record<string, (bytes: Uint8Array) => Soup | Promise<Soup>> = {
  stl: readStl,
  obj: readObj,
  "3mf": (bytes) =>
    joined(readProject(bytes).plates.flatMap(({ objects }) => objects.map(({ soup }) => soup))),
  step: readStep,
  stp: readStep,
  amf: readAmf,
  glb: readGltf,
  gltf: readGltf,
  fbx: readFbx,
};

/** The part files inside a zip, by their paths in it. */
export function partsInZip(bytes: Uint8Array): Map<string, Uint8Array> {
  return unpack(bytes, (name) => isPart(name) && !/(^|\/)(\.|__MACOSX\/)/.test(name));
}
