import { fieldTypedIn } from "./meant-for-page";
import { thingOf } from "./seen-press";

const REPEATS = "[data-repeats]";
/** How long the second click of a double click may take. */
const DOUBLE_MS = 500;
/**
 * How long it takes on what came into the place of the first thing. Whoever clears a list clicks as soon
 * as the next is there, and means it.
 */
const NEXT_MS = 350;
/** How far the pointer may move between the two. */
const DOUBLE_PX = 5;
const TYPED_IN = 'textarea, [contenteditable="true"]';
/** The longest pause within what somebody types. */
const TYPING_MS = 1500;

/**
 * One gesture does one thing. The second click of a double click, and a key that is held down, reach
 * nothing: what was pressed may have changed meanwhile, and something else may have come into its
 * place. Only what stands in an element marked `data-repeats`, as a stepper does, takes every press.
 */
export function onePressEach(): void {
  const stepperOf = ({ target }: Event) => target instanceof Element && target.closest(REPEATS);
  const pressedBy = (event: Event) => stepperOf(event) || thingOf(event.target);
  /** The last click that was given to something, and what that was. */
  let given: { click: MouseEvent; to: Element | undefined } | undefined;
  let isSame = false;
  const isAgain = (event: MouseEvent) => {
    isSame = pressedBy(event) === given?.to;
    if (!given || (isSame && stepperOf(event))) return false;
    return isSecond(given.click, event, isSame ? DOUBLE_MS : NEXT_MS);
  };
  const click = (event: MouseEvent) => {
    // The keyboard's have no place.
    if (event.detail === 0) return;
    if (isAgain(event)) drop(event);
    else given = { click: event, to: pressedBy(event) };
  };
  // Both clicks were for one thing.
  const double = (event: MouseEvent) => {
    if (!isSame) drop(event);
  };
  // Nor does it select a word of what came into its place, or take the focus there.
  const down = (event: MouseEvent) => {
    if (isAgain(event) && !isSame) event.preventDefault();
  };
  const isTypedOn = typedOn();
  const key = (event: KeyboardEvent) => {
    if (isTypedOn(event) || (event.repeat && presses(event) && !stepperOf(event))) drop(event);
  };
  addEventListener("mousedown", down, { capture: true });
  addEventListener("click", click, { capture: true });
  addEventListener("dblclick", double, { capture: true });
  addEventListener("keydown", key, { capture: true });
}

/**
 * The second click of a double click, also where it is counted as one of its own: the window moved under
 * the pointer, as the tray's panel does when the first makes it grow.
 */
function isSecond(first: MouseEvent, event: MouseEvent, time: number): boolean {
  const way = Math.hypot(event.screenX - first.screenX, event.screenY - first.screenY);
  const offset = ({ screenY, clientY }: MouseEvent) => screenY - clientY;
  const isMoved = way < DOUBLE_PX && offset(first) !== offset(event);
  return event.timeStamp - first.timeStamp < time && (event.detail > 1 || isMoved);
}

/**
 * Tells the keys that go on with a text whose field is gone, as others deleted what it was about: they
 * would do something to what is still there.
 */
function typedOn(): (event: KeyboardEvent) => boolean {
  let typed: { field: Element; at: number } | undefined;
  const end = () => {
    typed = undefined;
  };
  addEventListener("pointerdown", end, { capture: true, passive: true });
  return ({ key, ctrlKey, metaKey, timeStamp: at }) => {
    const field = fieldTypedIn();
    const leaves = key === "Escape" || key === "Tab";
    if (field) {
      // By these keys a person lets a field go.
      typed = leaves || key === "Enter" || ctrlKey || metaKey ? undefined : { field, at };
      return false;
    }
    if (!typed || typed.field.isConnected || at - typed.at > TYPING_MS || leaves) {
      end();
      return false;
    }
    typed.at = at;
    return true;
  };
}

/** Enter hands over what is in a field, and Space writes one there. */
function presses({ key, target }: KeyboardEvent): boolean {
  if (!(target instanceof Element) || target.closest(TYPED_IN)) return false;
  return key === "Enter" || (key === " " && !target.matches("input"));
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
