import { leftBehind } from "./pointer";

/** Where each press goes one step on, or steers something. */
const REPEATS = "[data-repeats]";
/** What shows its own state. */
const SHOWS =
  "canvas, input, select, textarea, th, [role=columnheader], [role=switch], [role=checkbox], [role=menuitemcheckbox], [role=radio], [role=tab], [aria-pressed]:not([aria-haspopup])";
/** What is pressed as a whole, whatever of it the pointer is on. */
const THING = "button, a, input, select, textarea, label, [data-item], [role=option], [role=row]";
const TYPED_IN = 'textarea, [contenteditable="true"]';

/** How long the second press of a double click may take. */
const DOUBLE_MS = 500;
/** The same on what came into the place of the first thing: whoever clears a list presses when it is there. */
const NEXT_MS = 350;
/** Nobody answers sooner to what is seen: who waits for the next thing to come may press at once. */
const SEEN_MS = 250;
/** What comes this soon after a press, or a turn of the wheel, is what that was for. */
const BROUGHT_MS = 250;
const SCROLLED_MS = 500;

/**
 * One gesture does one thing, to what the person has seen. Dropped are the second press of a double
 * click, unless each press counts there, and a press on what came under the pointer by itself in the last
 * moment, as a list moved or a button turned into its opposite; that shows that it is new. A key that is
 * held down presses once.
 */
export function countPresses(): void {
  /** What the pointer is on, and all around it as it was then: it may leave the page. */
  let thing: Element | undefined;
  let path: Element[] = [];
  /** What came there by itself, and when. */
  let news: { what: Element; at: number } | undefined;
  let broughtUntil = 0;
  /** The last press that counted, while the pointer stays there. */
  let last: { on: Element | null; at: number } | undefined;
  let press: "counts" | "repeated" | "missed" = "counts";
  /** The last two presses were on one thing. */
  let isPair = false;

  const isBrought = (by: Element | undefined) =>
    performance.now() < broughtUntil || by?.ariaBusy === "true";

  let name = "";
  const renamed = new MutationObserver(() => {
    if (!thing || nameOf(thing) === name) return;
    name = nameOf(thing);
    if (!isBrought(thing)) news = { what: thing, at: performance.now() };
  });
  const watchName = (now: Element) => {
    renamed.disconnect();
    // What only opens something is the same whatever its words tell by now.
    if (!now.matches("button:not([aria-haspopup])")) return;
    name = nameOf(now);
    const words = { subtree: true, childList: true, characterData: true };
    renamed.observe(now, { ...words, attributeFilter: ["aria-label"] });
  };

  const over = (event: PointerEvent) => {
    const now = thingOf(event.target);
    if (!now || now === thing || event.pointerType === "touch") return;
    const there = thingOf(leftBehind(event));
    if (there !== now) last = undefined;
    // With a row in the place of another all have moved, and the hand may be on its way to the next.
    const list = isLike(thing, there) ? path.find((one) => one.contains(there)) : undefined;
    const hasCome = there === now || list?.contains(now);
    if (thing && there !== thing && hasCome && !isBrought(thing))
      news = { what: list ?? now, at: performance.now() };
    else if (!news?.what.contains(now)) news = undefined;
    thing = now;
    path = event.composedPath().filter((one) => one instanceof Element);
    watchName(now);
  };
  const out = ({ relatedTarget }: PointerEvent) => {
    if (!relatedTarget) thing = news = undefined;
  };

  const down = (event: PointerEvent) => {
    const { target, pointerType, timeStamp: at } = event;
    const on = thingOf(target);
    const isEach = on?.closest(`${REPEATS}, ${SHOWS}`) !== null;
    const isNew = news && at - news.at < SEEN_MS && pointerType !== "touch" && !isEach;
    isPair = last?.on === on;
    const isDouble = last && at - last.at < (isPair ? DOUBLE_MS : NEXT_MS);
    press = isNew || (isDouble && !isPair) ? "missed" : isDouble && !isEach ? "repeated" : "counts";
    if (press === "counts") last = { on, at };
    if (press === "missed") event.stopPropagation();
    if (isNew) showNew(on);
  };
  const pass = (event: MouseEvent) => {
    const { type, detail } = event;
    // A key's click has no place.
    if (type === "click" && detail === 0) return;
    const isDropped = type === "click" ? press !== "counts" : type === "dblclick" && !isPair;
    if (isDropped || press === "missed") drop(event);
  };
  const deed = ({ type }: Event) => {
    broughtUntil = performance.now() + (type === "wheel" ? SCROLLED_MS : BROUGHT_MS);
  };
  const held = (event: KeyboardEvent) => {
    if (event.repeat && isPress(event)) drop(event);
  };

  const early = { capture: true, passive: true };
  addEventListener("pointerover", over, early);
  addEventListener("pointerout", out, early);
  addEventListener("pointerdown", down, early);
  for (const type of ["mousedown", "click", "auxclick", "dblclick", "contextmenu"] as const)
    addEventListener(type, pass, { capture: true });
  // Of a choice in a pop-up of the system only the change is told.
  for (const type of ["pointerdown", "pointerup", "dragend", "keydown", "change", "wheel"])
    addEventListener(type, deed, early);
  addEventListener("keydown", held, { capture: true });
}

function thingOf(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null;
  return target.closest(REPEATS) ?? target.closest(THING) ?? target;
}

const isLike = (one: Element | undefined, other: Element | null) =>
  one?.localName === other?.localName && one?.matches(THING) && other?.matches(THING);

/** Figures are news of what stands there, not what it is. */
const nameOf = ({ ariaLabel, textContent }: Element): string =>
  (ariaLabel ?? textContent ?? "").replace(/\d+/g, "");

/** Enter hands over what is in a field, and Space writes one there. */
function isPress({ key, target }: KeyboardEvent): boolean {
  if (!(target instanceof Element) || target.closest(`${REPEATS}, ${TYPED_IN}`)) return false;
  return key === "Enter" || (key === " " && !target.matches("input"));
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function showNew(thing: Element | null): void {
  const ring = { outline: "2px solid var(--accent)", outlineOffset: "-2px" };
  thing?.animate([ring, ring, { ...ring, outlineColor: "transparent" }], 600);
}
