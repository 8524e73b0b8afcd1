/*
 * Stands in for Onshape with a fixed set of documents, whose ids are hashed from names and
 * positions. A document's history is a row of numbered states, its versions from 0 and then the
 * workspace, and each part tells by state number when it grows or disappears. Branches and
 * microversions are turned into such a number first; which parts there are and how large they are
 * follows from it. `partAt` and `newsOf` go the other way, from a stored reference back to a part
 * and its state.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  BranchKind,
  ElementType,
  type OnshapeBranch,
  type OnshapeRef,
  type Registration,
  RegistrationSchema,
  RegistryState,
} from "../../../protocol";
import { sha256 } from "../blobs";
import { DEMO_PARTS } from "../mesh/demo-parts";
import { part } from "../mesh/shapes";
import { type Soup, transformed } from "../mesh/soup";

/** Someone changed the part after this version: it is that much bigger from the next one on. */
type Change = { after: number; scale: number };

export type StudioPart = {
  id: string;
  name: string;
  /** The demo part whose shape it has. */
  shape: string;
  /**
   * Absent means one. An assembly lists them as a count, a part studio as separate parts.
   */
  copies?: number;
  bought?: true;
  change?: Change;
  /** The first version that no longer has it. */
  goneFrom?: number;
  variant?: string;
  registration?: MessageInitShape<typeof RegistrationSchema>;
};

export type StudioElement = {
  id: string;
  name: string;
  type: ElementType;
  parts: StudioPart[];
};

export type StudioDocument = {
  id: string;
  name: string;
  owner: string;
  folder: string;
  /** Oldest first. */
  versions: string[];
  elements: StudioElement[];
};

/** Ids look as Onshape's do and stay the same from run to run. */
export const idOf = (...words: (string | number)[]) =>
  sha256(Buffer.from(words.join("/"))).slice(0, 24);

/**
 * The id is left out because `document` gives it by position.
 */
const printed = (
  name: string,
  shape: string,
  more: Partial<StudioPart> = {},
): Omit<StudioPart, "id"> => ({ name, shape, ...more });

/**
 * Document ids come from the name alone, so two documents must not share one, and a new name means
 * new ids for all that is in it. Part ids come from the position, JHD, JKD and so on, so a part
 * put in front of others shifts theirs. There are ten letters, so an element can have ten parts at
 * most.
 */
const document = (
  folder: string,
  name: string,
  owner: string,
  versions: string[],
  elements: Record<string, Omit<StudioPart, "id">[]>,
): StudioDocument => ({
  id: idOf(name),
  name,
  owner,
  folder,
  versions,
  elements: Object.entries(elements).map(([element, parts]) => ({
    id: idOf(name, element),
    name: element,
    type: element.endsWith("assembly") ? ElementType.ASSEMBLY : ElementType.PART_STUDIO,
    parts: parts.map((one, i) => ({ id: `J${"HKLMNPQRST"[i]}D`, ...one })),
  })),
});

/**
 * The version held and the newest one are the same here, so the registration reads as up to date.
 */
const known = (
  version: string,
  message: string,
  kind = "printed",
): MessageInitShape<typeof RegistrationSchema> => ({
  state: RegistryState.KNOWN,
  kind,
  version,
  versionMark: version,
  versionMessage: message,
  newestMark: version,
  newestMessage: message,
});

/**
 * A document with the folder "" lies at the top level. In the first document V1 is state 0 and V2
 * state 1, so the rack in "Rails" has its plain size in V1 and is 1.05 times as large in V2 and
 * the workspace. The saucer, gone from state 1, is in V1 alone.
 */
export const DOCUMENTS: readonly StudioDocument[] = [
  document("Workshop", "Wall tool system", "Ida Holm", ["V1 - first print", "V2 - thicker walls"], {
    Rails: [
      printed("Screwdriver rack", "rack", {
        change: { after: 1, scale: 1.05 },
        registration: {
          ...known("V2", "Thicker walls"),
          partId: "R-101",
          name: "Screwdriver rack",
        },
      }),
      printed("Shelf bracket", "bracket", {
        copies: 2,
        registration: { ...known("V2", "Thicker walls"), partId: "R-102", name: "Shelf bracket" },
      }),
      printed("Coat hook", "hook", { copies: 3 }),
    ],
    "Wall assembly": [
      printed("Screwdriver rack", "rack"),
      printed("Shelf bracket", "bracket", { copies: 4 }),
      printed("Wood screw 4 × 30", "clip", { copies: 12, bought: true }),
    ],
  }),
  document("Workshop", "Camera slider drive", "Ida Holm", ["V1"], {
    Gears: [
      printed("Gear 24 teeth", "gear"),
      printed("Gear 12 teeth", "pinion", { copies: 2 }),
      printed("Knob", "knob", { variant: "6 mm shaft" }),
    ],
  }),
  document("Home", "Kitchen herbs", "Tomas Berg", ["V1", "V2 - no saucer"], {
    Pots: [printed("Herb pot", "pot"), printed("Saucer", "saucer", { goneFrom: 1 })],
  }),
  document("", "Desk things", "Ida Holm", [], {
    Desk: [
      printed("Phone stand", "stand"),
      printed("Cable clip", "clip", { copies: 6 }),
      printed("Drawer handle", "handle"),
    ],
  }),
];

/**
 * The set leaves one of each name, and the filter drops the "" of the top level.
 */
export const FOLDERS = [...new Set(DOCUMENTS.map(({ folder }) => folder))]
  .filter(Boolean)
  .map((name) => ({ id: idOf("folder", name), name }));

export const workspaceOf = (doc: StudioDocument) => ({
  id: idOf(doc.name, "workspace"),
  name: "Main",
  kind: BranchKind.WORKSPACE,
});

/**
 * The workspace comes first, then the versions from the newest back; `getDocument` relies on this
 * order. The ids are made before the reversal, so they go by the version's own position.
 */
export const branchesOf = (doc: StudioDocument) => [
  workspaceOf(doc),
  ...doc.versions
    .map((name, i) => ({ id: idOf(doc.name, "version", i), name, kind: BranchKind.VERSION }))
    .reverse(),
];

/** Which state of the document a branch shows: versions from 0, the workspace after the last. */
export function stateOf(
  doc: StudioDocument,
  branch: Pick<OnshapeBranch, "id"> | undefined,
): number {
  // A branch that is missing or matches no version counts as the workspace: state 2 in a document
  // with two versions.
  const version = doc.versions.findIndex((_, i) => idOf(doc.name, "version", i) === branch?.id);
  return version < 0 ? doc.versions.length : version;
}

export const partsAt = (element: StudioElement, state: number) =>
  element.parts.filter(({ goneFrom = Infinity }) => state < goneFrom);

export const microversionOf = (doc: StudioDocument, state: number) =>
  idOf(doc.name, "state", state);

/**
 * With `after` 1, state 0 gives 1 and state 1 gives the new scale.
 */
const scaleAt = ({ change }: StudioPart, state: number) =>
  change && state >= change.after ? change.scale : 1;

/**
 * Scales the demo shape equally along the three axes, about the origin.
 */
export function shapeAt(one: StudioPart, state: number): Soup {
  const demo = DEMO_PARTS.find(({ key }) => key === one.shape);
  if (!demo) throw new Error(`there is no shape ${one.shape}`);
  const scale = scaleAt(one, state);
  return part(transformed(demo.shape(), [scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, scale, 0]));
}

export type Found = {
  doc: StudioDocument;
  element: StudioElement;
  part: StudioPart;
  state: number;
};

/** The part a reference names, in the state it was taken at; none when it is not there. */
export function partAt(ref: OnshapeRef): Found | undefined {
  const doc = DOCUMENTS.find(({ id }) => id === ref.documentId);
  const element = doc?.elements.find(({ id }) => id === ref.elementId);
  if (!doc || !element) return undefined;
  // Microversions are compared with those of the versions alone; the workspace's own is not found
  // and falls through to `stateOf`, which gives the workspace.
  const taken = doc.versions.findIndex((_, i) => microversionOf(doc, i) === ref.microversion);
  // A version id goes before the microversion. Without one, the microversion of state 0 gives 0,
  // and an unknown one gives the workspace.
  const state = ref.versionId || taken < 0 ? stateOf(doc, { id: ref.versionId }) : taken;
  const part = partsAt(element, state).find(({ id }) => id === ref.partId);
  return part && { doc, element, part, state };
}

export type News = { gone?: boolean; changed?: boolean; versionId?: string; versionName?: string };

/** What has become of a part since it was taken. */
export function newsOf(ref: OnshapeRef): News {
  const doc = DOCUMENTS.find(({ id }) => id === ref.documentId);
  const part = doc?.elements
    .find(({ id }) => id === ref.elementId)
    ?.parts.find(({ id }) => id === ref.partId);
  // A reference whose document, element or part is not in the list counts as gone.
  if (!doc || !part) return { gone: true };
  const at = doc.versions.findIndex((_, i) => microversionOf(doc, i) === ref.microversion);
  const was = ref.versionId
    ? stateOf(doc, { id: ref.versionId })
    : at < 0
      ? doc.versions.length
      : at;
  // A part from a version is compared with newer versions, one from a workspace with that.
  const last = ref.versionId ? doc.versions.length - 1 : doc.versions.length;
  // Stops at the first state that differs, so the version named is the one that brought the
  // change, not the newest. A rack taken from V1 has `was` 0 and `last` 1; at state 1 its scale is
  // 1.05 against 1, so "V2 - thicker walls" is reported. For a part from the workspace `was`
  // equals `last`, and nothing is compared.
  for (let state = was + 1; state <= last; state++) {
    const gone = state >= (part.goneFrom ?? Infinity);
    // Compared with the state it was taken at, not with the one before; a part that is gone does
    // not count as changed too.
    const changed = !gone && scaleAt(part, state) !== scaleAt(part, was);
    if (!gone && !changed) continue;
    const version = ref.versionId
      ? { versionId: idOf(doc.name, "version", state), versionName: doc.versions[state] ?? "" }
      : {};
    return { gone, changed, ...version };
  }
  return {};
}

export const registrationOf = ({ registration }: StudioPart): Registration | undefined =>
  registration && create(RegistrationSchema, registration);
