import { canMove } from "./items";
import type { Listing } from "./listing.svelte";
import type { Page } from "./page";
import { one } from "./picks";
import type { Shown } from "./shown.svelte";

/** Names what is dragged; other programs and windows take nothing of it. */
const DRAGGED = "application/x-mac-files";

/**
 * The way of items into another folder, by the mouse or by keys. What a drag carries cannot be read
 * before it is dropped, so the ids are kept here, and a drag that did not begin here finds none.
 */
export class Moving {
  /** The folder under the pointer that would take them; empty for the top. */
  hot = $state<string>();
  /** The item by which the others are dragged. */
  held = $state<string>();
  /** What a key has taken from its place, to be put elsewhere. */
  taken = $state.raw<readonly string[]>([]);
  #dragged: readonly string[] = [];
  readonly #shown: Shown;
  readonly #listing: Listing;
  readonly #page: Page;

  constructor(shown: Shown, listing: Listing, page: Page) {
    this.#shown = shown;
    this.#listing = listing;
    this.#page = page;
  }

  get possible(): boolean {
    return this.#page.onmove !== undefined;
  }

  /** Drags the chosen items, or another one alone. */
  start({ dataTransfer }: DragEvent, id: string): void {
    if (!dataTransfer) return;
    if (!this.#shown.picks.picked.has(id)) this.#shown.picks = one(id);
    this.held = id;
    this.#dragged = this.#listing.chosen.map((item) => item.id);
    dataTransfer.effectAllowed = "move";
    dataTransfer.setData(DRAGGED, JSON.stringify(this.#dragged));
  }

  /** `to` is the folder under the pointer, or undefined where there is none. */
  over(event: DragEvent, to: string | undefined): void {
    const takes = to !== undefined && canMove(this.#listing.tree, this.#dragged, to);
    this.hot = takes ? to : undefined;
    if (!takes || !event.dataTransfer) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "move";
  }

  drop(event: DragEvent): void {
    const [ids, to] = [this.#dragged, this.hot];
    this.end();
    if (to === undefined) return;
    event.preventDefault();
    this.#move(ids, to);
  }

  end(): void {
    this.#dragged = [];
    this.held = undefined;
    this.hot = undefined;
  }

  /** Takes the chosen items along. */
  take(): boolean {
    const { chosen } = this.#listing;
    if (!this.possible || chosen.length === 0) return false;
    this.taken = chosen.map(({ id }) => id);
    return true;
  }

  /** Puts what was taken into the open folder. */
  put(): boolean {
    const { taken } = this;
    this.taken = [];
    this.#move(taken, this.#shown.folder);
    return taken.length > 0;
  }

  /** The list may have changed since it was seen that they can go there. */
  #move(ids: readonly string[], to: string): void {
    if (canMove(this.#listing.tree, ids, to)) void this.#page.onmove?.([...ids], to);
  }
}
