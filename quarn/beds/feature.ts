/*
 * Answers the calls about beds and folders. Handlers look up what an id names, find out who is
 * calling, and leave the work to the code for sets, folders and imports. Changes to beds carry the
 * caller's name along. The feature also brings the first beds and starts what keeps their print
 * states up to date.
 */
import { create } from "@bufbuild/protobuf";
import { type Bed, BedService, FolderService, ListBedsResponseSchema } from "../../protocol";
import { callerOf, type Feature, isBinary, serve } from "../feature";
import { newId } from "../library/library";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { followPrints } from "./bed-states";
import { changeFolder, deleteFolder, folderAt, makeFolder, moveBeds, moveFolders } from "./folders";
import { importProject } from "./importing";
import { seedBeds } from "./seed";
import { setsOf } from "./sets";

const bedAt = (quarn: Quarn, id: string) => found(quarn.beds.get(id), "the bed");

/**
 * Beds made at the same moment are put in order by id, so that the list comes out the same each
 * time.
 */
const newestFirst = (a: Bed, b: Bed) =>
  a.createdAt === b.createdAt ? (a.id < b.id ? -1 : 1) : a.createdAt < b.createdAt ? 1 : -1;

/** The same bed once more, with parts and ids of its own. */
function copyOf({ name, title, folderId, items, settings, target, plate, tags, note }: Bed) {
  // The group, version and print counts stay behind, since the copy starts its own life. A bed
  // without a name lends its title: one titled "Lamp" becomes "Lamp copy".
  return {
    name: `${name || title} copy`,
    folderId,
    settings,
    target,
    plate,
    tags,
    note,
    items: items.map((item) => ({ ...item, id: newId(), uid: "", uidCustom: false })),
  };
}

export const beds: Feature = {
  services: [
    serve(BedService, (quarn) => {
      const sets = setsOf(quarn);
      return {
        listBeds: ({ ids, groupIds }, context) => {
          const isAsked = (bed: Bed) => ids.includes(bed.id) || groupIds.includes(bed.groupId);
          // Asking for nothing in particular means all beds. An id that fits no bed is passed over
          // here, while `getBed` looks it up through `found`.
          const all = ids.length + groupIds.length === 0;
          const beds = quarn.beds
            .list()
            .filter((bed) => all || isAsked(bed))
            .sort(newestFirst);
          // JSON leaves out unknown fields, so such a caller gets the beds themselves. For a
          // binary one they go in as unknown fields under the number of `beds`, which protobuf
          // writes out as they are and the reader takes for the usual field.
          if (!isBinary(context)) return { beds };
          const answer = create(ListBedsResponseSchema);
          answer.$unknown = quarn.beds.asKept(ListBedsResponseSchema.field.beds.number, beds);
          return answer;
        },
        getBed: ({ id }) => ({ bed: bedAt(quarn, id) }),
        createBed: ({ folderId }, context) => {
          const by = callerOf(quarn, context);
          // An empty id means the top, where there is no folder to look up.
          if (folderId) folderAt(quarn, folderId);
          const [bed] = sets.add([{ folderId, addedBy: by }], { what: "made the bed", by });
          return { bed };
        },
        copyBed: ({ bedId }, context) => {
          const by = callerOf(quarn, context);
          const bed = bedAt(quarn, bedId);
          // The copy keeps the `folderId`, and so lands beside its original, but is put down to
          // the one who copied it.
          const copy = { ...copyOf(bed), addedBy: by };
          const [made] = sets.add([copy], { what: `copied ${bed.title}`, by });
          return { bed: made };
        },
        saveSets: ({ what, sets: states }, context) => ({
          beds: sets.save(states, { what, by: callerOf(quarn, context) }),
        }),
        listBedVersions: ({ groupId }) => ({
          versions: sets.versions(groupId),
          current: sets.versionOf(groupId),
        }),
        restoreBedVersion: ({ groupId, number, version }, context) => ({
          beds: sets.restore(groupId, number, callerOf(quarn, context), version),
        }),
        importProject: ({ file, folderId }, context) =>
          importProject(quarn, file, folderId, callerOf(quarn, context)),
      };
    }),
    serve(FolderService, (quarn) => {
      return {
        listFolders: () => ({ folders: quarn.folders.list() }),
        createFolder: ({ name, parentId }) => ({ folder: makeFolder(quarn, name, parentId) }),
        renameFolder: ({ id, name }) => {
          changeFolder(quarn, id, { name });
          return {};
        },
        deleteFolder: ({ id }, context) => {
          deleteFolder(quarn, id, callerOf(quarn, context));
          return {};
        },
        move: ({ bedIds, folderIds, toFolderId }, context) => {
          if (toFolderId) folderAt(quarn, toFolderId);
          moveFolders(quarn, folderIds, toFolderId);
          // All beds are looked up before the first one moves, so an unknown id leaves every bed
          // where it was.
          const moving = bedIds.map((id) => bedAt(quarn, id));
          moveBeds(quarn, moving, toFolderId, callerOf(quarn, context));
          return {};
        },
      };
    }),
  ],
  seed: seedBeds,
  start: followPrints,
};
