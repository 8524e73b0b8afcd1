import type { Attachment } from "svelte/attachments";
import { forcedTheme, forceTheme } from "../forced-theme";
import { isResting, onMove, pointerAt } from "../pointer";
import { placeTip, pointerBox, type TipSide } from "./placement";
import "./tip.css";

interface TipWords {
  text: string;
  /** A key or shortcut, shown in parentheses after the words. */
  key?: string | undefined;
  /** A second paragraph. */
  detail?: string | undefined;
  side?: TipSide | undefined;
  /** Stands by the pointer instead of by the element. */
  follow?: boolean | undefined;
  /** Shows only while the element's text is cut short. */
  cut?: boolean | undefined;
}

/** What a tooltip says; nothing, or no text, means no tooltip. */
export type Tip = string | TipWords | false | null | undefined;

const ID = "tooltip";
/** Has what stands in the tooltip read out with its element, and not as a part of the page. */
const TOLD = "aria-describedby";

const TIP_DELAY = 300;
/** Within this time after a tooltip went, the next one shows at once. */
const TIP_CHAIN = 800;

/** What an attached tooltip says now, and the accessible name it gave its element. */
interface Held {
  words: TipWords | undefined;
  name?: string | undefined;
}

const held = new WeakMap<Element, Held>();
/** What slid under the pointer while that lay still: nobody asks about it until the pointer moves. */
let slidUnder: PointerEvent | undefined;
let bubble: HTMLElement | undefined;
let owner: Element | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let hiddenAt = Number.NEGATIVE_INFINITY;

/**
 * Gives an element a tooltip: `{@attach tip("Close")}`. An element without a name or text of its own
 * is named by it too.
 *
 * Where thousands of rows have one, an attribute costs next to nothing: `data-tip="Words"`, `data-at`
 * with a time to write out, or `data-cut` for an element that shows its own text whole while that is
 * cut short. With `data-beside` it stands beside the element.
 */
export function tip(value: Tip): Attachment {
  const words = typeof value === "string" ? { text: value } : value || undefined;
  return (element) => {
    let mine = held.get(element);
    if (!mine) {
      mine = { words: undefined };
      held.set(element, mine);
    }
    mine.words = words?.text ? words : undefined;
    name(element, mine);
    if (element === owner) refill();
    return () => {
      mine.words = undefined;
      // New words take the old ones' place at once, so only an element that gets none has lost them.
      queueMicrotask(() => {
        if (mine.words) return;
        name(element, mine);
        if (element === owner) hide();
      });
    };
  };
}

function name(element: Element, mine: Held): void {
  if (mine.name !== undefined && element.getAttribute("aria-label") === mine.name)
    element.removeAttribute("aria-label");
  mine.name = undefined;
  if (!mine.words || element.hasAttribute("aria-label") || element.hasAttribute("aria-labelledby"))
    return;
  if (element.textContent?.trim()) return;
  mine.name = mine.words.text;
  element.setAttribute("aria-label", mine.name);
}

function wordsOf(element: Element): TipWords | undefined {
  const words = held.get(element)?.words;
  if (words) return words;
  const cut = element.hasAttribute("data-cut");
  const at = Number(element.getAttribute("data-at"));
  const text = at
    ? new Date(at).toLocaleString()
    : (element.getAttribute("data-tip") ?? (cut ? element.textContent : undefined));
  const side = element.hasAttribute("data-beside") ? "beside" : undefined;
  return text ? { text, cut, side } : undefined;
}

/** Whether the element's text, or that of an element inside it, is cut short. */
export function isCut(element: Element): boolean {
  const cut = (one: Element) => one.scrollWidth > one.clientWidth + 1;
  return cut(element) || [...element.querySelectorAll("*")].some(cut);
}

/** Cancels a waiting tooltip and hides a shown one. */
export function hide(): void {
  clearTimeout(timer);
  if (owner) {
    for (const event of ENDS) owner.removeEventListener(event, hide);
    if (owner.getAttribute(TOLD) === ID) owner.removeAttribute(TOLD);
    changes?.disconnect();
    owner = undefined;
  }
  if (!bubble || !isShown()) return;
  bubble.hidden = true;
  if (bubble.popover) bubble.hidePopover();
  hiddenAt = performance.now();
}

/** A click also comes from a key, and what it opened must not stand behind the tooltip. */
const ENDS = ["pointerleave", "pointerdown", "click", "focusout"] as const;

const isShown = () => bubble?.hidden === false;

function begin(element: Element): void {
  hide();
  owner = element;
  for (const event of ENDS) element.addEventListener(event, hide);
  if (performance.now() - hiddenAt < TIP_CHAIN) show(element);
  else timer = setTimeout(show, TIP_DELAY, element);
}

function show(element: Element): void {
  const words = wordsOf(element);
  if (!words || !element.isConnected || (words.cut && !isCut(element))) return;
  fill(element, words);
  changes?.observe(element, {
    attributeFilter: ["data-tip", "data-at"],
    characterData: true,
    subtree: true,
  });
}

/** Shows at once what the words have become. */
function refill(): void {
  if (!owner || !isShown()) return;
  const words = wordsOf(owner);
  if (words) fill(owner, words);
  else hide();
}

function fill(element: Element, words: TipWords): void {
  bubble ??= makeBubble();
  bubble.replaceChildren(words.text);
  if (words.key) bubble.append(" ", made("span", `(${words.key})`));
  if (words.detail) bubble.append(made("p", words.detail));
  forceTheme(bubble, forcedTheme(element));
  if (held.get(element)?.name === undefined && !element.hasAttribute(TOLD))
    element.setAttribute(TOLD, ID);

  // What an element of the top layer says would else stand behind it.
  const above = element.closest("[popover]") !== null;
  bubble.popover = above ? "manual" : null;
  bubble.style.translate = "";
  bubble.style.visibility = "hidden";
  bubble.hidden = false;
  if (above) bubble.showPopover();
  place(bubble, element, words);
  bubble.style.visibility = "";
}

function place(bubble: HTMLElement, element: Element, { follow, side }: TipWords): void {
  const { clientWidth: width, clientHeight: height } = document.documentElement;
  const { left, top } = placeTip(
    follow ? pointerBox(pointerAt()) : element.getBoundingClientRect(),
    bubble.getBoundingClientRect(),
    { width, height },
    side,
  );
  bubble.style.translate = `${left}px ${top}px`;
}

function makeBubble(): HTMLElement {
  const element = made("div", "");
  element.className = "tooltip";
  element.id = ID;
  element.role = "tooltip";
  element.ariaHidden = "true";
  element.hidden = true;
  document.body.append(element);
  return element;
}

function made(tag: string, text: string): HTMLElement {
  const element = document.createElement(tag);
  element.textContent = text;
  return element;
}

function entered(event: PointerEvent): void {
  // An element that went from under the pointer was never left.
  if (owner?.isConnected === false) hide();
  slidUnder = isResting(event) ? event : undefined;
  if (!slidUnder) beginIn(event);
}

function moved(): void {
  if (slidUnder) beginIn(slidUnder);
  slidUnder = undefined;
  const words = owner && isShown() ? wordsOf(owner) : undefined;
  if (owner && bubble && words?.follow) place(bubble, owner, words);
}

/** The innermost element with a tooltip among those that the pointer has come into. */
function beginIn({ target, relatedTarget: from, pointerType }: PointerEvent): void {
  if (pointerType === "touch") return;
  for (let at = target as Element | null; at; at = at.parentElement) {
    if (from instanceof Node && at.contains(from)) return;
    if (wordsOf(at)) {
      begin(at);
      return;
    }
  }
}

/** Something is closed by its key, and the focus goes back to what opened it: that is known. */
let escaping = false;

function keyed({ key, type }: KeyboardEvent): void {
  escaping = key === "Escape" && type === "keydown";
  if (escaping) hide();
}

/** Only the element that itself has the focus, and by the keyboard. At a heading, a page has just begun. */
function focused({ target }: FocusEvent): void {
  if (escaping) return;
  if (target instanceof Element && wordsOf(target) && target.matches(":focus-visible:not(h1)"))
    begin(target);
}

// One set of listeners for the page, however many elements have a tooltip.
const changes = typeof window === "undefined" ? undefined : new MutationObserver(refill);
if (typeof window !== "undefined") {
  const early = { capture: true, passive: true };
  onMove(moved);
  addEventListener("pointerover", entered, early);
  addEventListener("focusin", focused, early);
  addEventListener("scroll", hide, early);
  // A 3D view is zoomed by it: its tooltip would stand over what the person goes closer to.
  addEventListener("wheel", hide, early);
  addEventListener("resize", hide, early);
  for (const type of ["keydown", "keyup"] as const) addEventListener(type, keyed, early);
  addEventListener("blur", (event) => event.target === window && hide());
}
