const REPEATS = "[data-repeats]";
const TYPED_IN = 'textarea, [contenteditable="true"]';

/**
 * One gesture does one thing. The second click of a double click, and a key that is held down, reach
 * nothing: what was pressed may have changed meanwhile, and something else may have come into its
 * place. Only what stands in an element marked `data-repeats`, as a stepper does, takes every press.
 */
export function onePressEach(): void {
  let first: Element | null = null;
  let pressed: EventTarget | null = null;
  const repeats = ({ target }: Event) => target instanceof Element && target.closest(REPEATS);
  const click = (event: MouseEvent) => {
    const stepping = repeats(event) || null;
    if (event.detail <= 1) first = stepping;
    else if (!stepping || stepping !== first) drop(event);
  };
  // Nor does it select a word of what came into its place, or take the focus there.
  const down = (event: MouseEvent) => {
    if (event.detail <= 1) pressed = event.target;
    else if (event.target !== pressed) event.preventDefault();
  };
  const key = (event: KeyboardEvent) => {
    if (event.repeat && presses(event) && !repeats(event)) drop(event);
  };
  addEventListener("mousedown", down, { capture: true });
  addEventListener("click", click, { capture: true });
  addEventListener("keydown", key, { capture: true });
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
