import { placeOf } from "../focus-heir";
import { leadOnFrom } from "../lost-focus";

/**
 * What floats over the page, in the order in which it was opened. Escape and a press outside reach
 * all of it through here, so that each closes only what it should.
 */
export interface Layer {
  /**
   * - `refusal`: takes Escape before anything else.
   * - `menu`: closes on Escape and lets the key go on to the page.
   * - `popover`: closes on Escape and keeps the key.
   * - `sheet`: the same, and nothing under its veil, the element around it, can be reached by press
   *   or by key. A press on the veil closes it.
   */
  kind: "refusal" | "menu" | "popover" | "sheet";
  panel: HTMLElement;
  /** What opened it: a press there is not outside. */
  trigger?: Element | null | undefined;
  close: () => void;
  /** While true, neither Escape nor a press outside closes it. */
  paused?: () => boolean;
}

const open: Layer[] = [];
let cameFrom: EventTarget | null = null;

/**
 * Puts a layer on top of all others, until the function it gives back is called. Keyboard focus that
 * goes with the layer returns to where it was before.
 */
export function openLayer(layer: Layer): () => void {
  const focused = document.activeElement;
  // A field of the layer may have taken the focus already.
  const before = layer.panel.contains(focused) ? cameFrom : focused;
  const place = before instanceof Element ? placeOf(before) : [];
  open.push(layer);
  return () => {
    open.splice(open.indexOf(layer), 1);
    const lost =
      document.activeElement === document.body || layer.panel.contains(document.activeElement);
    if (!lost || before === document.body) return;
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
    // It may have left the page meanwhile, or cannot be pressed for a while. The layer is gone first.
    if (document.activeElement !== before) setTimeout(() => leadOnFrom(place));
  };
}

/** The open layers from the topmost down, without those of a page that is kept but not shown. */
function layers(): Layer[] {
  return open.filter((layer) => layer.panel.checkVisibility()).reverse();
}

export const topSheet = (): HTMLElement | undefined =>
  layers().find(({ kind }) => kind === "sheet")?.panel;

/** A sheet lies over the page: what the person does now is for that. */
export const underSheet = (): boolean => topSheet() !== undefined;

/** Closes popovers and menus, as a press beside them does: another page comes under them. */
export function closePopovers(): void {
  for (const { kind, paused, close } of layers()) {
    if ((kind === "popover" || kind === "menu") && !paused?.()) close();
  }
}

/** Something was opened over the page. */
export const isCovered = (): boolean => layers().some(({ kind }) => kind !== "refusal");

function consume(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function pressed({ target }: Event): void {
  if (!(target instanceof Element)) return;
  let closed = false;
  for (const layer of layers()) {
    if (layer.panel.contains(target) || layer.trigger?.contains(target)) return;
    if (layer.kind === "sheet") {
      if (!layer.panel.parentElement?.contains(target)) continue;
      // The press that closes a menu of the sheet does not close the sheet, with all that was typed.
      if (!closed) closeOnMouse(layer);
      return;
    }
    if (layer.paused?.()) continue;
    layer.close();
    closed = true;
  }
}

/**
 * Closes a sheet whose veil was pressed, on the mouse event that follows: gone any sooner, what lies
 * under the veil would be clicked. A finger that only strokes the veil is followed by none.
 */
function closeOnMouse({ panel, close }: Layer): void {
  const down = (event: MouseEvent) => {
    if (panel.contains(event.target as Node)) return;
    // The press that opened the sheet was the first of a double click.
    if (event.detail > 1) return;
    // The focus goes back to where it was, not to the page under the pointer.
    event.preventDefault();
    close();
  };
  addEventListener("mousedown", down, { capture: true, once: true });
}

function refusalFirst(event: KeyboardEvent): void {
  if (event.key !== "Escape" || event.isComposing) return;
  const refusal = layers().find((layer) => layer.kind === "refusal");
  if (!refusal) return;
  consume(event);
  refusal.close();
}

/** The arrow keys lead from the button of a menu into it. */
function enter(menu: Layer, key: string): void {
  const entries = [...menu.panel.querySelectorAll<HTMLElement>("button:enabled")];
  if (key === "ArrowDown") entries[0]?.focus();
  if (key === "ArrowUp") entries.at(-1)?.focus();
}

/**
 * What had the focus when a sheet came over it keeps it, and Enter would press it again. The button of
 * an open menu keeps it too: only that is pressed again, and the list around it hears nothing.
 */
function keyedBehind(event: KeyboardEvent): void {
  const { target, key, ctrlKey, metaKey, altKey } = event;
  if (key === "Escape" || key === "Tab" || ctrlKey || metaKey || altKey) return;
  if (!(target instanceof Element) || target === document.body) return;
  const shown = layers();
  const sheet = shown.findIndex(({ kind }) => kind === "sheet");
  const reached = shown.slice(0, sheet + 1);
  const isBehind = sheet >= 0 && !reached.some(({ panel }) => panel.contains(target));
  const keepsMenu = ({ kind, panel, trigger }: Layer) =>
    kind === "menu" && trigger?.contains(target) && !panel.contains(target);
  const presses = key === "Enter" || key === " ";
  const menu = presses ? undefined : shown.find(keepsMenu);
  if (isBehind || menu) consume(event);
  if (!isBehind && menu) enter(menu, key);
}

function keyed(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing) return;
  if (event.key === "Tab") keepTab(event);
  if (event.key !== "Escape") return;
  const [top] = layers();
  if (!top || top.paused?.()) return;
  if (top.kind !== "menu") consume(event);
  top.close();
}

const REACHABLE = "a[href], button, input, select, textarea, [tabindex]";

/** While a sheet is open, Tab goes round in it. */
function keepTab(event: KeyboardEvent): void {
  const sheet = topSheet();
  if (!sheet) return;
  const stops = [...sheet.querySelectorAll<HTMLElement>(REACHABLE)].filter(
    (stop) => stop.tabIndex >= 0 && !stop.matches(":disabled") && stop.checkVisibility(),
  );
  const [first, last] = [stops[0], stops.at(-1)];
  const focused = document.activeElement;
  if (sheet.contains(focused) && focused !== (event.shiftKey ? first : last)) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}

// Heard from the start, so before any page's own listeners on the window; a focused field, which is
// further in, hears its keys first.
if (typeof window !== "undefined") {
  document.addEventListener("pointerdown", pressed, { capture: true });
  // On the document: a tooltip listens on the window, and goes without taking the key.
  document.addEventListener("keydown", refusalFirst, { capture: true });
  document.addEventListener("keydown", keyedBehind, { capture: true });
  addEventListener("keydown", keyed);
  document.addEventListener("focusin", (event) => {
    cameFrom = event.relatedTarget;
  });
}
