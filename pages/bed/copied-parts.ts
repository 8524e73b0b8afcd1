import { refusedHere } from "../kit/floating/refused-here";
import { meantForPage } from "../kit/meant-for-page";
import type { BedPage } from "./bed-page.svelte";
import { checkNumbers, putOn, takeFrom, withOwnIds } from "./clipboard";

/** The bed whose parts a clipboard event is about, if it is about any. */
function meantEditor({ route, editor, sliced }: BedPage, event: ClipboardEvent) {
  return route.active && !sliced && meantForPage(event) ? editor : undefined;
}

/** Words are selected, and it is not the plates that the person is at. */
const wordsChosen = () =>
  !document.activeElement?.closest("[data-view]") && String(getSelection()) !== "";

/** Copies or cuts the chosen parts. */
export function copied(page: BedPage, event: ClipboardEvent): void {
  const from = meantEditor(page, event);
  const data = event.clipboardData;
  if (!from || !data || from.selection.chosen.length === 0 || wordsChosen()) return;
  event.preventDefault();
  const isCut = event.type === "cut";
  putOn(data, from.selection.onClipboard, isCut ? from.document : undefined);
  if (isCut) from.edits.remove(from.selection.chosen).catch(refusedHere);
}

export function pasted(page: BedPage, event: ClipboardEvent): void {
  const to = meantEditor(page, event);
  const parts = to && event.clipboardData ? takeFrom(event.clipboardData) : [];
  if (!to || parts.length === 0) return;
  event.preventDefault();
  const paste = async () => {
    checkNumbers(parts);
    await to.incoming.paste(to.document.id, withOwnIds(parts, to.document));
  };
  paste().catch(refusedHere);
}
