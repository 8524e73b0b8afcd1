import { ONSHAPE } from "../../bridge/onshape";
import type { OnshapeRef } from "../../protocol";
import { remember } from "./page-storage";

/** Where the Onshape browser stands; empty texts for what is not chosen. */
export interface OnshapePlace {
  folder: string;
  doc?: { id: string; name: string };
  /** A workspace's, version's or microversion's id. */
  branch: string;
  kind: "" | "w" | "v" | "m";
  element: string;
}

/** Where the Onshape browser's place is kept. */
export const PLACE_KEY = "quarn.onshape.place";
/** Where it is kept which source new parts are taken from. */
export const FROM_KEY = "quarn.parts.from";

const ID = "([0-9a-f]{24})";
const DOCUMENT = new RegExp(`/documents/${ID}(?:/([wvm])/${ID})?(?:/e/${ID})?`);

/** The place that a document's link in the text leads to. */
export function placeOf(text: string, folder = ""): OnshapePlace | undefined {
  const [, id, kind = "", branch = "", element = ""] = DOCUMENT.exec(text) ?? [];
  if (!id) return undefined;
  const doc = { id, name: "Onshape document" };
  return { folder, doc, branch, kind: kind as OnshapePlace["kind"], element };
}

/** The address of the document in Onshape, in its branch unless that is a microversion. */
export function linkOf({ doc, branch, kind }: OnshapePlace): string {
  if (!doc) return "";
  const within = branch && (kind === "w" || kind === "v") ? `/${kind}/${branch}` : "";
  return `${ONSHAPE}/documents/${doc.id}${within}`;
}

/** Has new parts be taken from Onshape next, at the document the link leads to. */
export function showOnshape(link: string): void {
  remember(FROM_KEY, "onshape");
  const place = placeOf(link);
  if (place) remember(PLACE_KEY, JSON.stringify(place));
}

/** A picture's link is of a state that never changes. */
export function lasting(link: string): boolean {
  return /\/[vm]\/[0-9a-f]{24}\//.test(link) && !/\/w\/[0-9a-f]{24}\//.test(link);
}

/** The address of a part's element in Onshape, as it was when the part was taken. */
export function onshapeUrl(part: OnshapeRef): string {
  const { documentId, microversion, versionId, workspaceId, elementId } = part;
  const state =
    (microversion && `m/${microversion}`) || (versionId && `v/${versionId}`) || `w/${workspaceId}`;
  return `${ONSHAPE}/documents/${documentId}/${state}/e/${elementId}`;
}

/** Which state of its document a part comes from. */
export function onshapeVersion({ versionName, workspaceName, microversion }: OnshapeRef): string {
  if (versionName) return `version ${versionName}`;
  const place = workspaceName ? `${workspaceName} branch` : "a pinned version";
  return microversion ? `${place} at ${microversion.slice(0, 8)}` : place;
}
