import type { Mode } from "../editor/scene/records";
import { refusedHere } from "../kit/floating/refused-here";
import { meantForPage, meantForView } from "../kit/meant-for-page";
import type { BedPage } from "./bed-page.svelte";

/** What a key does; `false` where it means nothing now and goes on. */
type Rule = (page: BedPage) => unknown;

const tool =
  (mode: Mode, forOne = false): Rule =>
  (page) => {
    if (forOne && page.chosen.length > 1) return false;
    page.mode = page.mode === mode ? "move" : mode;
    return true;
  };

const RULES: Record<string, Rule> = {
  l: (page) => {
    page.sliced = !page.sliced;
  },
  v: tool("move"),
  f: tool("lay", true),
  p: tool("add"),
  x: tool("remove"),
  e: tool("erase"),
  i: tool("mark", true),
  h: (page) => {
    page.overhangs = !page.overhangs;
  },
  s: (page) => {
    page.supports = !page.supports;
  },
  a: ({ editor }) => void editor?.layouts.arrange(editor.selection.acting).catch(refusedHere),
  o: ({ editor }) => {
    const { acting, chosen } = editor?.selection ?? {};
    editor?.layouts.orient(acting ?? [], chosen).catch(refusedHere);
  },
};

/** Gives a key to what it does on the page; says whether it was taken. */
export function press(page: BedPage, { key, repeat }: Pick<KeyboardEvent, "key" | "repeat">) {
  const pressed = key.toLowerCase();
  const rule = Object.hasOwn(RULES, pressed) ? RULES[pressed] : undefined;
  if (!rule || !page.editor || (page.sliced && pressed !== "l")) return false;
  // Held down, it does it once.
  return repeat || rule(page) !== false;
}

/** There, keys are for what is listed or opened, also after a press on a button. */
const LISTS = '[data-lists], [aria-haspopup][aria-expanded="true"], [role="dialog"], nav';

/** They keep the focus once something was chosen, and a letter looks for another choice. */
const CHOICES = "[data-options] [aria-haspopup]";

/** They have no use for other keys, which are often pressed after a click on them. */
const PLAIN = 'button, [role="img"], [role="radiogroup"], [role="tablist"]';
const isPlain = ({ target, metaKey, ctrlKey }: KeyboardEvent) =>
  target instanceof Element &&
  target.matches(PLAIN) &&
  !target.closest(LISTS) &&
  (metaKey || ctrlKey || !target.matches(CHOICES));

export function keyed(page: BedPage, event: KeyboardEvent): void {
  const { key, metaKey, ctrlKey, altKey } = event;
  if (!page.route.active || event.defaultPrevented || !meantForPage(event)) return;
  const isHeld = metaKey || ctrlKey || altKey;
  // Wherever the focus is: the system would choose the words of the page.
  if ((metaKey || ctrlKey) && !altKey && key.toLowerCase() === "a") {
    event.preventDefault();
    if (!page.sliced) page.view?.chooseAll();
    return;
  }
  // Held down, it pastes once.
  if (isHeld && key.toLowerCase() === "v" && event.repeat) event.preventDefault();
  if (!meantForView(event) && !isPlain(event)) return;
  if ((!isHeld && press(page, event)) || (!page.sliced && page.view?.press(event)))
    event.preventDefault();
}
