/** What a page can take back, and do again. */
interface Undoable {
  undo(): void;
  redo(): void;
}

let page: Undoable | undefined;

/** From now on the Edit menu's undo and redo reach this page, until it calls what this gives back. */
export function undoable(undo: () => unknown, redo: () => unknown): () => void {
  const registered = { undo, redo };
  page = registered;
  return () => {
    if (page === registered) page = undefined;
  };
}

const TYPED = ["text", "search", "email", "url", "tel", "password", "number"];

/** The focused element takes typing, which it can take back itself. */
export function typing(): boolean {
  const focused = document.activeElement;
  if (focused instanceof HTMLInputElement) return TYPED.includes(focused.type);
  return focused instanceof HTMLTextAreaElement || (focused as HTMLElement)?.isContentEditable;
}

/** The browser is about to take typing back, which may be far from where the person is by now. */
export function takeBack(event: InputEvent): void {
  const edit = { historyUndo: editUndo, historyRedo: editRedo }[event.inputType];
  if (!edit || typing()) return;
  event.preventDefault();
  edit();
}

export function editUndo(): void {
  if (typing()) document.execCommand("undo");
  else page?.undo();
}

export function editRedo(): void {
  if (typing()) document.execCommand("redo");
  else page?.redo();
}
