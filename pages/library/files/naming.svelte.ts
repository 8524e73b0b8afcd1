import { SvelteMap } from "svelte/reactivity";
import { fieldTypedIn } from "../../kit/meant-for-page";
import { type FileItem, freeName } from "./items";
import type { Listing } from "./listing.svelte";
import type { Page } from "./page";
import { one, type Picks } from "./picks";
import type { Shown } from "./shown.svelte";

/** A folder that was asked for, and what was searched for and picked then. */
interface Asked {
  id: string;
  search: string;
  picks: Picks;
}

/** The change of one item's name in its place, and new folders, which begin with one. */
export class Naming {
  draft = $state("");
  #item = $state.raw<FileItem>();
  /** A folder that was made and is not listed yet. */
  #made = $state.raw<Asked>();
  /** By item, the name that is on its way to it. */
  readonly #sent = new SvelteMap<string, string>();
  readonly #shown: Shown;
  readonly #listing: Listing;
  readonly #page: Page;

  constructor(shown: Shown, listing: Listing, page: Page) {
    this.#shown = shown;
    this.#listing = listing;
    this.#page = page;
  }

  /** The item whose name is being typed. */
  get id(): string | undefined {
    return this.#item?.id;
  }

  /** What an item is called: as the person has said, unless that is refused. */
  nameOf({ id, name }: FileItem): string {
    return this.#sent.get(id) ?? name;
  }

  begin(item: FileItem): void {
    this.commit();
    if (!this.#page.onrename) return;
    this.draft = this.nameOf(item);
    this.#item = { ...item, name: this.draft };
  }

  /** Begins with the chosen item; `false` where that is not one, or names cannot be changed. */
  beginChosen(): boolean {
    const [only, ...others] = this.#listing.chosen;
    if (!this.#page.onrename || !only || others.length > 0) return false;
    this.begin(only);
    return true;
  }

  /**
   * A field that goes loses the focus and commits once more: then nothing is being named. An item
   * that others have changed meanwhile may not be listed any more, and gets its name all the same.
   */
  commit(): void {
    const item = this.#item;
    const name = this.draft.trim();
    this.cancel();
    if (item && name && name !== item.name) void this.#send(item.id, name);
  }

  async #send(id: string, name: string): Promise<void> {
    this.#sent.set(id, name);
    await this.#listing.follow(this.#page.onrename?.(id, name));
    // Another one may have been given meanwhile.
    if (this.#sent.get(id) === name) this.#sent.delete(id);
  }

  /** Drops what was typed. */
  cancel(): void {
    if (this.#item) this.#item = undefined;
  }

  /** `false` where folders cannot be made. */
  newFolder(): boolean {
    const { folder, search, picks } = this.#shown;
    const made = this.#page.onnewfolder?.(folder, freeName(this.#listing.tree, folder));
    made?.then((id) => {
      this.#made = id === undefined ? undefined : { id, search, picks };
    });
    return made !== undefined;
  }

  /** Has a new folder named once it is listed, unless the person has gone on to something else. */
  greet(): void {
    const asked = this.#made;
    const item = this.#listing.tree.byId.get(asked?.id ?? "");
    if (!asked || !item) return;
    this.#made = undefined;
    const { folder, search, picks } = this.#shown;
    const hasWaited =
      this.#listing.tree.parents.get(item.id) === folder &&
      search === asked.search &&
      picks === asked.picks &&
      !fieldTypedIn();
    if (!hasWaited) return;
    this.#listing.still.showDeed();
    this.#shown.search = "";
    this.#shown.picks = one(item.id);
    this.begin(item);
  }
}
