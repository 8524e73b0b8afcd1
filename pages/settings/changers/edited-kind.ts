import { type ChangerKind, ChangerSort } from "../../../protocol";

interface KindEdit {
  name: string;
  /** It clears its plate, in place of taking the next from a stack. */
  clears: boolean;
}

export const editOf = ({ name, sort }: ChangerKind): KindEdit => ({
  name,
  clears: sort === ChangerSort.CLEARER,
});

export function isChanged(kind: ChangerKind, { name, clears }: KindEdit): boolean {
  const was = editOf(kind);
  return name.trim() !== was.name || clears !== was.clears;
}

/**
 * The kind as it is saved: the server takes the whole record, so the edit is laid over the newest
 * one, which may have got another preset while the sheet was open.
 */
export function edited(
  opened: ChangerKind,
  kinds: readonly ChangerKind[] | undefined,
  { name, clears }: KindEdit,
): ChangerKind {
  const newest = kinds?.find(({ id }) => id === opened.id) ?? opened;
  const sort = clears ? ChangerSort.CLEARER : ChangerSort.STACK;
  return { ...newest, name: name.trim(), sort };
}
