import { BranchKind, type OnshapeBranch } from "../../protocol";
import { picture } from "../mesh/picture";
import { documents, type StudioDocument, type StudioElement } from "./catalogue";
import { type Found, heldBy, microversionOf, shapeAt, workspaceOf } from "./documents";

const SIZE = "s/300x170";
const COLOR = "#c9a45c";

/** The link to a document's picture, or that of an element as a branch has it. */
export function linkTo(
  doc: StudioDocument,
  branch: Pick<OnshapeBranch, "id" | "kind"> = workspaceOf(doc),
  element?: StudioElement,
): string {
  const step = branch.kind === BranchKind.VERSION ? "v" : "w";
  const inside = element ? `e/${element.id}/` : "";
  return `/api/thumbnails/d/${doc.id}/${step}/${branch.id}/${inside}${SIZE}`;
}

/** A part's picture is that of the state it is in, and never changes. */
export const linkToPart = ({ doc, element, part, state }: Found): string =>
  `/api/thumbnails/d/${doc.id}/m/${microversionOf(doc, state)}/e/${element.id}/p/${part.id}/${SIZE}`;

const LINK = /\/d\/(\w+)\/[wvm]\/\w+(?:\/e\/(\w+))?(?:\/p\/(\w+))?\//;

/** By what the parts look like: their pictures show no size. */
const drawn = new Map<string, Promise<Uint8Array>>();

/** Nothing where there is nothing to see. */
export async function pictureAt(link: string): Promise<Uint8Array> {
  const [, docId, elementId, partId] = LINK.exec(link) ?? [];
  const doc = documents().find(({ id }) => id === docId);
  const element = doc?.elements.find(({ id }) => !elementId || id === elementId);
  if (!doc || !element) return new Uint8Array();
  const state = doc.states.length - 1;
  const [instance] = element.instances;
  const part =
    element.parts.find(({ id }) => !partId || id === partId) ??
    (instance && heldBy(doc, state, instance)?.part);
  if (!part) return new Uint8Array();
  const made =
    drawn.get(part.shape) ??
    picture([{ soup: shapeAt({ part, state: 0, configuration: "" }), color: COLOR }]);
  drawn.set(part.shape, made);
  return made;
}
