/*
 * Answers the calls about beds and folders, and ties seeding and the followers of prints and
 * printers to the start of the part. The handlers work out who is calling and look up the beds or
 * folders named, then leave the changes to the sets, the folder functions or the import. Reading
 * takes two paths: a binary request for the whole list gets the stored bytes, other requests get
 * records that are filtered and sorted.
 */
import { BinaryWriter, WireType } from "@bufbuild/protobuf/wire";
import {
  type Bed,
  BedService,
  FolderService,
  type ListBedsResponse,
  ListBedsResponseSchema,
} from "../../../protocol";
import { newId } from "../library/library";
import { callerOf, type Part, serve } from "../part";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { changeFolder, deleteFolder, folderAt, makeFolder, moveBeds, moveFolders } from "./folders";
import { importProject } from "./importing";
import { followPrinters } from "./plates";
import { seedBeds } from "./seed";
import { setsOf } from "./sets";
import { followPrints } from "./standing";

/**
 * The handlers that get, copy and move beds share this lookup, so a missing bed is refused in the
 * same words.
 */
const bedAt = (quarn: Quarn, id: string) => found(quarn.beds.get(id), "the bed");

/**
 * Creation times are bigints, which a sort cannot take as a difference, hence the comparisons.
 * Equal times fall back to the id, so that the order does not change between calls; the seeded
 * "Pots" and "Saucers", both 41 days old, are such a pair.
 */
const newestFirst = (a: Bed, b: Bed) =>
  a.createdAt === b.createdAt ? (a.id < b.id ? -1 : 1) : a.createdAt < b.createdAt ? 1 : -1;

/** Thousands of beds go out in the form in which they are kept, not written anew each time. */
function everyBed(quarn: Quarn): ListBedsResponse {
  const rows = [...quarn.beds.rows.values()].sort((a, b) => newestFirst(a.record, b.record));
  const { number } = ListBedsResponseSchema.field.beds;
  // The list itself stays empty, and each stored bed is added as an unknown field under the number
  // of `beds`. The binary writer puts unknown fields out as they are, so the receiver reads an
  // ordinary list. The data must begin with its length, which BinaryWriter's bytes() writes ahead
  // of the content.
  return {
    $typeName: "quarn.v1.ListBedsResponse",
    beds: [],
    $unknown: rows.map(({ bytes }) => ({
      no: number,
      wireType: WireType.LengthDelimited,
      data: new BinaryWriter().bytes(bytes).finish(),
    })),
  };
}

/** The same bed once more, with parts and ids of its own. */
function copyOf({ name, title, folderId, items, settings, target, tags, note }: Bed) {
  // Fields are picked by name, so that the creation time, the slice and its state stay behind with
  // the old bed. Parts keep their placement but get a new id and lose their uid.
  return {
    name: `${name || title} copy`,
    folderId,
    settings,
    target,
    tags,
    note,
    items: items.map((item) => ({ ...item, id: newId(), uid: "", uidCustom: false })),
  };
}

export const beds: Part = {
  services: [
    serve(BedService, (quarn) => {
      const sets = setsOf(quarn);
      return {
        listBeds: ({ ids, groupIds }, context) => {
          // Naming neither beds nor groups means asking for all of them.
          const all = ids.length + groupIds.length === 0;
          // JSON leaves unknown fields out, so the answer of everyBed would arrive there as an
          // empty list.
          const json = context.requestHeader.get("Content-Type")?.includes("json");
          if (all && !json) return everyBed(quarn);
          // A bed that matches by both id and group still comes once, since the beds are filtered
          // rather than the ids looked up.
          const asked = (bed: Bed) => ids.includes(bed.id) || groupIds.includes(bed.groupId);
          return {
            beds: quarn.beds
              .list()
              .filter((bed) => all || asked(bed))
              .sort(newestFirst),
          };
        },
        getBed: ({ id }) => ({ bed: bedAt(quarn, id) }),
        createBed: ({ folderId }, context) => {
          const by = callerOf(quarn, context);
          if (folderId) folderAt(quarn, folderId);
          const [bed] = sets.add([{ folderId, addedBy: by }], { what: "made the bed", by });
          return { bed };
        },
        copyBed: ({ bedId }, context) => {
          const by = callerOf(quarn, context);
          const bed = bedAt(quarn, bedId);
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
        restoreBedVersion: ({ groupId, number }, context) => ({
          beds: sets.restore(groupId, number, callerOf(quarn, context)),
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
          // An empty id means no folder, so there is nothing to check.
          if (toFolderId) folderAt(quarn, toFolderId);
          moveFolders(quarn, folderIds, toFolderId);
          const moving = bedIds.map((id) => bedAt(quarn, id));
          moveBeds(quarn, moving, toFolderId, callerOf(quarn, context));
          return {};
        },
      };
    }),
  ],
  seed: seedBeds,
  start(quarn) {
    followPrints(quarn);
    followPrinters(quarn);
  },
};
