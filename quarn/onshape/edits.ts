import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { documents, type Edit, edit, type StudioDocument } from "./catalogue";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/** What a change makes of a part's size. */
const GROWTH = 1.06;

const editsOf = (quarn: Quarn) => quarn.note<Edit[]>("onshape edits", []);

/** Onshape knows after a restart what was changed there before. */
export function playEdits(quarn: Quarn): void {
  for (const one of editsOf(quarn).value) edit(one);
}

/** Somebody changes a part of this name in Onshape now. */
export function editPart(quarn: Quarn, name: string): void {
  const isNamed = (part: { name: string }) => part.name === name;
  const doc = found(
    documents().find(({ elements }) => elements.some(({ parts }) => parts.some(isNamed))),
    `"${name}"`,
  );
  const part = found(doc.elements.flatMap(({ parts }) => parts).find(isNamed), `"${name}"`);
  const scale = (part.changes?.at(-1)?.scale ?? 1) * GROWTH;
  const made = { documentId: doc.id, partId: part.id, at: quarn.clock.now(), scale };
  editsOf(quarn).value = [...editsOf(quarn).value, made];
  edit(made);
}

/** When a state of a document came to be: the last one a day before this quarn first looked. */
export function madeAt(quarn: Quarn, { states, editedAt = [] }: StudioDocument, state: number) {
  const before = states.length - editedAt.length;
  const edited = editedAt[state - before];
  if (edited !== undefined) return BigInt(edited);
  const began = quarn.note("onshape began", 0);
  if (!began.value) began.value = quarn.clock.now();
  return BigInt(began.value - DAY - 2 * HOUR - (before - 1 - state) * 30 * DAY);
}
