import { now } from "../../data/clock.svelte";
import { plural } from "../../data/formats";
import { period } from "../../kit/dates";
import { InHand } from "../../kit/in-hand.svelte";
import { type Column, carried, fitting } from "./columns";
import { changedOf, type FileItem, found, inFolder, path, tree } from "./items";
import { layOut, measures } from "./layout";
import { type Group, grouped, sorted } from "./order";
import type { Page } from "./page";
import type { Shown } from "./shown.svelte";
import type { SizeName } from "./views";

const MINUTE_MS = 60_000;
/** The least width of the names before a column gives way to them, in pixels. */
const NAME_ROOM: Record<SizeName, number> = { small: 128, medium: 144, large: 160 };
/** What a row has beside its columns, in pixels. */
const ROW_SIDES = 32;

interface TreeRow {
  item: FileItem;
  depth: number;
}

/** What is drawn, and how deep each item of the tree lies. */
interface Drawn {
  groups: Group[];
  depths: number[];
}

/** What of a page's items is drawn, in which order and where. */
export class Listing {
  readonly #shown: Shown;
  readonly #page: Page;

  readonly top = $derived.by(() => this.#page.top ?? "Files");
  readonly noun = $derived.by(() => this.#page.noun ?? (["item", "items"] as const));
  readonly tree = $derived.by(() => tree(this.#page.items));
  readonly minute = $derived(Math.floor(now.ms / MINUTE_MS) * MINUTE_MS);
  readonly searching = $derived.by(() => this.#shown.search.trim() !== "");
  /** The folders from the top down to the open one. */
  readonly here = $derived.by(() => path(this.tree, this.#shown.folder));
  readonly where = $derived.by(() => this.here.at(-1)?.name ?? this.top);
  /** A search shows what it finds in one list, also in the tree. */
  readonly flat = $derived.by(() => this.#shown.view !== "tree" || this.searching);
  /** The view that is drawn. */
  readonly view = $derived.by(() =>
    this.flat && this.#shown.view === "tree" ? "list" : this.#shown.view,
  );

  readonly inHand = new InHand();
  readonly #newest: Drawn = $derived.by(() => {
    const { folder, search, sort } = this.#shown;
    if (!this.flat) {
      const rows = this.#rowsIn(folder, 0);
      const items = rows.map(({ item }) => item);
      return { groups: [{ title: "", items }], depths: rows.map(({ depth }) => depth) };
    }
    const items = this.searching ? found(this.tree, folder, search) : inFolder(this.tree, folder);
    return { groups: grouped(this.tree, items, sort, (ms) => period(ms, this.minute)), depths: [] };
  });
  readonly #held = $derived.by(() => {
    const last = this.inHand.last(this.#newest);
    return last.groups.some(({ items }) => items.length > 0) ? last : this.#newest;
  });
  readonly groups: Group[] = $derived.by(() => {
    const { groups } = this.#held;
    if (this.#held === this.#newest) return groups;
    const now = (item: FileItem) => this.tree.byId.get(item.id) ?? item;
    return groups.map(({ title, items }) => ({ title, items: items.map(now) }));
  });
  readonly drawn = $derived(this.groups.flatMap(({ items }) => items));
  readonly chosen = $derived.by(() => {
    const { picked } = this.#shown.picks;
    return picked.size > 0 ? this.drawn.filter(({ id }) => picked.has(id)) : [];
  });
  /** What opens when the chosen items are opened: where there are no files, the first folder. */
  readonly opening = $derived.by(() => {
    const files = this.chosen.filter(({ folder }) => !folder);
    return files.length > 0 ? files : this.chosen.slice(0, 1);
  });

  readonly #carried = $derived.by(() => carried(this.#page.items, this.#shown.sort.by));
  readonly columns: Column[] = $derived.by(() => {
    const { view, size, sort } = this.#shown;
    if (view === "icons") return [];
    const { width } = this.#shown.sight;
    const taken = ROW_SIDES + (this.#page.trailRoom ?? 0);
    const room = width && Math.max(1, width - taken);
    return fitting(this.#carried, sort.by, room, NAME_ROOM[this.flat ? size : "small"]);
  });
  readonly layout = $derived.by(() =>
    layOut(this.groups, this.#shown.sight.width, measures(this.view, this.#shown.size)),
  );

  constructor(shown: Shown, page: Page) {
    this.#shown = shown;
    this.#page = page;
  }

  #rowsIn(folder: string, depth: number): TreeRow[] {
    return sorted(this.tree, inFolder(this.tree, folder), this.#shown.sort).flatMap((item) => {
      const row = { item, depth };
      return item.folder && this.#shown.open.has(item.id)
        ? [row, ...this.#rowsIn(item.id, depth + 1)]
        : [row];
    });
  }

  /** How many folders of the tree an item is drawn inside. */
  depthOf(place: number): number {
    return this.#held.depths[place] ?? 0;
  }

  /** The line beside an item's name; a search says there where the item lies. */
  noteOf(item: FileItem): string {
    const count = () =>
      plural(this.tree.files.get(item.id) ?? 0, ...this.noun) +
      (this.#page.narrowed ? " shown" : "");
    const note = item.note ?? (item.folder ? count() : "");
    if (!this.searching) return note;
    const above = path(this.tree, this.tree.parents.get(item.id) ?? "");
    const place = above.map(({ name }) => name).join(" › ") || this.top;
    return [`in ${place}`, note].filter(Boolean).join(" · ");
  }

  /** The way to the open folder, with the top first. */
  get crumbs(): { id: string; name: string }[] {
    return [{ id: "", name: this.top }, ...this.here];
  }

  /** The time that a tile shows. */
  dateOf(item: FileItem): number {
    return this.#shown.sort.by === "added" ? item.added : changedOf(this.tree, item);
  }
}
