import { tick, untrack } from "svelte";
import type { Attachment } from "svelte/attachments";
import { hide } from "../kit/floating/tip";
import { focusInSight } from "../kit/tab-stop";
import { before, clamp, landing, moved, type Place, room } from "./order";

/** So near to the scroller's top or bottom edge the pointer makes the list scroll, in pixels. */
const NEAR = 48;
/** Pixels into that band for each pixel that a frame scrolls. */
const EASE = 3;
/** The most pixels that a frame scrolls. */
const FASTEST = 16;

interface Options {
  /** The list's items from top to bottom, also those without a handle. */
  ids: () => string[];
  scroller: () => HTMLElement | undefined;
  /** Told which item goes before which other (an empty id: last), and the whole new order. */
  onmove: (id: string, before: string, order: string[]) => void;
}

/**
 * Lets a person put a list in another order, with the pointer or the arrow keys. It reports moves
 * and leaves the list to its owner. Made while the owner's component is built.
 */
export class Reorder {
  dragging = $state<string>();
  /** How far the dragged item stands below its place, in pixels. */
  dy = $state(0);
  /** The index at which it would land now. */
  to = $state(0);

  readonly #options: Options;
  readonly #items = new Map<string, Element>();
  #places: Place[] = [];
  #indexes = new Map<string, number>();
  #from = 0;
  #height = 0;
  /** How far up and down the item has been over places. */
  #lowest = 0;
  #highest = 0;
  #startY = 0;
  #lastY = 0;
  #startScroll = 0;
  #frame = 0;

  constructor(options: Options) {
    this.#options = options;
    // What was measured when the drag began no longer holds for another list.
    $effect.pre(() => {
      options.ids();
      untrack(() => this.end(false));
    });
    $effect(() => () => this.stop());
  }

  /** The element that stands for an item. */
  item(id: string): Attachment {
    return (element) => {
      this.#items.set(id, element);
      return () => {
        if (this.#items.get(id) === element) this.#items.delete(id);
      };
    };
  }

  /** The element by which an item is taken. */
  handle(id: string): Attachment<HTMLElement> {
    return (element) => {
      const listeners = new AbortController();
      const on = <Name extends keyof HTMLElementEventMap>(
        name: Name,
        listener: (event: HTMLElementEventMap[Name]) => void,
      ) => element.addEventListener(name, listener, listeners);
      on("pointerdown", (event) => this.grab(event, id));
      on("pointermove", (event) => this.move(event));
      on("pointerup", () => this.end(true));
      on("pointercancel", () => this.end(false));
      on("keydown", (event) => this.key(event, id));
      on("click", (event) => event.stopPropagation());
      return () => listeners.abort();
    };
  }

  /** Where an item is drawn, as an inline style. */
  style(id: string): string | undefined {
    if (this.dragging === undefined) return undefined;
    if (id === this.dragging) return `transform: translateY(${this.dy}px); z-index: 2`;
    // Read before anything else, so that an item is asked again when its turn to make way comes.
    const { to } = this;
    const index = this.#indexes.get(id) ?? -1;
    // Most items of a long list never make way, and cost nothing as they are.
    if (index < this.#lowest || index > this.#highest) return undefined;
    const shift = room(index, this.#from, to, this.#height);
    return `transform: translateY(${shift}px); transition: transform 150ms ease`;
  }

  grab(event: PointerEvent, id: string): void {
    if (event.button !== 0 || !event.isPrimary || this.dragging !== undefined) return;
    const ids = this.#options.ids();
    const from = ids.indexOf(id);
    const elements = ids.flatMap((id) => this.#items.get(id) ?? []);
    if (from < 0 || elements.length < ids.length) return;
    const scroll = this.#scroll;
    this.#places = elements.map((element) => {
      const { top, height } = element.getBoundingClientRect();
      return { top: top + scroll, height };
    });
    this.#indexes = new Map(ids.map((id, index) => [id, index]));
    this.#from = from;
    this.#lowest = from;
    this.#highest = from;
    this.#height = this.#places[from]?.height ?? 0;
    this.#startY = event.clientY;
    this.#lastY = event.clientY;
    this.#startScroll = scroll;
    this.to = from;
    this.dy = 0;
    this.dragging = id;
    (event.currentTarget as Element).setPointerCapture(event.pointerId);
    event.preventDefault();
    addEventListener("keydown", this.escape, { capture: true });
    this.#frame = requestAnimationFrame(this.scroll);
  }

  move(event: PointerEvent): void {
    if (this.dragging === undefined) return;
    this.#lastY = event.clientY;
    this.follow();
  }

  /** Keeps the item under the pointer, also while the list scrolls. */
  follow(): void {
    const scrolled = this.#scroll - this.#startScroll;
    this.dy = clamp(this.#places, this.#from, this.#lastY - this.#startY + scrolled);
    const to = landing(this.#places, this.#from, this.dy);
    this.#lowest = Math.min(this.#lowest, to);
    this.#highest = Math.max(this.#highest, to);
    this.to = to;
  }

  get #scroll(): number {
    return this.#options.scroller()?.scrollTop ?? 0;
  }

  /** Scrolls the list while the pointer is near its edge, the faster the nearer. */
  readonly scroll = (): void => {
    const scroller = this.#options.scroller();
    if (scroller) {
      const { top, bottom } = scroller.getBoundingClientRect();
      const above = Math.min(0, this.#lastY - (top + NEAR));
      const into = above || Math.max(0, this.#lastY - (bottom - NEAR));
      if (into !== 0) {
        scroller.scrollTop += Math.min(FASTEST, Math.max(-FASTEST, into / EASE));
        this.follow();
      }
    }
    this.#frame = requestAnimationFrame(this.scroll);
  };

  readonly escape = (event: KeyboardEvent): void => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    this.end(false);
  };

  stop(): void {
    cancelAnimationFrame(this.#frame);
    removeEventListener("keydown", this.escape, { capture: true });
  }

  end(drop: boolean): void {
    const id = this.dragging;
    if (id === undefined) return;
    this.stop();
    this.dragging = undefined;
    this.dy = 0;
    const ids = this.#options.ids();
    if (drop && this.to !== this.#from && ids[this.#from] === id)
      this.#report(ids, this.#from, this.to);
  }

  /** The arrow keys move an item one place. */
  async key(event: KeyboardEvent, id: string): Promise<void> {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step || event.metaKey || event.ctrlKey || event.altKey || event.shiftKey) return;
    event.preventDefault();
    const ids = this.#options.ids();
    const from = ids.indexOf(id);
    const to = from + step;
    if (from < 0 || to < 0 || to >= ids.length) return;
    const handle = event.currentTarget as HTMLElement;
    this.#report(ids, from, to);
    // An element that is moved in the page loses the focus.
    await tick();
    focusInSight(handle);
    // What it told of has moved away from under the pointer.
    hide();
  }

  #report(ids: string[], from: number, to: number): void {
    const id = ids[from];
    if (id !== undefined) this.#options.onmove(id, before(ids, from, to), moved(ids, from, to));
  }
}
