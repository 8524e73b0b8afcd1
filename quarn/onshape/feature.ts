/*
 * Answers the Onshape service from the in-memory catalogue, after waits on the quarn's clock that
 * stand for a remote answer. A request names its document, element and branch by id; the branch
 * becomes a state number, and that decides which parts exist. Part studios and assemblies take
 * different ways to their parts but share one listing step, which also asks the library and the
 * registry. Edits kept from earlier runs are played back at start, before which the catalogue
 * would show its original sizes.
 */
import { ElementType, OnshapeService } from "../../protocol";
import { having } from "../../rules/search-words";
import { type Feature, serve } from "../feature";
import { libraryOf } from "../library/library";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { hasRegistry } from "../settings/settings";
import { documents, FOLDERS, type StudioDocument, type StudioFolder } from "./catalogue";
import {
  branchesOf,
  copyIds,
  type Found,
  heldBy,
  microversionOf,
  partsIn,
  stateOf,
  variantOf,
  versionOf,
  workspaceOf,
} from "./documents";
import { editPart, playEdits } from "./edits";
import { linkTo, linkToPart, pictureAt } from "./pictures";
import { reachOf, type Status } from "./reach";
import { FILTERS, registrationOf } from "./registry";

/** How long Onshape takes for an answer, and for telling copies apart, part by part. */
const ANSWER_MS = 350;
const PARTS_MS = 700;
const COPIES_MS = 2500;
const EACH_MS = 60;
const PICTURE_MS = 80;

/** So many documents are listed at once. */
const LISTED = 100;
const RECENT = 24;

const LINK = /documents\/([0-9a-f]{24})(?:\/([wv])\/([0-9a-f]{24}))?/;

const documentAt = (id: string) =>
  found(
    documents().find((doc) => doc.id === id),
    "the document",
  );

const shown = (doc: StudioDocument) => ({
  id: doc.id,
  name: doc.name,
  owner: doc.owner,
  thumbnail: linkTo(doc),
  defaultWorkspaceId: workspaceOf(doc).id,
});

/** From the top down to the folder of this id. */
function pathTo(id: string): StudioFolder[] {
  const folder = FOLDERS.find((one) => one.id === id);
  // The top has no folder of its own, so an empty parent ends the climb: the folder "2022" gives
  // Archive, then 2022. An unknown id gives an empty path.
  return folder ? [...pathTo(folder.parent), folder] : [];
}

/** A part as it is listed in a document. */
function listed(quarn: Quarn, doc: StudioDocument, one: Found, count: number) {
  const { doc: from, element, part, state, configuration } = one;
  // Compared by identity, which holds because heldBy hands back the very document it was given
  // when an instance names no other.
  const isElsewhere = from !== doc;
  return {
    documentId: from.id,
    documentName: from.name,
    versionId: isElsewhere ? versionOf(from, state).id : "",
    microversion: isElsewhere ? microversionOf(from, state) : "",
    elementId: element.id,
    elementName: element.name,
    partId: part.id,
    name: part.name,
    configuration,
    count,
    sameAs: "",
    standardContent: part.bought ?? false,
    registration: hasRegistry(quarn) ? registrationOf(one) : undefined,
    variant: variantOf(one),
    entryId: libraryOf(quarn).fromOnshape(from.id, element.id, part.id, configuration)?.id ?? "",
    thumbnail: linkToPart(one),
  };
}

export const onshape: Feature = {
  services: [
    serve(OnshapeService, (quarn) => {
      const answer = async <T>(work: () => T): Promise<T> => {
        await quarn.clock.takes(ANSWER_MS);
        // Runs after the wait, so it reads the catalogue as it is by then, edits included.
        return work();
      };
      return {
        onshapeStatus: () => reachOf(quarn).status,
        listDocuments: ({ query }) =>
          answer(() => {
            const fits = having(query);
            const some = documents().filter(({ name, owner }) => fits(`${name} ${owner}`));
            // A blank query gives the first 24, which are the latest changed, as an edit moves its
            // document to the front.
            return { documents: some.slice(0, query.trim() ? LISTED : RECENT).map(shown) };
          }),
        listFolder: ({ folderId }) =>
          answer(() => {
            const path = pathTo(folderId);
            // The top has an empty id and an empty path too, so just a named folder can be
            // refused.
            if (folderId) found(path[0], "the folder");
            return {
              path,
              folders: FOLDERS.filter(({ parent }) => parent === folderId),
              documents: documents()
                .filter(({ folder }) => folder === folderId)
                .map(shown),
            };
          }),
        getDocument: ({ document }) =>
          answer(() => {
            const [, id = "", , branchId] = LINK.exec(document) ?? [];
            const doc = documentAt(id);
            const branches = branchesOf(doc);
            // Old versions are many, so only the newest are listed.
            const recent = branches.slice(0, 3);
            // Set just for a branch that the short list leaves out. "Drill guides" lists its
            // workspace, V5 and "V4 - metric": a link to V2 fills this, one to V5 does not.
            const linkedBranch = branches.slice(3).find((branch) => branch.id === branchId);
            return { document: shown(doc), branches: recent, linkedBranch };
          }),
        listElements: ({ documentId, branch }) =>
          answer(() => {
            const doc = documentAt(documentId);
            const elements = doc.elements.map((element) => ({
              id: element.id,
              name: element.name,
              type: element.type,
              thumbnail: linkTo(doc, branch, element),
            }));
            return { elements };
          }),
        listParts: async ({ documentId, branch, elementId, copies }) => {
          const doc = documentAt(documentId);
          const element = found(
            doc.elements.find(({ id }) => id === elementId),
            "the element",
          );
          // "Kitchen herbs" at V1 is state 0 and still has its saucer, gone from state 1 on; an id
          // that is no version's gives the last state.
          const state = stateOf(doc, branch);
          const isStudio = element.type === ElementType.PART_STUDIO;
          // Telling copies apart in a studio of 64 parts takes 2500 + 64 × 60 = 6340 ms.
          const ms = copies ? COPIES_MS + EACH_MS * element.parts.length : PARTS_MS;
          await quarn.clock.takes(ms);
          const filters = hasRegistry(quarn) ? [...FILTERS] : [];
          if (!isStudio) {
            const parts = element.instances.flatMap((instance) => {
              const one = heldBy(doc, state, instance);
              return one ? listed(quarn, doc, one, instance.count) : [];
            });
            return { parts, filters };
          }
          const parts = partsIn(doc, element, state).flatMap((one) => {
            const first = listed(quarn, doc, one, 1);
            // A part with three copies gives three entries of count 1. The later ones point to the
            // first just when copies were asked for, and drop its library entry, which was looked
            // up by the first one's id.
            const others = copyIds(one.part)
              .slice(1)
              .map((partId) => ({
                ...first,
                partId,
                sameAs: copies ? one.part.id : "",
                entryId: "",
              }));
            return [first, ...others];
          });
          return { parts, filters };
        },
        thumbnail: async ({ href }) => {
          await quarn.clock.takes(PICTURE_MS);
          // A link that leads to no part gives empty bytes instead of failing.
          return { png: await pictureAt(href) };
        },
      };
    }),
  ],
  start: playEdits,
  controls: (quarn) => ({
    /** Somebody changes the part of this name there. */
    editInOnshape: (part: string) => {
      // Where several documents have a part of this name, the first in the catalogue is changed
      // and moves to the front, so a later call grows the same part again: 1, 1.06, 1.1236.
      editPart(quarn, part);
      return undefined;
    },
    /** What is said of the way to Onshape, whatever the agents say; {} for nothing. */
    onshape: (status: Partial<Status>) => reachOf(quarn).play(status),
  }),
};
