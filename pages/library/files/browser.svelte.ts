import type { FileItem } from "./items";
import { lineStep } from "./layout";
import { Listing } from "./listing.svelte";
import { Moving } from "./moving.svelte";
import { Naming } from "./naming.svelte";
import { resort, type SortKey } from "./order";
import type { Page } from "./page";
import { all, arrow, click, type Modifiers, none, one } from "./picks";
import { RubberBand } from "./rubber-band.svelte";
import type { Shown } from "./shown.svelte";
import { SIZES } from "./views";

/** After such a pause typing begins a new name, in milliseconds. */
const TYPING_MS = 1000;

/** What a person does in the item browser. */
export class Browser {
  readonly shown: Shown;
  readonly page: Page;
  readonly listing: Listing;
  readonly naming: Naming;
  readonly moving: Moving;
  readonly band: RubberBand;
  /** The keyboard focus is in the list. */
  focused = $state(false);
  /** Names the browser's elements. */
  readonly #id: string;
  #typed = { text: "", at: 0 };

  constructor(id: string, shown: Shown, page: Page) {
    this.#id = id;
    this.shown = shown;
    this.page = page;
    this.listing = new Listing(shown, page);
    this.naming = new Naming(shown, this.listing, page);
    this.moving = new Moving(shown, this.listing, page);
    this.band = new RubberBand(shown, this.listing);
  }

  /** The places of the drawn items that can be seen, and of those that must not go meanwhile. */
  readonly placed = $derived.by(() => {
    const { boxes } = this.listing.layout;
    const [from, to] = this.shown.sight.range(boxes);
    const places = Array.from({ length: to - from }, (_, i) => from + i);
    for (const id of [this.naming.id, this.moving.held]) {
      const place = id === undefined ? -1 : boxes.findIndex((box) => box.id === id);
      if (place >= 0 && !places.includes(place)) places.push(place);
    }
    // Drawn elsewhere among the others, what is held would be moved about in the page.
    return places.sort((a, b) => a - b);
  });

  get searchId(): string {
    return `${this.#id}-search`;
  }

  cellId(place: number): string {
    return `${this.#id}-${place}`;
  }

  go(folder: string): void {
    this.naming.commit();
    this.shown.search = "";
    this.shown.folder = folder;
    this.shown.picks = none;
    this.typeAnew();
    this.shown.sight.element?.scrollTo(0, 0);
  }

  /** Shows what a text finds, from its first on. */
  search(text: string): void {
    this.shown.search = text;
    this.shown.sight.element?.scrollTo(0, 0);
  }

  /** Goes to the folder above, with the one it came from picked. */
  up(): void {
    const from = this.listing.here.at(-1);
    if (!from) return;
    this.go(this.listing.here.at(-2)?.id ?? "");
    this.shown.picks = one(from.id);
  }

  /** Opens files; where there are none, it goes into the first folder. */
  open(items: readonly FileItem[]): void {
    const files = items.filter(({ folder }) => !folder);
    if (files.length > 0) this.page.onopen?.(files);
    else if (items[0]) this.go(items[0].id);
  }

  click(id: string, held: Modifiers): void {
    if (this.naming.id !== id) this.naming.commit();
    this.shown.picks = click(this.shown.picks, id, this.listing.drawn, held);
  }

  pickAll(): void {
    this.shown.picks = all(this.shown.picks, this.listing.drawn);
  }

  /** Says whether anything was picked, or taken along. */
  pickNone(): boolean {
    const had = this.shown.picks.picked.size + this.moving.taken.length > 0;
    if (had) this.shown.picks = none;
    if (had) this.moving.taken = [];
    return had;
  }

  /** Steps on by an arrow key; `false` where that key does nothing. */
  step(key: string, held: Modifiers): boolean {
    const { drawn, layout, searching, view } = this.listing;
    const tiles = view === "icons" && !searching;
    const across = key === "ArrowLeft" || key === "ArrowRight";
    if (across && !tiles) return false;
    const at = drawn.findIndex(({ id }) => id === this.shown.picks.focus);
    const columns = tiles && !across ? lineStep(layout.boxes, at, key === "ArrowDown") : 1;
    this.shown.picks = arrow(this.shown.picks, key, drawn, columns, held);
    return true;
  }

  /** Opens or closes the folder of the tree that has the focus, or goes to the one around it. */
  unfold(key: string): boolean {
    const { drawn, flat, tree } = this.listing;
    const item = tree.byId.get(this.shown.picks.focus ?? "");
    if (flat || !item) return false;
    if (item.folder && this.shown.open.has(item.id) === (key === "ArrowLeft")) {
      this.shown.toggle(item.id);
      return true;
    }
    const around = drawn.find(({ id }) => id === tree.parents.get(item.id));
    if (key !== "ArrowLeft" || !around) return false;
    this.shown.picks = one(around.id);
    return true;
  }

  /** Picks the first item whose name begins with what is being typed; `false` for a blank that begins none. */
  type(letter: string, at: number): boolean {
    const goesOn = at - this.#typed.at <= TYPING_MS;
    const text = (goesOn ? this.#typed.text : "") + letter.toLowerCase();
    if (!text.trim()) return false;
    this.#typed = { text, at };
    const found = this.listing.drawn.find(({ name }) => name.toLowerCase().startsWith(text));
    if (found) this.shown.picks = one(found.id);
    return true;
  }

  /** What is typed next begins a new name. */
  typeAnew(): void {
    this.#typed = { text: "", at: 0 };
  }

  sortBy(key: SortKey): void {
    this.shown.sort = resort(this.shown.sort, key);
  }

  /** The next larger or smaller size, where there is one. */
  sizeBeside(by: 1 | -1) {
    return SIZES[SIZES.indexOf(this.shown.size) + by];
  }

  /** Scrolls to a drawn item, no further than it takes. */
  reveal(place: number): void {
    const box = this.listing.layout.boxes[place];
    if (box) this.shown.sight.reveal(box);
  }

  /** Takes the typed name, or drops it. The list has the focus then, unless something else took it. */
  endNaming(keep: boolean): void {
    if (keep) this.naming.commit();
    else this.naming.cancel();
    setTimeout(() => {
      if (document.activeElement === document.body) this.focus();
    });
  }

  focus(): void {
    this.shown.sight.element?.focus({ preventScroll: true });
  }

  /** Goes to the search field. */
  find(): void {
    document.getElementById(this.searchId)?.querySelector("input")?.focus();
  }
}
