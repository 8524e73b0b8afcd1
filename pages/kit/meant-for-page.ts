import { underSheet } from "./floating/layers";

const TYPED_IN = 'input:not([type="range"]), textarea, select, [contenteditable="true"]';

/** A key or clipboard event is for the page itself, not for a field or for a sheet over the page. */
export function meantForPage({ target }: Event): boolean {
  const field = target instanceof Element && target.closest(TYPED_IN);
  return !field && !underSheet();
}
