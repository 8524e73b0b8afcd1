/** What is pressed as a whole, whatever of it the pointer is on. */
const THING = "button, a, input, select, textarea, label, [data-item], [role=option], [role=row]";
/** What is in it moves only as the person steers it, and later than most things that a press brings. */
const STEERED = "[data-steered]";
/** What steps on, or only opens something, is the same whatever its words tell by now. */
const TELLS = "[data-repeats], [aria-haspopup], [role=tab]";
const NAMES = ["aria-label", "aria-checked", "aria-pressed"];
/** Nobody answers sooner to what is seen: who waits for the next thing to come may press at once. */
const SEEN_MS = 250;
/** What moves this soon after a press, or a turn of the wheel, is what that was for. */
const BROUGHT_MS = 100;
const SCROLLED_MS = 500;

/** What is under the pointer came there by itself. */
interface News {
  at: number;
  /** What moved along with it. */
  list?: Element | undefined;
}

/**
 * A press reaches only what the person has seen under the pointer. What came there by itself in the last
 * moment, as a list moved or a button turned into its opposite, gets nothing, and shows that it is new.
 * Keys and fingers are no pointer that rests on something.
 */
export function pressOnlySeen(): void {
  let thing: Element | undefined;
  /** The thing and all around it, as it was when the pointer came: it may leave the page. */
  let path: Element[] = [];
  let name = "";
  let news: News | undefined;
  let broughtUntil = 0;
  let isRefused = false;
  /** The pointer's place in the window, and the window's: one that grows moves under the pointer too. */
  let place = { x: 0, y: 0, left: 0, top: 0 };

  const renamed = new MutationObserver(() => {
    if (!thing || nameOf(thing) === name) return;
    name = nameOf(thing);
    news = { at: performance.now() };
  });

  const move = ({ clientX: x, clientY: y }: PointerEvent) => {
    place = { x, y, left: window.screenX, top: window.screenY };
  };
  /** What stands now where the pointer was last. */
  const left = () => {
    const { x, y, left, top } = place;
    return thingOf(document.elementFromPoint(x + left - window.screenX, y + top - window.screenY));
  };
  const newsOf = (now: Element): News | undefined => {
    const there = left();
    const at = performance.now();
    if (!thing || !there || there === thing || at < broughtUntil)
      return news?.list?.contains(now) ? news : undefined;
    // With a row in the place of another all have moved, and the hand may be on its way to the next.
    const list = isLike(thing, there) ? path.find((one) => one.contains(there)) : undefined;
    return there === now || list?.contains(now) ? { at, list } : undefined;
  };
  const over = (event: PointerEvent) => {
    const now = thingOf(event.target);
    if (!now || event.pointerType === "touch") return;
    if (now !== thing) {
      news = newsOf(now);
      thing = now;
      path = event.composedPath().filter((one) => one instanceof Element);
      watch(now);
    }
    move(event);
  };
  const watch = (now: Element) => {
    renamed.disconnect();
    if (now.localName !== "button" || now.closest(TELLS)) return;
    name = nameOf(now);
    const words = { subtree: true, childList: true, characterData: true };
    renamed.observe(now, { ...words, attributeFilter: NAMES });
  };
  const out = ({ relatedTarget }: PointerEvent) => {
    if (!relatedTarget) thing = news = undefined;
  };

  const down = (event: PointerEvent) => {
    const { pointerType, timeStamp } = event;
    isRefused = pointerType !== "touch" && news !== undefined && timeStamp - news.at < SEEN_MS;
    if (isRefused) event.stopPropagation();
    if (isRefused) showNew(event.target);
    deed(event);
  };
  const drop = (event: MouseEvent) => {
    // A key's has no place.
    if (!isRefused || (event.type === "click" && event.detail === 0)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const deed = ({ type }: Event) => {
    broughtUntil = performance.now() + (type === "wheel" ? SCROLLED_MS : BROUGHT_MS);
  };

  const early = { capture: true, passive: true };
  addEventListener("pointerover", over, early);
  addEventListener("pointerout", out, early);
  addEventListener("pointermove", move, early);
  addEventListener("pointerdown", down, early);
  for (const type of ["mousedown", "click", "auxclick", "dblclick", "contextmenu"] as const)
    addEventListener(type, drop, { capture: true });
  for (const type of ["pointerup", "dragend", "keydown", "wheel"])
    addEventListener(type, deed, early);
}

export function thingOf(target: EventTarget | null): Element | undefined {
  if (!(target instanceof Element)) return undefined;
  return target.closest(STEERED) ?? target.closest(THING) ?? target;
}

const isLike = (one: Element, other: Element) =>
  one.localName === other.localName && one.matches(THING) && other.matches(THING);

/** Figures are news of what stands there, not what it is. */
function nameOf({ ariaLabel, textContent, ariaChecked, ariaPressed }: Element): string {
  return [ariaLabel ?? textContent, ariaChecked, ariaPressed].join().replace(/\d+/g, "");
}

function showNew(target: EventTarget | null): void {
  const ring = { outline: "2px solid var(--accent)", outlineOffset: "-2px" };
  thingOf(target)?.animate([ring, ring, { ...ring, outlineColor: "transparent" }], 600);
}
