import type { Browser } from "./browser.svelte";
import type { Modifiers } from "./picks";

export const heldIn = ({ metaKey, ctrlKey, shiftKey }: MouseEvent | KeyboardEvent): Modifiers => ({
  command: metaKey || ctrlKey,
  shift: shiftKey,
});

/** What a key does; `false` where it means nothing and goes on to the page. */
type Rule = (browser: Browser, key: string, held: Modifiers) => unknown;

const open: Rule = (browser) => browser.open(browser.listing.chosen);
const step: Rule = (browser, key, held) => browser.step(key, held);
const unfold: Rule = (browser, key, held) => browser.unfold(key) || browser.step(key, held);

const newFolder: Rule = (browser, _, { shift }) => shift && browser.naming.newFolder();

/** What these do is done once, however long their key is held down. */
const ONCE: readonly Rule[] = [open, newFolder];

const WITH_COMMAND: Record<string, Rule> = {
  ArrowUp: (browser) => browser.up(),
  ArrowDown: open,
  o: open,
  a: (browser) => browser.pickAll(),
  f: (browser) => browser.find(),
  x(browser) {
    // What is typed next is where they go.
    browser.typeAnew();
    return browser.moving.take();
  },
  v: (browser) => browser.moving.put(),
  n: newFolder,
};

const ALONE: Record<string, Rule> = {
  ArrowUp: step,
  ArrowDown: step,
  ArrowLeft: unfold,
  ArrowRight: unfold,
  Escape: (browser) => browser.pickNone(),
  Enter: (browser, key, held) => browser.listing.chosen.length > 0 && open(browser, key, held),
  F2: (browser) => browser.naming.beginChosen(),
};

/** Gives a key pressed in the list to the first rule for it; says whether it was taken. */
export function press(browser: Browser, event: KeyboardEvent): boolean {
  const held = heldIn(event);
  if (!held.command && !event.altKey && browser.naming.typeAhead(event.key)) return true;
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
  const rule = (held.command && WITH_COMMAND[key]) || ALONE[key];
  if (rule && event.repeat && ONCE.includes(rule)) return true;
  if (rule) return rule(browser, key, held) !== false;
  if (key.length > 1 || held.command || event.altKey) return false;
  return browser.type(key, event.timeStamp);
}
