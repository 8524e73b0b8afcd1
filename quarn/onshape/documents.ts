import { BranchKind, type OnshapeBranch, type OnshapeRef } from "../../protocol";
import { DEMO_PARTS } from "../mesh/demo-parts";
import { part } from "../mesh/shapes";
import { type Soup, transformed } from "../mesh/soup";
import {
  documentNamed,
  documents,
  type Instance,
  idOf,
  type StudioDocument,
  type StudioElement,
  type StudioPart,
} from "./catalogue";

/** A part of a document in one of its states, perhaps made in one of several ways. */
export interface Found {
  doc: StudioDocument;
  element: StudioElement;
  part: StudioPart;
  state: number;
  configuration: string;
}

const last = ({ states }: StudioDocument) => states.length - 1;

export const workspaceOf = (doc: StudioDocument) => ({
  id: idOf(doc.name, "workspace"),
  name: "Main",
  kind: BranchKind.WORKSPACE,
});

export const versionOf = (doc: StudioDocument, state: number) => ({
  id: idOf(doc.name, "version", state),
  name: doc.states[state] ?? "",
  kind: BranchKind.VERSION,
});

/** The workspace, then the versions, the newest first. */
export const branchesOf = (doc: StudioDocument) => [
  workspaceOf(doc),
  ...doc.states.flatMap((name, state) => (name ? versionOf(doc, state) : [])).reverse(),
];

export const microversionOf = (doc: StudioDocument, state: number) =>
  idOf(doc.name, "state", state);

/** Which state of the document a branch shows: the workspace the last. */
export function stateOf(doc: StudioDocument, branch: Pick<OnshapeBranch, "id"> | undefined) {
  const state = doc.states.findIndex((_, i) => versionOf(doc, i).id === branch?.id);
  return state < 0 ? last(doc) : state;
}

/** What a studio calls each copy of a part, which it lists as parts of their own; the first is the part. */
export const copyIds = ({ id, copies = 1 }: StudioPart) =>
  Array.from({ length: copies }, (_, i) => (i === 0 ? id : `${id}${i}`));

const isThere = ({ goneAt = Infinity }: StudioPart, state: number) => state < goneAt;

/** The parts of a part studio, each in every way it is made. */
export const partsIn = (doc: StudioDocument, element: StudioElement, state: number): Found[] =>
  element.parts
    .filter((part) => isThere(part, state))
    .flatMap((part) =>
      (part.ways ?? [{ configuration: "" }]).map(({ configuration }) => ({
        ...{ doc, element, part, state, configuration },
      })),
    );

/** The part that an assembly holds an instance of. */
export function heldBy(doc: StudioDocument, state: number, instance: Instance): Found | undefined {
  const from = instance.of ? documentNamed(instance.of) : doc;
  for (const element of from?.elements ?? []) {
    const part = element.parts.find(({ name }) => name === instance.part);
    const at = instance.at ?? state;
    if (from && part && isThere(part, at))
      return { doc: from, element, part, state: at, configuration: instance.configuration ?? "" };
  }
  return undefined;
}

/** In which way it is made, when there are several. */
export const variantOf = ({ part, configuration }: Found) =>
  part.ways?.find((way) => way.configuration === configuration)?.variant ?? "";

/** What a part is called outside its document. */
export const nameOf = (found: Found) =>
  [found.part.name, variantOf(found)].filter(Boolean).join(" · ");

/** How large a part is in a state, against the demo part that it is like. */
export function scaleOf({ part, state, configuration }: Omit<Found, "doc" | "element">): number {
  const { changes = [], ways } = part;
  const way = ways?.find((one) => one.configuration === configuration)?.scale ?? 1;
  return way * (changes.findLast(({ at }) => at <= state)?.scale ?? 1);
}

export function shapeAt(found: Omit<Found, "doc" | "element">): Soup {
  const demo = DEMO_PARTS.find(({ key }) => key === found.part.shape);
  if (!demo) throw new Error(`there is no shape ${found.part.shape}`);
  const scale = scaleOf(found);
  return part(transformed(demo.shape(), [scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, scale, 0]));
}

/** The part that a reference names, whether or not it is still there, and the state it was taken at. */
function taken(ref: OnshapeRef): Found | undefined {
  const doc = documents().find(({ id }) => id === ref.documentId);
  const element = doc?.elements.find(({ id }) => id === ref.elementId);
  const part = element?.parts.find((one) => copyIds(one).includes(ref.partId));
  if (!doc || !element || !part) return undefined;
  const at = doc.states.findIndex((_, i) => microversionOf(doc, i) === ref.microversion);
  const state = ref.versionId || at < 0 ? stateOf(doc, { id: ref.versionId }) : at;
  return { doc, element, part, state, configuration: ref.configuration };
}

/** The part a reference names, in the state it was taken at; none when it is not there. */
export function partAt(ref: OnshapeRef): Found | undefined {
  const found = taken(ref);
  return found && isThere(found.part, found.state) ? found : undefined;
}

interface News {
  gone: boolean;
  changed: boolean;
  /** The document, and its state since which that is so. */
  doc?: StudioDocument;
  since: number;
  version?: { versionId: string; versionName: string };
}

const NO_NEWS: News = { gone: false, changed: false, since: 0 };

/** What has become of a part since it was taken. */
export function newsOf(ref: OnshapeRef): News {
  const found = taken(ref);
  if (!found) return { ...NO_NEWS, gone: true };
  const { doc, part, state: was } = found;
  for (const [state, name] of doc.states.entries()) {
    // A part from a version is compared with newer versions, one from a workspace with that.
    if (state <= was || (ref.versionId ? !name : state < last(doc))) continue;
    const gone = !isThere(part, state);
    if (!gone && scaleOf({ ...found, state }) === scaleOf(found)) continue;
    const since = gone ? state : (part.changes?.findLast(({ at }) => at <= state)?.at ?? state);
    const version = { versionId: versionOf(doc, state).id, versionName: name };
    return { gone, changed: !gone, doc, since, ...(ref.versionId ? { version } : {}) };
  }
  return NO_NEWS;
}
