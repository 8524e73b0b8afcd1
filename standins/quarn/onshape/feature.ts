/*
 * Answers the Onshape service from the fixed documents next door: searching, folders, branches,
 * elements, parts and pictures. A request's branch becomes a state number, which decides the parts
 * that are listed. Thumbnails are sent as addresses, which the client hands back to have the
 * picture drawn. The connection status is the one thing here that can be changed from outside,
 * through `controls`.
 */
import { ElementType, OnshapeService, Topic } from "../../../protocol";
import { type Feature, serve } from "../feature";
import { libraryOf } from "../library/library";
import { picture } from "../mesh/picture";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import {
  branchesOf,
  DOCUMENTS,
  FOLDERS,
  partsAt,
  registrationOf,
  type StudioDocument,
  shapeAt,
  stateOf,
  workspaceOf,
} from "./documents";

/** What this quarn reaches Onshape through; changed by whoever drives the simulation. */
type Status = { connected: boolean; signedIn: boolean; agent: string; detail: string };

const statusOf = (quarn: Quarn) =>
  quarn.note<Status>("onshape", {
    connected: true,
    signedIn: true,
    agent: quarn.identity.name,
    detail: "",
  });

/**
 * The workspace or version part may be missing; then the link names just the document.
 */
const LINK = /documents\/([0-9a-f]{24})(?:\/([wv])\/([0-9a-f]{24}))?/;

const documentAt = (id: string) =>
  found(
    DOCUMENTS.find((doc) => doc.id === id),
    "the document",
  );

/**
 * The thumbnail has the form that `pictureAt` takes apart: document, then element.
 */
const shown = (doc: StudioDocument) => ({
  id: doc.id,
  name: doc.name,
  owner: doc.owner,
  thumbnail: `${doc.id}/${doc.elements[0]?.id}`,
  defaultWorkspaceId: workspaceOf(doc).id,
});

/**
 * By address, and shared by all quarns in the process. Nothing is cleared, as the documents and
 * thus their pictures stay the same.
 */
const pictures = new Map<string, Uint8Array>();

/** A picture's address names a document, an element and perhaps a part. */
async function pictureAt(href: string): Promise<Uint8Array> {
  const [docId, elementId, partId] = href.split("/");
  const doc = DOCUMENTS.find(({ id }) => id === docId);
  const element = doc?.elements.find(({ id }) => id === elementId);
  // An element is shown by its first part. The search goes through all its parts, so one that
  // later versions no longer have still gets a picture.
  const part = partId ? element?.parts.find(({ id }) => id === partId) : element?.parts[0];
  // An unknown address gives empty bytes rather than an error.
  if (!doc || !part) return new Uint8Array();
  const known = pictures.get(href);
  if (known) return known;
  // Drawn in the workspace's state, whichever version is being looked at.
  const drawn = await picture([{ soup: shapeAt(part, doc.versions.length), color: "#c9a45c" }]);
  pictures.set(href, drawn);
  return drawn;
}

export const onshape: Feature = {
  services: [
    serve(OnshapeService, (quarn) => ({
      onshapeStatus: () => statusOf(quarn).value,
      listDocuments: ({ query }) => {
        const words = query.toLowerCase().split(/\s+/).filter(Boolean);
        // The words may come in any order: "tool wall" finds "Wall tool system". A query without
        // words fits every document.
        const fits = ({ name }: StudioDocument) =>
          words.every((word) => name.toLowerCase().includes(word));
        return { documents: DOCUMENTS.filter(fits).map(shown) };
      },
      listFolder: ({ folderId }) => {
        // Without an id this is the top level, which shows the folders and the documents that are
        // in none. Folders hold no folders themselves.
        const folder = folderId
          ? found(
              FOLDERS.find(({ id }) => id === folderId),
              "the folder",
            )
          : undefined;
        return {
          path: folder ? [folder] : [],
          folders: folder ? [] : FOLDERS,
          documents: DOCUMENTS.filter((doc) => doc.folder === (folder?.name ?? "")).map(shown),
        };
      },
      getDocument: ({ document }) => {
        // The third place, the letter w or v, is skipped. Text that is no such link leaves the id
        // "", which no document has.
        const [, id = "", , branchId] = LINK.exec(document) ?? [];
        const doc = documentAt(id);
        const branches = branchesOf(doc);
        // Old versions are many, so only the newest are listed.
        const listed = branches.slice(0, 2);
        // Set just when the link leads to a branch beyond those listed. With two versions the
        // workspace and V2 are listed, so a link to V1 brings V1 along here.
        const linkedBranch = branches.slice(2).find((branch) => branch.id === branchId);
        return { document: shown(doc), branches: listed, linkedBranch };
      },
      listElements: ({ documentId }) => {
        const doc = documentAt(documentId);
        return {
          elements: doc.elements.map((element) => ({
            id: element.id,
            name: element.name,
            type: element.type,
            thumbnail: `${doc.id}/${element.id}`,
          })),
        };
      },
      listParts: ({ documentId, branch, elementId, copies }) => {
        const doc = documentAt(documentId);
        const element = found(
          doc.elements.find(({ id }) => id === elementId),
          "the element",
        );
        const state = stateOf(doc, branch);
        const studio = element.type === ElementType.PART_STUDIO;
        const parts = partsAt(element, state).flatMap((part) => {
          const one = {
            documentId: doc.id,
            documentName: doc.name,
            versionId: "",
            microversion: "",
            elementId: element.id,
            elementName: element.name,
            partId: part.id,
            name: part.name,
            configuration: "",
            count: studio ? 1 : (part.copies ?? 1),
            standardContent: part.bought ?? false,
            registration: registrationOf(part),
            variant: part.variant ?? "",
            entryId: libraryOf(quarn).fromOnshape(doc.id, element.id, part.id)?.id ?? "",
            thumbnail: `${doc.id}/${element.id}/${part.id}`,
          };
          // An assembly has one line per part, with the number of copies in `count`.
          if (!studio) return [one];
          // A studio lists each copy as a part of its own.
          return Array.from({ length: part.copies ?? 1 }, (_, i) =>
            i === 0
              ? one
              : { ...one, partId: `${part.id}${i}`, sameAs: copies ? part.id : "", entryId: "" },
          );
        });
        return { parts, filters: [] };
      },
      thumbnail: async ({ href }) => ({ png: await pictureAt(href) }),
    })),
  ],
  controls: (quarn) => ({
    // Fields that are not given keep their value. The note is set before the change is told, so
    // whoever asks again on hearing of it gets the new status.
    onshape: (status: Partial<Status>) => {
      const note = statusOf(quarn);
      note.value = { ...note.value, ...status };
      quarn.changes.tell(Topic.ONSHAPE);
      quarn.changes.send();
      return note.value;
    },
  }),
};
