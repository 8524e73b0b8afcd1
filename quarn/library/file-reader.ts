// All that is read of the files that people hand in.
import { serialize } from "node:v8";
import { isPartFile, isZipFile } from "../../bridge/file-names";
import { FileKind } from "../../protocol";
import { hasSettings } from "../mesh/has-settings";
import { standing } from "../mesh/moves";
import { checked, partsInZip, readPart } from "../mesh/read";
import { boundsOf, type Spot, type Turn } from "../mesh/soup";
import { writeStl } from "../mesh/stl";
import { type Project, type ProjectPlate, readProject } from "../mesh/three-mf";
import type { ProjectObject } from "../mesh/three-mf-object";
import type { Settings } from "../mesh/three-mf-settings";
import { Unreadable } from "../mesh/unreadable";
import { type Derived, derive, type Keeper, kindOf } from "./reading";

/** A file inside another, or that itself. */
interface FoundFile {
  /** Its path in a zip. */
  inside: string;
  sha256: string;
  size: number;
  kind: FileKind;
  /** How many plates a project has. */
  plates: number;
  /** It is a project with more than shapes. */
  hasSettings: boolean;
}

export interface ReadObject extends Omit<ProjectObject, "soup" | "volumes"> {
  derived: Derived;
  volumes: { kind: string; name: string; settings: Settings; meshSha256: string }[];
}

export interface ReadPlate extends Omit<ProjectPlate, "copies"> {
  /** Of all that lies on it together, in mm. */
  width: number;
  depth: number;
  /** Their places are told from the corner of that. */
  copies: { object: ReadObject; rotation?: Turn; place: Spot }[];
}

interface ReadProject extends Pick<Project, "settings"> {
  plates: ReadPlate[];
}

/** What can be asked of a file; what comes of it is handed to the keeper. */
export const READINGS = {
  /** The part in it, with its picture. */
  part: async (name: string, bytes: Uint8Array, keeper: Keeper) => ({
    derived: await derive(keeper, await readPart(name, bytes, 1)),
    hasSettings: kindOf(name) === FileKind.PROJECT && hasSettings(bytes),
  }),

  /** The hash of its shape as an STL, to be looked at. */
  shape: async (name: string, bytes: Uint8Array, { blobs }: Keeper): Promise<string> =>
    blobs.put(writeStl(await readPart(name, bytes))),

  /** The 3D files in it. */
  contents: async (name: string, bytes: Uint8Array, { blobs }: Keeper): Promise<FoundFile[]> => {
    const files = isZipFile(name)
      ? partsInZip(bytes)
      : new Map(isPartFile(name) ? [["", bytes]] : []);
    const found: FoundFile[] = [];
    for (const [inside, content] of files) {
      const kind = kindOf(inside || name);
      const sha256 = inside ? await blobs.put(content) : "";
      const plates = kind === FileKind.PROJECT ? platesIn(content) : 0;
      const more = { plates, hasSettings: plates > 0 && hasSettings(content) };
      found.push({ inside, sha256, size: content.length, kind, ...more });
    }
    return found;
  },

  project: async (_: string, bytes: Uint8Array, keeper: Keeper): Promise<ReadProject> => {
    const { settings, plates } = readProject(bytes);
    const objects = new Map<ProjectObject, ReadObject>();
    for (const { object } of plates.flatMap(({ copies }) => copies))
      if (!objects.has(object)) objects.set(object, await kept(object, keeper));
    const project = { settings, plates: plates.map((plate) => laidOn(plate, objects)) };
    checkTold(project, objects.values());
    return project;
  },
};

/** In bytes: what each bed and each part on it is told of a project. More would hold up everybody. */
const MOST_TOLD = 16 * 2 ** 20;

/** A small file can have thousands of copies, each with thousands of painted triangles. */
function checkTold({ settings, plates }: ReadProject, objects: Iterable<ReadObject>): void {
  const sizes = new Map(Array.from(objects, (object) => [object, serialize(object).length]));
  const parts = plates.flatMap(({ copies }) => copies.map(({ object }) => sizes.get(object) ?? 0));
  const { length } = serialize(settings);
  const beside = plates.map(({ lost }) => length + serialize(lost).length);
  const told = [...parts, ...beside].reduce((sum, size) => sum + size, 0);
  if (told > MOST_TOLD)
    throw new Unreadable("its parts carry more settings or painted supports than quarn takes");
}

/** What cannot be read is said when it is drawn or brought in. */
function platesIn(bytes: Uint8Array): number {
  try {
    return readProject(bytes).plates.length;
  } catch {
    return 0;
  }
}

async function kept({ soup, volumes, ...told }: ProjectObject, keeper: Keeper) {
  const object: ReadObject = { ...told, derived: await derive(keeper, checked(soup)), volumes: [] };
  for (const { soup, ...volume } of volumes)
    object.volumes.push({
      ...volume,
      meshSha256: await keeper.blobs.put(writeStl(checked(soup))),
    });
  return object;
}

function laidOn(
  { copies, ...told }: ProjectPlate,
  objects: ReadonlyMap<ProjectObject, ReadObject>,
): ReadPlate {
  const boxes = copies.map(({ object, matrix }) => boundsOf(standing(object.soup, matrix)));
  const [left = 0, front = 0] = [0, 1].map((i) => Math.min(...boxes.map(({ min }) => min[i] ?? 0)));
  const [right = 0, back = 0] = [0, 1].map((i) => Math.max(...boxes.map(({ max }) => max[i] ?? 0)));
  return {
    ...told,
    width: right - left,
    depth: back - front,
    copies: copies.map(({ object, rotation, yawDegrees }, i) => {
      const [x = 0, y = 0] = boxes[i]?.min ?? [];
      return {
        object: objects.get(object) as ReadObject,
        rotation,
        place: { x: x - left, y: y - front, yawDegrees },
      };
    }),
  };
}
