import { untrack } from "svelte";
import { focusAgain, focusIn, type KeptFocus } from "./kept-focus";

interface Entry {
  path: string;
  /** The parts of the path that led here. */
  place: string[];
  /** Where its page was scrolled to when it was left, in pixels. */
  scroll: number;
  /** What had the focus there. */
  focus?: KeptFocus | undefined;
  /** What its page wants to find again, by names of its own. */
  notes: Map<string, unknown>;
}

export const partsOf = (path: string) => (path.split("?")[0] ?? "").split("/").filter(Boolean);

const entryFor = (path: string): Entry => ({
  path,
  place: partsOf(path),
  scroll: 0,
  notes: new Map(),
});

/** The whole page around what scrolls in it. */
const pageOf = (scroller: Element) => scroller.closest("main") ?? scroller;

/** The window's own history of routes. */
export class Router {
  stack = $state.raw<Entry[]>([entryFor("/printers")]);
  index = $state(0);
  /** When a route was last asked for, on the page's monotonic clock. */
  asked = 0;
  /** How often another route was gone to, also back or forward. */
  visits = 0;

  path = $derived(this.#entry.path);
  parts = $derived(partsOf(this.path));
  /** The parts of the path that led here: the address may have followed what is shown since. */
  place = $derived(this.#entry.place);
  query = $derived(new URLSearchParams(this.path.split("?").slice(1).join("?")));
  canBack = $derived(this.index > 0);
  canForward = $derived(this.index < this.stack.length - 1);

  #scroller: Element | undefined;
  #endFocus = () => {};

  get #entry(): Entry {
    return this.stack[this.index] as Entry;
  }

  #change(change: Partial<Entry>): void {
    this.stack = this.stack.with(this.index, { ...this.#entry, ...change });
  }

  go(path: string): void {
    if (path === this.path) return;
    this.asked = performance.now();
    this.keep();
    this.stack = [...this.stack.slice(0, this.index + 1), entryFor(path)];
    this.index++;
    this.visits++;
  }

  /** Puts a path in the place of the one shown, without a step back to it. */
  replace(path: string): void {
    this.#change({ path, place: partsOf(path) });
  }

  /** Has the address name what the page shows by now, which leads nobody anywhere. */
  follow(path: string): void {
    if (path !== this.path) this.#change({ path });
  }

  /** Goes where a query asks something of the page; one that is shown already takes no step for it. */
  ask(path: string): void {
    if (path.split("?")[0] === this.path) this.replace(path);
    else this.go(path);
  }

  back(): void {
    if (!this.canBack) return;
    this.keep();
    this.index--;
    this.visits++;
  }

  forward(): void {
    if (!this.canForward) return;
    this.keep();
    this.index++;
    this.visits++;
  }

  /**
   * Takes a page's scroll container, scrolls it to where its route was left, and gives the focus
   * back. An effect that calls this runs again when another entry is shown, not when this one changes.
   */
  restore(scroller: Element): void {
    this.#scroller = scroller;
    const { index } = this;
    const { scroll = 0, focus } = untrack(() => this.stack[index]) ?? {};
    this.#endFocus();
    requestAnimationFrame(() => {
      scroller.scrollTop = scroll;
      if (focus && this.index === index) this.#endFocus = focusAgain(pageOf(scroller), focus);
    });
  }

  keep(): void {
    this.#endFocus();
    if (!this.#scroller) return;
    this.#change({ scroll: this.#scroller.scrollTop, focus: focusIn(pageOf(this.#scroller)) });
  }

  /** Notes something that the page shown now wants to find again when one comes back to it. */
  note(name: string, value: unknown): void {
    untrack(() => this.#entry).notes.set(name, value);
  }

  noted(name: string): unknown {
    return untrack(() => this.#entry).notes.get(name);
  }
}

export const router = new Router();
