import { isFocusFree } from "../data/kept-focus";
import { underSheet } from "./floating/layers";

const TYPED_IN = 'input:not([type="range"]), textarea, select, [contenteditable="true"]';

/** The field that the person types in. */
export function fieldTypedIn(): Element | null {
  const at = document.activeElement;
  return at?.matches(TYPED_IN) ? at : null;
}

/** A key or clipboard event is for the page itself, not for a field or for a sheet over the page. */
export function meantForPage({ target }: Event): boolean {
  const field = target instanceof Element && target.closest(TYPED_IN);
  return !field && !underSheet();
}

/** A key is for what the page shows in 3D: the focus is there, or nothing has it. */
export const meantForView = ({ target }: Event): boolean =>
  isFocusFree() || (target instanceof Element && target.closest("[data-view]") !== null);
