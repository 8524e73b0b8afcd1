import { posix } from "node:path";
import { isPartFile } from "../../bridge/file-names";
import { outwards } from "../../geometry/outwards";
import { invalid } from "../refusals";
import { readAmf } from "./amf";
import { withFiles } from "./gltf-files";
import { readObj } from "./obj";
import { readFbx, readGltf } from "./scenes";
import { boundsOf, type Soup, sizeOf } from "./soup";
import { readStep } from "./step";
import { readStl } from "./stl";
import { readProject, wholeOf } from "./three-mf";
import { Unreadable } from "./unreadable";
import { unpack } from "./zip";

/** In mm: what is beyond all measure is no length. */
const BEYOND = 1e6;
/** In mm: what is thinner prints nothing. */
const THINNEST = 1e-3;
/** No solid has fewer corners, three to each of four triangles. */
const FEWEST = 4 * 9;

/**
 * The shape in a part's file; fails with the reason when it cannot be read. What lies on the plates of
 * a project is one shape with all of them beside one another.
 */
export async function readPart(
  name: string,
  bytes: Uint8Array,
  mostPlates = Infinity,
): Promise<Soup> {
  const ending = name.split(".").pop()?.toLowerCase() ?? "";
  const read = isPartFile(name) ? READERS[ending] : undefined;
  if (!read) throw new Unreadable(`quarn cannot read ${ending.toUpperCase() || "such"} files here`);
  return solid(checked(await read(bytes, mostPlates)));
}

/** The shape when it is one that could be printed, with its faces looking outwards. */
export function checked(soup: Soup): Soup {
  if (soup.length === 0) throw new Unreadable("the file holds no shape");
  const { min, max } = boundsOf(soup);
  const isMeasurable =
    soup.every(Number.isFinite) && max.every((end, i) => end - (min[i] ?? 0) < BEYOND);
  if (!isMeasurable) throw new Unreadable("the file is damaged");
  return outwards(soup);
}

/** What is no more than a few triangles or a speck would print nothing. */
function solid(soup: Soup): Soup {
  if (soup.length < FEWEST) throw new Unreadable("its triangles make no solid");
  if (Object.values(sizeOf(soup)).some((length) => length < THINNEST))
    throw new Unreadable("its shape is too thin or too small to be printed");
  return soup;
}

function readPlates(bytes: Uint8Array, most: number): Soup {
  const project = readProject(bytes);
  const { length } = project.plates;
  if (length > most) throw invalid(`It holds ${length} plates: import it as beds`);
  return wholeOf(project);
}

const READERS: Record<string, (bytes: Uint8Array, mostPlates: number) => Soup | Promise<Soup>> = {
  stl: readStl,
  obj: readObj,
  "3mf": readPlates,
  step: readStep,
  stp: readStep,
  amf: readAmf,
  glb: readGltf,
  gltf: readGltf,
  fbx: readFbx,
};

/** The part files inside a zip, by their paths in it. */
export function partsInZip(bytes: Uint8Array): Map<string, Uint8Array> {
  const isWanted = (name: string) => isPartFile(name) || /\.bin$/i.test(name);
  const files = unpack(bytes, (name) => isWanted(name) && !/(^|\/)(\.|__MACOSX\/)/.test(name));
  const parts = [...files].filter(([name]) => isPartFile(name));
  return new Map(
    parts.map(([name, part]) => {
      if (!/\.gltf$/i.test(name)) return [name, part];
      const beside = (path: string) => files.get(posix.join(posix.dirname(name), path));
      return [name, withFiles(part, beside)];
    }),
  );
}
