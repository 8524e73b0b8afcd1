import { Dragging } from "./dragging.svelte";
import { canMove, type FileItem, freeName } from "./items";
import { lineStep } from "./layout";
import { type Listed, Listing } from "./listing.svelte";
import { resort, type SortKey } from "./order";
import { all, arrow, click, type Modifiers, none, one } from "./picks";
import { Renaming } from "./renaming.svelte";
import { RubberBand } from "./rubber-band.svelte";
import { type Shown, SIZES } from "./shown.svelte";

export interface MenuLine {
  /** Empty for a line between the others. */
  label: string;
  onclick?: () => unknown;
  disabled?: boolean | undefined;
}

/** What a page lets a person do with its items. */
export interface Deeds {
  /** Opens files, never folders. */
  readonly onopen?: ((items: FileItem[]) => unknown) | undefined;
  /** Moves items into a folder; without it nothing can be dragged. */
  readonly onmove?: ((ids: string[], to: string) => unknown) | undefined;
  readonly onrename?: ((id: string, name: string) => unknown) | undefined;
  /** Makes a folder inside another and gives its id, or nothing when that failed. */
  readonly onnewfolder?:
    | ((folder: string, name: string) => Promise<string | undefined>)
    | undefined;
  /** The page's own lines of the menu for some items, or for the open folder when there are none. */
  readonly menu?: ((items: FileItem[]) => MenuLine[]) | undefined;
}

/** After such a pause typing begins a new name, in milliseconds. */
const TYPING_MS = 1000;

/** What a person does in the item browser. */
export class Browser {
  readonly listing: Listing;
  readonly renaming: Renaming;
  readonly dragging: Dragging;
  readonly band: RubberBand;
  readonly shown: Shown;
  readonly can: Deeds;
  /** Names the elements of the list. */
  readonly #id: string;
  /** The keyboard focus is in the list. */
  focused = $state(false);
  /** A folder that was made and is not listed yet. */
  #made = $state<string>();
  #typed = { text: "", at: 0 };
  /** Items taken from their places by a key, to be put into another folder. */
  taken = $state.raw<readonly string[]>([]);

  constructor(id: string, shown: Shown, can: Listed & Deeds) {
    this.#id = id;
    this.shown = shown;
    this.can = can;
    const listing = new Listing(shown, can);
    this.listing = listing;
    this.renaming = new Renaming((id, name) => {
      const item = listing.tree.byId.get(id);
      if (item && name && name !== item.name) can.onrename?.(id, name);
    });
    this.dragging = new Dragging(
      (ids, to) => canMove(listing.tree, ids, to),
      (ids, to) => can.onmove?.(ids, to),
    );
    this.band = new RubberBand({
      get boxes() {
        return listing.layout.boxes;
      },
      get order() {
        return listing.drawn;
      },
      get picks() {
        return shown.picks;
      },
      set picks(picks) {
        shown.picks = picks;
      },
    });
  }

  /** The places of the drawn items that can be seen, and of those that must not go meanwhile. */
  readonly placed = $derived.by(() => {
    const { boxes } = this.listing.layout;
    const [from, to] = this.shown.sight.range(boxes);
    const places = Array.from({ length: to - from }, (_, i) => from + i);
    for (const id of [this.renaming.id, this.dragging.held]) {
      if (id === undefined) continue;
      const place = boxes.findIndex((box) => box.id === id);
      if (place >= 0 && !places.includes(place)) places.push(place);
    }
    return places;
  });

  get movable(): boolean {
    return this.can.onmove !== undefined && this.renaming.id === undefined;
  }

  get searchId(): string {
    return `${this.#id}-search`;
  }

  cellId(place: number): string {
    return `${this.#id}-${place}`;
  }

  go(folder: string): void {
    this.renaming.commit();
    this.listing.search = "";
    this.shown.folder = folder;
    this.shown.picks = none;
    this.shown.sight.element?.scrollTo(0, 0);
  }

  /** Goes to the folder above, with the one it came from picked. */
  up(): void {
    const from = this.listing.here.at(-1);
    if (!from) return;
    this.go(this.listing.here.at(-2)?.id ?? "");
    this.shown.picks = one(from.id);
  }

  open(items: readonly FileItem[]): void {
    const files = items.filter(({ folder }) => !folder);
    if (files.length > 0) this.can.onopen?.(files);
    else if (items[0]) this.go(items[0].id);
  }

  click(id: string, held: Modifiers): void {
    if (this.renaming.id !== id) this.renaming.commit();
    this.shown.picks = click(this.shown.picks, id, this.listing.drawn, held);
  }

  pickAll(): void {
    this.shown.picks = all(this.shown.picks, this.listing.drawn);
  }

  /** Says whether anything was picked, or taken along. */
  pickNone(): boolean {
    const { size } = this.shown.picks.picked;
    const had = size + this.taken.length > 0;
    if (size > 0) this.shown.picks = none;
    this.taken = [];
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
    const isOpen = this.shown.open.has(item.id);
    if (item.folder && isOpen === (key === "ArrowLeft")) {
      this.listing.toggle(item.id);
      return true;
    }
    const around = tree.parents.get(item.id);
    if (key !== "ArrowLeft" || !drawn.some(({ id }) => id === around)) return false;
    this.shown.picks = one(around ?? "");
    return true;
  }

  /** Picks the first item whose name begins with what is being typed. */
  type(letter: string, at: number): void {
    const goesOn = at - this.#typed.at <= TYPING_MS;
    const text = (goesOn ? this.#typed.text : "") + letter.toLowerCase();
    this.#typed = { text, at };
    const found = this.listing.drawn.find(({ name }) => name.toLowerCase().startsWith(text));
    if (found) this.shown.picks = one(found.id);
  }

  /** Scrolls to a drawn item, no further than it takes. */
  reveal(place: number): void {
    const box = this.listing.layout.boxes[place];
    if (box) this.shown.sight.reveal(box);
  }

  sortBy(key: SortKey): void {
    this.shown.sort = resort(this.shown.sort, key);
  }

  /** The next larger or smaller size, where there is one. */
  sizeBeside(by: 1 | -1) {
    return SIZES[SIZES.indexOf(this.shown.size) + by];
  }

  rename(id: string): void {
    const item = this.listing.tree.byId.get(id);
    if (this.can.onrename && item) this.renaming.begin(item);
  }

  /** Takes the typed name. */
  commitName(): void {
    this.renaming.commit();
    // Whatever takes the focus from the field has it by then.
    setTimeout(() => {
      if (document.activeElement === document.body) this.focus();
    });
  }

  dropName(): void {
    this.renaming.cancel();
    this.focus();
  }

  focus(): void {
    this.shown.sight.element?.focus({ preventScroll: true });
  }

  /** Goes to the search field. */
  find(): void {
    document.getElementById(this.searchId)?.querySelector("input")?.focus();
  }

  /** Only one item can be renamed at a time. */
  renameChosen(): boolean {
    const [only, ...others] = this.listing.chosen;
    if (!this.can.onrename || !only || others.length > 0) return false;
    this.rename(only.id);
    return true;
  }

  /** `false` where folders cannot be made. */
  newFolder(): boolean {
    const { folder } = this.shown;
    const made = this.can.onnewfolder?.(folder, freeName(this.listing.tree, folder));
    made?.then((id) => {
      this.#made = id;
    });
    return made !== undefined;
  }

  /** Has a folder that was just made named, once it is listed. */
  greet(): void {
    const id = this.#made;
    if (!id || !this.listing.tree.byId.has(id)) return;
    this.#made = undefined;
    this.listing.search = "";
    this.shown.picks = one(id);
    this.rename(id);
  }

  /** Takes the chosen items along, as a drag does for the mouse. */
  take(): boolean {
    const { chosen } = this.listing;
    if (!this.movable || chosen.length === 0) return false;
    this.taken = chosen.map(({ id }) => id);
    // What is typed next is where they go.
    this.#typed = { text: "", at: 0 };
    return true;
  }

  /** Moves what was taken into the open folder. */
  put(): boolean {
    const [ids, to] = [this.taken, this.shown.folder];
    if (ids.length === 0) return false;
    this.taken = [];
    if (canMove(this.listing.tree, ids, to)) this.can.onmove?.([...ids], to);
    return true;
  }

  startDrag(event: DragEvent, id: string): void {
    if (!this.movable) {
      event.preventDefault();
      return;
    }
    if (!this.shown.picks.picked.has(id)) this.shown.picks = one(id);
    const ids = this.listing.chosen.map((item) => item.id);
    this.dragging.start(event, id, ids);
  }

  /** The lines of the menu for an item, or for empty space. */
  menuFor(id: string | undefined): MenuLine[] {
    this.renaming.commit();
    if (id !== undefined && !this.shown.picks.picked.has(id)) this.shown.picks = one(id);
    const items = id === undefined ? [] : this.listing.chosen;
    const { menu, onrename, onnewfolder } = this.can;
    const [only, ...others] = items;
    const own = menu?.(items) ?? [];
    const lines: MenuLine[] = [
      ...(only ? [{ label: "Open", onclick: () => this.open(items) }] : []),
      ...(own.length > 0 ? [{ label: "" }, ...own] : []),
      { label: "" },
      ...(onrename && only && others.length === 0
        ? [{ label: "Rename", onclick: () => this.rename(only.id) }]
        : []),
      ...(onnewfolder ? [{ label: "New folder", onclick: () => this.newFolder() }] : []),
    ];
    const first = lines.findIndex(({ label }) => label);
    const last = lines.findLastIndex(({ label }) => label);
    return first < 0 ? [] : lines.slice(first, last + 1);
  }

  /** The way to a folder, with the top first. */
  get crumbs(): { id: string; name: string }[] {
    return [{ id: "", name: this.listing.top }, ...this.listing.here];
  }
}
