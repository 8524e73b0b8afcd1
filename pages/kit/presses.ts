/** Where each press goes one step on, or steers something. */
const REPEATS = "[data-repeats]";
/** What shows its own state. */
const SHOWS =
  "canvas, input, select, textarea, th, [role=columnheader], [role=switch], [role=checkbox], [role=menuitemcheckbox], [role=radio], [role=tab], [aria-pressed]:not([aria-haspopup])";
/** What is pressed as a whole, whatever of it the pointer is on. */
const THING = "button, a, input, select, textarea, label, [data-item], [role=option], [role=row]";
const TYPED_IN = 'textarea, [contenteditable="true"]';

/** How long the second press of a double click may take: whoever means each press is slower. */
export const DOUBLE_MS = 350;
/** The same for slower hands, where the second press would take the first one back. */
const SLOW_MS = 500;
/** How far the hand may have moved between the two, in pixels. */
const NEAR = 12;

/**
 * One gesture does one thing: the second press of a double click is dropped, unless each press counts
 * there, also where something else has come under the pointer meanwhile. A key that is held down presses
 * once.
 */
export function countPresses(): void {
  /** The last press that counted. */
  let last: { on: Element | null; x: number; y: number; at: number } | undefined;
  let press: "counts" | "repeated" | "missed" = "counts";
  /** The last two presses were on one thing. */
  let isPair = false;

  const down = (event: PointerEvent) => {
    if (event.button !== 0) return;
    const { target, clientX: x, clientY: y, timeStamp: at } = event;
    const on = thingOf(target);
    const pause = last ? at - last.at : Number.POSITIVE_INFINITY;
    const isNear = last && Math.hypot(x - last.x, y - last.y) < NEAR;
    isPair = last?.on === on;
    press = "counts";
    if (isPair && pause < DOUBLE_MS && !on?.closest(`${REPEATS}, ${SHOWS}`)) press = "repeated";
    if (!isPair && pause < DOUBLE_MS && isNear) press = "missed";
    if (press === "counts") last = { on, x, y, at };
    if (press === "missed") event.stopPropagation();
  };
  const pass = (event: MouseEvent) => {
    const { type, button, detail, target } = event;
    // A key's click has no place.
    if (button !== 0 || (type === "click" && detail === 0)) return;
    // The first press may have led the focus on, and a second one would take it back to the button.
    const isFocusing = type === "mousedown" && thingOf(target)?.localName === "button";
    const isAgain = press !== "counts" && (type === "click" || isFocusing);
    const isDropped = isAgain || (type === "dblclick" && !isPair);
    if (isDropped || press === "missed") drop(event);
  };
  const held = (event: KeyboardEvent) => {
    if (event.repeat && isPress(event)) drop(event);
  };

  addEventListener("pointerdown", down, { capture: true, passive: true });
  for (const type of ["mousedown", "click", "dblclick"] as const)
    addEventListener(type, pass, { capture: true });
  addEventListener("keydown", held, { capture: true });
}

/** Gives a deed that the next press takes back, and drops the second press of a slow double one. */
export function once<Given extends unknown[]>(deed: (...given: Given) => unknown) {
  let last = Number.NEGATIVE_INFINITY;
  return (...given: Given): unknown => {
    const now = performance.now();
    if (now - last < SLOW_MS) return undefined;
    last = now;
    return deed(...given);
  };
}

function thingOf(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null;
  return target.closest(REPEATS) ?? target.closest(THING) ?? target;
}

/** Enter hands over what is in a field, and Space writes one there. */
function isPress({ key, target }: KeyboardEvent): boolean {
  if (!(target instanceof Element) || target.closest(`${REPEATS}, ${TYPED_IN}`)) return false;
  return key === "Enter" || (key === " " && !target.matches("input"));
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
