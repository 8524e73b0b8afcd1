import { type FileItem, freeName } from "./items";
import type { Listing } from "./listing.svelte";
import type { Page } from "./page";
import { one } from "./picks";
import type { Shown } from "./shown.svelte";

/** The change of one item's name in its place, and new folders, which begin with one. */
export class Naming {
  /** The item whose name is being typed. */
  id = $state<string>();
  draft = $state("");
  /** A folder that was made and is not listed yet. */
  #made = $state<string>();
  readonly #shown: Shown;
  readonly #listing: Listing;
  readonly #page: Page;

  constructor(shown: Shown, listing: Listing, page: Page) {
    this.#shown = shown;
    this.#listing = listing;
    this.#page = page;
  }

  begin({ id, name }: FileItem): void {
    this.commit();
    if (!this.#page.onrename) return;
    this.id = id;
    this.draft = name;
  }

  /** Begins with the chosen item; `false` where that is not one, or names cannot be changed. */
  beginChosen(): boolean {
    const [only, ...others] = this.#listing.chosen;
    if (!this.#page.onrename || !only || others.length > 0) return false;
    this.begin(only);
    return true;
  }

  /** A field that goes loses the focus and commits once more: then nothing is being named. */
  commit(): void {
    const item = this.#listing.tree.byId.get(this.id ?? "");
    const name = this.draft.trim();
    this.cancel();
    if (item && name && name !== item.name) this.#page.onrename?.(item.id, name);
  }

  /** Drops what was typed. */
  cancel(): void {
    if (this.id !== undefined) this.id = undefined;
  }

  /** `false` where folders cannot be made. */
  newFolder(): boolean {
    const { folder } = this.#shown;
    const made = this.#page.onnewfolder?.(folder, freeName(this.#listing.tree, folder));
    made?.then((id) => {
      this.#made = id;
    });
    return made !== undefined;
  }

  /** Has a new folder named once it is listed, unless the person has gone elsewhere. */
  greet(): void {
    const item = this.#listing.tree.byId.get(this.#made ?? "");
    if (!item) return;
    this.#made = undefined;
    if (this.#listing.tree.parents.get(item.id) !== this.#shown.folder) return;
    this.#shown.search = "";
    this.#shown.picks = one(item.id);
    this.begin(item);
  }
}
