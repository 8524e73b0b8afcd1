import { type ChangerKind, ChangerSort } from "../../../protocol";

interface KindEdit {
  name: string;
  /** It clears its plate, in place of taking the next from a stack. */
  clears: boolean;
}

/** What was typed over a kind, which others may change too; the rest stays as it is. */
export type TypedKind = Partial<KindEdit>;

/** The kind as its sheet shows it. */
export const editOf = ({ name, sort }: ChangerKind, typed: TypedKind = {}): KindEdit => ({
  name,
  clears: sort === ChangerSort.CLEARER,
  ...typed,
});

export function isChanged(kind: ChangerKind, typed: TypedKind): boolean {
  const was = editOf(kind);
  const { name, clears } = editOf(kind, typed);
  return name.trim() !== was.name || clears !== was.clears;
}

/** The kind as it is saved: the server takes the whole record. */
export function edited(newest: ChangerKind, typed: TypedKind): ChangerKind {
  const { name, clears } = editOf(newest, typed);
  const sort = clears ? ChangerSort.CLEARER : ChangerSort.STACK;
  return { ...newest, name: name.trim(), sort };
}
