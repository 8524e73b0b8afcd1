import { isFocusFree } from "../data/kept-focus";
import { canFocus, heirOf, type Place, placeOf } from "./focus-heir";

/** What is disabled for longer does no work, unless it says so. */
const WORK_MS = 1000;
const CHANGES = { subtree: true, childList: true, attributeFilter: ["disabled", "aria-busy"] };

/** Ends what still waits to give the focus on. */
let end = () => {};

/**
 * Whoever goes by keyboard or by ear stays where they are when what has the focus leaves the page, is
 * moved in it or disabled for a while.
 */
export function catchLostFocus(): void {
  /** As it was when the person last did something: what takes a place may come before the other goes. */
  let place: Place = [];
  const note = ({ type }: Event) => {
    if (type !== "keydown") end();
    place = document.activeElement ? placeOf(document.activeElement) : [];
  };
  let left: (() => void) | undefined;
  const lose = ({ target, relatedTarget }: FocusEvent) => {
    if (relatedTarget || !(target instanceof Element)) return;
    const from = place;
    const goOn = () => leadOnFrom(from);
    const isTaken = watchTaken(target);
    // Nothing tells what becomes of it while the person is in another window.
    if (document.activeElement === target) left = goOn;
    else queueMicrotask(() => isTaken() && goOn());
  };
  addEventListener("focusout", lose, { capture: true });
  addEventListener("focus", () => {
    left?.();
    left = undefined;
  });
  for (const name of ["focusin", "keydown", "pointerdown"])
    addEventListener(name, note, { capture: true, passive: true });
}

/** Tells whether the focus is taken from an element: where the person pressed beside it, it stays as it is. */
function watchTaken(element: Element): () => boolean {
  const beside: [Element, Element | null][] = [];
  for (let at: Element | null = element; at; at = at.parentElement)
    beside.push([at, at.nextElementSibling]);
  return () => !canFocus(element) || beside.some(([at, next]) => at.nextElementSibling !== next);
}

/**
 * Begins at the heading of a page that was opened by a key or from the toolbar. Whoever opened it in the
 * sidebar goes on to others there.
 */
export function beginPage(): void {
  const at = document.activeElement;
  if (isFocusFree() || at?.matches("header button, nav [aria-selected=false]"))
    focusOn([...document.querySelectorAll<HTMLElement>("header h1")].find(canFocus));
}

function focusOn(element: HTMLElement | null | undefined): void {
  if (element?.matches("h1, h2, h3")) element.tabIndex = -1;
  element?.focus({ preventScroll: true });
  // Under the pointer nothing moves.
  if (element?.matches(":focus-visible")) element.scrollIntoView({ block: "nearest" });
}

/**
 * Gives the focus on from a place, unless it is elsewhere by then. What is only disabled for a while has
 * it again afterwards.
 */
export function leadOnFrom(place: Place): void {
  end();
  let isQuick = true;
  const look = () => {
    const control = place[0]?.element;
    const isOff = control?.isConnected && control.matches(":disabled");
    const isAtWork = isQuick || control?.ariaBusy === "true";
    if (isFocusFree() && isOff && isAtWork) return changed.observe(document.body, CHANGES);
    end();
    if (isFocusFree()) focusOn(heirOf(place));
  };
  const changed = new MutationObserver(look);
  // Whoever knows a better place has said so by then.
  const soon = setTimeout(look);
  const late = setTimeout(() => {
    isQuick = false;
    look();
  }, WORK_MS);
  end = () => {
    for (const timer of [soon, late]) clearTimeout(timer);
    changed.disconnect();
  };
}
