import type { Attachment } from "svelte/attachments";
import { forcedTheme, forceTheme } from "./forced-theme";
import { type Point, placeTip, pointerBox, type TipSide } from "./placement";
import "./tip.css";

export interface TipWords {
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

export const TIP_DELAY = 300;
/** Within this time after a tooltip went, the next one shows at once. */
export const TIP_CHAIN = 800;

/** What an element's tooltip says now, and the accessible name it gave the element. */
interface Held {
  words: TipWords | undefined;
  name?: string | undefined;
}

const held = new WeakMap<Element, Held>();
const pointer: Point = { x: 0, y: 0 };
let bubble: HTMLElement | undefined;
let owner: HTMLElement | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let hiddenAt = Number.NEGATIVE_INFINITY;
let wired = false;

/**
 * Gives an element a tooltip: `{@attach tip("Close")}`. An element without a name or text of its own
 * is named by it too.
 */
export function tip(value: Tip): Attachment<HTMLElement> {
  const words = typeof value === "string" ? { text: value } : value || undefined;
  return (element) => {
    wire();
    let mine = held.get(element);
    if (!mine) {
      mine = { words: undefined };
      held.set(element, mine);
    }
    mine.words = words?.text ? words : undefined;
    name(element, mine);
    element.addEventListener("pointerenter", entered);
    element.addEventListener("focus", focused);
    if (element === owner && shown()) {
      if (mine.words) fill(element, mine.words);
      else hide();
    }
    return () => {
      element.removeEventListener("pointerenter", entered);
      element.removeEventListener("focus", focused);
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
    owner = undefined;
  }
  if (!bubble || !shown()) return;
  bubble.hidden = true;
  if (bubble.popover) bubble.hidePopover();
  hiddenAt = performance.now();
}

const ENDS = ["pointerleave", "pointerdown", "focusout"] as const;

const shown = () => bubble?.hidden === false;

function wire(): void {
  if (wired) return;
  wired = true;
  const moved = ({ clientX, clientY }: PointerEvent) => {
    pointer.x = clientX;
    pointer.y = clientY;
  };
  addEventListener("pointermove", moved, { capture: true, passive: true });
  addEventListener("scroll", hide, { capture: true, passive: true });
  addEventListener("keydown", (event) => event.key === "Escape" && hide(), { capture: true });
  addEventListener("blur", (event) => event.target === window && hide());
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

function entered(event: PointerEvent): void {
  if (event.pointerType !== "touch") begin(event.currentTarget as HTMLElement);
}

function focused(event: FocusEvent): void {
  const element = event.currentTarget as HTMLElement;
  if (element.matches(":focus-visible")) begin(element);
}

function begin(element: HTMLElement): void {
  if (!held.get(element)?.words) return;
  hide();
  owner = element;
  for (const event of ENDS) element.addEventListener(event, hide);
  const show = () => {
    const words = held.get(element)?.words;
    if (!words || !element.isConnected || (words.cut && !isCut(element))) return;
    fill(element, words);
  };
  if (performance.now() - hiddenAt < TIP_CHAIN) show();
  else timer = setTimeout(show, TIP_DELAY);
}

function fill(element: HTMLElement, words: TipWords): void {
  bubble ??= make();
  bubble.replaceChildren(words.text);
  if (words.key) bubble.append(" ", made("span", `(${words.key})`));
  if (words.detail) bubble.append(made("p", words.detail));
  forceTheme(bubble, forcedTheme(element));

  // What an element of the top layer says would else stand behind it.
  const above = element.closest("[popover]") !== null;
  bubble.popover = above ? "manual" : null;
  bubble.style.translate = "";
  bubble.style.visibility = "hidden";
  bubble.hidden = false;
  if (above) bubble.showPopover();

  const { clientWidth: width, clientHeight: height } = document.documentElement;
  const place = placeTip(
    words.follow ? pointerBox(pointer) : element.getBoundingClientRect(),
    bubble.getBoundingClientRect(),
    { width, height },
    words.side,
  );
  bubble.style.translate = `${place.left}px ${place.top}px`;
  bubble.style.visibility = "";
}

function make(): HTMLElement {
  const element = made("div", "");
  element.className = "tooltip";
  element.role = "tooltip";
  element.hidden = true;
  document.body.append(element);
  return element;
}

function made(tag: string, text: string): HTMLElement {
  const element = document.createElement(tag);
  element.textContent = text;
  return element;
}
