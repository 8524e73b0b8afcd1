import { fieldTypedIn } from "./meant-for-page";

const REPEATS = "[data-repeats]";
/** How long the second click of a double click may take. */
const DOUBLE_MS = 500;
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
  let first: Element | null = null;
  let pressed: EventTarget | null = null;
  const repeats = ({ target }: Event) => target instanceof Element && target.closest(REPEATS);
  let last: MouseEvent | undefined;
  const click = (event: MouseEvent) => {
    const stepping = repeats(event) || null;
    // The keyboard's have no place.
    const again = event.detail > 1 || (event.detail === 1 && last && isSecond(last, event));
    if (event.detail > 0) last = event;
    if (!again) first = stepping;
    else if (!stepping || stepping !== first) drop(event);
  };
  // Nor does it select a word of what came into its place, or take the focus there.
  const down = (event: MouseEvent) => {
    if (event.detail <= 1) pressed = event.target;
    else if (event.target !== pressed) event.preventDefault();
  };
  const isTypedOn = typedOn();
  const key = (event: KeyboardEvent) => {
    if (isTypedOn(event) || (event.repeat && presses(event) && !repeats(event))) drop(event);
  };
  addEventListener("mousedown", down, { capture: true });
  addEventListener("click", click, { capture: true });
  addEventListener("keydown", key, { capture: true });
}

/**
 * The second click of a double click, though it is counted as one of its own: the window moved under
 * the pointer, as the tray's panel does when the first makes it grow.
 */
function isSecond(last: MouseEvent, event: MouseEvent): boolean {
  const way = Math.hypot(event.screenX - last.screenX, event.screenY - last.screenY);
  const isQuick = event.timeStamp - last.timeStamp < DOUBLE_MS;
  const offset = ({ screenY, clientY }: MouseEvent) => screenY - clientY;
  return isQuick && way < DOUBLE_PX && offset(last) !== offset(event);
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
