import { untrack } from "svelte";

interface Entry {
  path: string;
  /** Where its page was scrolled to when it was left, in pixels. */
  scroll: number;
}

/** The window's own history of routes. */
export class Router {
  stack = $state.raw<Entry[]>([{ path: "/printers", scroll: 0 }]);
  index = $state(0);
  /** When a route was last asked for, on the page's monotonic clock. */
  asked = 0;

  path = $derived(this.#entry.path);
  parts = $derived((this.path.split("?")[0] ?? "").split("/").filter(Boolean));
  query = $derived(new URLSearchParams(this.path.split("?").slice(1).join("?")));
  canBack = $derived(this.index > 0);
  canForward = $derived(this.index < this.stack.length - 1);

  #scroller: Element | undefined;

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
    this.stack = [...this.stack.slice(0, this.index + 1), { path, scroll: 0 }];
    this.index++;
  }

  /** Puts a path in the place of the one shown, without a step back to it. */
  replace(path: string): void {
    this.#change({ path });
  }

  back(): void {
    if (!this.canBack) return;
    this.keep();
    this.index--;
  }

  forward(): void {
    if (!this.canForward) return;
    this.keep();
    this.index++;
  }

  /**
   * Takes a page's scroll container and scrolls it to where its route was left. An effect that
   * calls this runs again when another entry is shown, not when this one changes.
   */
  restore(scroller: Element): void {
    this.#scroller = scroller;
    const { index } = this;
    const scroll = untrack(() => this.stack[index]?.scroll ?? 0);
    requestAnimationFrame(() => {
      scroller.scrollTop = scroll;
    });
  }

  keep(): void {
    if (this.#scroller) this.#change({ scroll: this.#scroller.scrollTop });
  }
}

export const router = new Router();
