/*
 * Reads a 3MF project and makes beds of its plates, with their parts entered in the library. The
 * slow work comes first: the bytes are fetched and parsed, and derivedAll turns each plate into a
 * list of Put while it stores the volumes' meshes. A single change then makes the folder, the
 * library entries and the beds from those lists. An Account for each plate is passed through the
 * settings functions and ends up as text in that bed's note.
 */
import { type FileRef, TaskKind, VolumeKind } from "../../../protocol";
import { bytesOf } from "../library/bringing";
import { libraryOf, newId, placeOf } from "../library/library";
import { type Derived, derive, kindOf } from "../library/reading";
import { boundsOf } from "../mesh/soup";
import { writeStl } from "../mesh/stl";
import {
  type Project,
  type ProjectObject,
  type ProjectPlate,
  readProject,
  type Settings,
} from "../mesh/three-mf";
import { tasksOf } from "../notices/tasks";
import type { Quarn } from "../quarn";
import { invalid } from "../refusals";
import { folderAt, makeFolder } from "./folders";
import { Account, bedSettings, itemSettings, kindOfVolume } from "./project-settings";
import { setsOf } from "./sets";

const IMPORT_MS = 1500;
/**
 * Matches only at the end and in either case, so "Box.3MF" gives "Box".
 */
const ENDING = /\.3mf$/i;

interface Volume {
  id: string;
  kind: VolumeKind;
  name: string;
  meshSha256: string;
  settings: Settings;
}

/**
 * A kind that is missing here is put down in the account as plain "volumes".
 */
const VOLUME_WORDS: Partial<Record<VolumeKind, string>> = {
  [VolumeKind.NEGATIVE]: "negative parts",
  [VolumeKind.MODIFIER]: "modifiers",
  [VolumeKind.SUPPORT_BLOCKER]: "support blockers",
  [VolumeKind.SUPPORT_ENFORCER]: "support enforcers",
};

/**
 * x and y are the low corner of the object's bounding box on the plate, not the origin of its
 * mesh.
 */
type Put = { object: ProjectObject; x: number; y: number; derived: Derived; volumes: Volume[] };

/** Each plate of the project becomes a bed; several come into a new folder named after the file. */
export function importProject(
  quarn: Quarn,
  file: FileRef | undefined,
  folderId: string,
  by: string,
) {
  const name = file?.name ?? "";
  const task = { kind: TaskKind.IMPORT_PROJECT, name };
  return tasksOf(quarn).run(task, async ({ takes }) => {
    const bytes = await bytesOf(quarn, file);
    const plates: Put[][] = [];
    const project = projectIn(name, bytes);
    // Plates are derived one after another and in order, because the index of a plate is used
    // again below to look up its name in the project.
    for (const plate of project.plates) plates.push(await derivedAll(quarn, plate));
    await takes(IMPORT_MS);
    return quarn.change(() => {
      // The result is dropped: the call is there to check the folder before anything is made. An
      // empty id skips it.
      if (folderId) folderAt(quarn, folderId);
      const several = plates.length > 1;
      const folder = several ? makeFolder(quarn, name.replace(ENDING, ""), folderId) : undefined;
      const into = folder?.id ?? folderId;
      const source = { sha256: file?.sha256 ?? "", name };
      const path = placeOf(file?.device ?? "", file?.path ?? "");
      const made = plates.map((plate, i) => {
        const account = new Account();
        account.keep("its parts");
        account.keep("where they lie");
        const settings = bedSettings(project, account);
        // What itemOf gives is spread last, so its id, name and placement win over settings of the
        // same name.
        const items = plate.map((put) => ({
          ...itemSettings(project, put.object, account),
          ...itemOf(quarn, put, source, path),
        }));
        for (const { kind } of items.flatMap(({ volumes }) => volumes))
          account.keep(VOLUME_WORDS[kind] ?? "volumes");
        // A plate's own name comes first. Without one, the second of several is "Plate 2", while a
        // lone plate of "Box.3mf" is "Box". The account is turned into text only here, after the
        // settings and volumes have been entered in it.
        return {
          name: project.plates[i]?.name || (several ? `Plate ${i + 1}` : name.replace(ENDING, "")),
          items,
          settings,
          folderId: into,
          addedBy: by,
          note: `Plate ${i + 1} of ${name}.\n${account}`,
        };
      });
      return { beds: setsOf(quarn).add(made, { what: `imported ${name}`, by }), folder };
    });
  });
}

/**
 * Whatever the reader throws becomes a refusal that names the file.
 */
function projectIn(name: string, bytes: Uint8Array): Project {
  try {
    return readProject(bytes);
  } catch (error) {
    throw invalid(`${name} could not be read: ${error instanceof Error ? error.message : error}`);
  }
}

/** Where things lie relative to one another stays; the whole is put in the middle of the plate. */
async function derivedAll(quarn: Quarn, { objects }: ProjectPlate): Promise<Put[]> {
  const boxes = objects.map(({ soup }) => boundsOf(soup));
  // With no objects this gives NaN, which does no harm since the loop below then has nothing to
  // place.
  const middle = (axis: 0 | 1) =>
    (Math.min(...boxes.map(({ min }) => min[axis])) +
      Math.max(...boxes.map(({ max }) => max[axis]))) /
    2;
  // One shift for the whole plate keeps the distances between objects. If they span 10 to 50 in x,
  // the middle is 30 and the shift 98, so they come to lie from 108 to 148, around 128.
  const [x, y] = [128 - middle(0), 128 - middle(1)];
  const put: Put[] = [];
  for (const [i, object] of objects.entries()) {
    const { min } = boxes[i] as (typeof boxes)[number];
    const derived = await derive(quarn, object.soup);
    const volumes: Volume[] = [];
    for (const { kind, name, soup, settings } of object.volumes) {
      const meshSha256 = await quarn.blobs.put(writeStl(soup));
      volumes.push({ id: newId(), kind: kindOfVolume(kind), name, meshSha256, settings });
    }
    put.push({ object, x: min[0] + x, y: min[1] + y, derived, volumes });
  }
  return put;
}

/**
 * Uses an entry of the library again when its name and the preview of its latest revision both
 * match; a match with an older revision does not count. Otherwise a new entry is added with the
 * file as its source.
 */
function itemOf(
  quarn: Quarn,
  { object: { name }, x, y, derived, volumes }: Put,
  file: { sha256: string; name: string },
  path: string,
) {
  const library = libraryOf(quarn);
  const known = quarn.entries
    .list()
    .find((entry) => entry.name === name && entry.latest?.previewSha256 === derived.previewSha256);
  const entry = known ?? library.add({ name, kind: kindOf(file.name), path }, { ...derived, file });
  return {
    id: newId(),
    entryId: entry.id,
    revisionId: entry.latest?.id ?? "",
    name,
    engrave: true,
    volumes,
    placement: { x, y, yawDegrees: 0 },
  };
}
