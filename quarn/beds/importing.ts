import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  BedSchema,
  FileKind,
  type FileRef,
  type SliceSettingsSchema,
  TaskKind,
} from "../../protocol";
import type { ReadObject, ReadPlate } from "../library/file-reader";
import { libraryOf, newId, placeOf } from "../library/library";
import { fileReaders } from "../library/reader-process";
import { tasksOf } from "../notices/tasks";
import type { Quarn } from "../quarn";
import { folderAt, makeFolder } from "./folders";
import { plateOf } from "./plates";
import { Account } from "./project-account";
import { bedSettings, itemSettings } from "./project-settings";
import { setsOf } from "./sets";

const IMPORT_MS = 1500;
const ENDING = /\.3mf$/i;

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
    const project = await fileReaders(quarn).read("project", file);
    await takes(IMPORT_MS);
    return quarn.change(() => {
      if (folderId) folderAt(quarn, folderId);
      const several = project.plates.length > 1;
      const folder = several ? makeFolder(quarn, name.replace(ENDING, ""), folderId) : undefined;
      const into = folder?.id ?? folderId;
      const path = placeOf(file?.device ?? "", file?.path ?? "");
      const parts = new Map<ReadObject, ReturnType<typeof partOf>>();
      const partFor = (object: ReadObject) => {
        const part = parts.get(object) ?? partOf(quarn, object, path);
        parts.set(object, part);
        return part;
      };
      const made = project.plates.map((plate) => {
        const account = new Account();
        account.keep("its parts");
        if (plate.copies.length > 1) account.keep("how they lie to one another");
        for (const what of plate.lost) account.drop(what);
        const settings = bedSettings(project.settings, plate, account);
        const bed = bedFor(quarn, plate, settings);
        // Where things lie relative to one another stays; the whole is put in the middle.
        const x = (bed.width - plate.width) / 2;
        const y = (bed.depth - plate.depth) / 2;
        const items = plate.copies.map(({ object, rotation, place }) => ({
          ...itemSettings(project.settings, object, settings, account),
          ...partFor(object),
          id: newId(),
          engrave: true,
          rotation,
          placement: { ...place, x: x + place.x, y: y + place.y },
        }));
        return {
          name: plate.name || (several ? `Plate ${plate.number}` : name.replace(ENDING, "")),
          items,
          settings,
          plate: bed,
          folderId: into,
          addedBy: by,
          note: `Plate ${plate.number} of ${name}.\n${account}`,
        };
      });
      return { beds: setsOf(quarn).add(made, { what: `imported ${name}`, by }), folder };
    });
  });
}

/** What the beds of a project are laid out on: a plate that has room for all that lies there. */
function bedFor(
  quarn: Quarn,
  { width, depth, copies }: ReadPlate,
  settings: MessageInitShape<typeof SliceSettingsSchema>,
) {
  const items = copies.map(({ object, rotation }) => {
    const { x, y, z } = object.derived.mesh;
    return { mesh: { x, y, z }, rotation };
  });
  const target = { any: true };
  return plateOf(quarn, create(BedSchema, { settings, target, items, plate: { width, depth } }));
}

/** The library's part that an object of the project is, as it was then; a new one when there is none. */
function partOf(quarn: Quarn, { name, derived }: ReadObject, projectPath: string) {
  const library = libraryOf(quarn);
  for (const entry of quarn.entries.list()) {
    const known = entry.name === name && library.withShape(entry.id, derived.previewSha256);
    if (known) return { entryId: entry.id, revisionId: known.id, name };
  }
  // It is one part of that file, not what the file as a whole is read as.
  const path = projectPath && `${projectPath}/${name}`;
  const { id, latest } = library.add({ name, kind: FileKind.PROJECT, path }, derived);
  return { entryId: id, revisionId: latest?.id ?? "", name };
}
