import { recallJson, remember } from "../../data/page-storage";
import { router } from "../../data/router.svelte";
import { BY_CHANGED, SORTS, type Sort } from "./order";
import { none, type Picks } from "./picks";
import { ScrolledView } from "./scrolled-view.svelte";
import { SIZES, type SizeName, VIEWS, type ViewName } from "./views";

/** Where in an item browser a person is, and how they have it shown; under a name, that is kept. */
export class Shown {
  /** The open folder's id; empty at the top. */
  folder = $state("");
  picks = $state.raw<Picks>(none);
  /** What is searched for below the open folder; never kept. */
  search = $state("");
  view = $state<ViewName>("list");
  size = $state<SizeName>("medium");
  sort = $state.raw<Sort>(BY_CHANGED);
  /** The folders open in the tree. */
  open = $state.raw<ReadonlySet<string>>(new Set());
  /** What of the list can be seen. */
  readonly sight = new ScrolledView();
  readonly #key: string | undefined;

  constructor(name?: string) {
    this.#key = name && `mac.files.${name}`;
    this.picks = (this.#key && (router.noted(this.#key) as Picks | undefined)) || none;
    const kept = this.#key && recallJson(this.#key);
    if (typeof kept !== "object" || kept === null) return;
    const { view, size, sort, folder, open } = kept as Record<string, unknown>;
    const { by, reversed } = (sort ?? {}) as Record<string, unknown>;
    const key = SORTS.find(({ value }) => value === by)?.value;
    this.view = VIEWS.find(({ value }) => value === view)?.value ?? this.view;
    this.size = SIZES.find((one) => one === size) ?? this.size;
    if (key) this.sort = { by: key, reversed: Boolean(reversed) };
    if (typeof folder === "string") this.folder = folder;
    if (Array.isArray(open)) this.open = new Set(open.filter((id) => typeof id === "string"));
  }

  /** Opens or closes a folder of the tree. */
  toggle(id: string): void {
    const open = new Set(this.open);
    if (!open.delete(id)) open.add(id);
    this.open = open;
  }

  keep(): void {
    const { view, size, sort, folder, open } = this;
    if (this.#key)
      remember(this.#key, JSON.stringify({ view, size, sort, folder, open: [...open] }));
  }

  /** Who comes back to the page finds the same picked. */
  notePicks(): void {
    const { picks } = this;
    if (this.#key) router.note(this.#key, picks);
  }
}
