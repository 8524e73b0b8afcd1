import { SvelteMap } from "svelte/reactivity";
import { fieldTypedIn } from "../../kit/meant-for-page";
import { type FileItem, freeName } from "./items";
import type { Listing } from "./listing.svelte";
import type { Page } from "./page";
import { one, type Picks } from "./picks";
import type { Shown } from "./shown.svelte";

/** A folder that was asked for and is not listed yet, with what was shown and picked then. */
class Asked {
  /** Empty until it is made. */
  id = $state("");
  /** What is typed of its name before there is a field for that. */
  typed = "";
  /** No more of it is typed. */
  isTyped = false;

  constructor(
    readonly folder: string,
    readonly search: string,
    readonly picks: Picks,
  ) {}
}

/** The change of one item's name in its place, and new folders, which begin with one. */
export class Naming {
  draft = $state("");
  #item = $state.raw<FileItem>();
  #asked = $state.raw<Asked>();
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
    await this.#page.onrename?.(id, name);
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
    if (this.#coming) return true;
    const made = this.#page.onnewfolder?.(folder, freeName(this.#listing.tree, folder));
    if (!made) return false;
    const asked = new Asked(folder, search, picks);
    this.#asked = asked;
    void made.then((id = "") => {
      asked.id = id;
      if (!id && this.#asked === asked) this.#asked = undefined;
    });
    return true;
  }

  /** The person has not gone on to something else since a folder was asked for. */
  get #isAwaited(): boolean {
    const { folder, search, picks } = this.#shown;
    const asked = this.#asked;
    return (
      asked?.folder === folder &&
      asked.search === search &&
      asked.picks === picks &&
      !asked.isTyped &&
      !fieldTypedIn()
    );
  }

  /** The folder that is awaited, while it is being made. */
  get #coming(): Asked | undefined {
    return this.#isAwaited && !this.#asked?.id ? this.#asked : undefined;
  }

  /** Takes a key that is pressed for the name of a folder on its way; `false` where it is none. */
  typeAhead(key: string): boolean {
    const asked = this.#coming;
    if (!asked) return false;
    if (key.length === 1) asked.typed += key;
    else if (key === "Backspace") asked.typed = asked.typed.slice(0, -1);
    else if (key === "Enter") asked.isTyped = true;
    else if (key === "Escape") this.#asked = undefined;
    else return false;
    return true;
  }

  /** Has a new folder named once it is listed, or gives it the name that was typed before. */
  greet(): void {
    const asked = this.#asked;
    const item = this.#listing.tree.byId.get(asked?.id ?? "");
    if (!asked || !item) return;
    const isAwaited = this.#isAwaited;
    const name = asked.typed.trim();
    this.#asked = undefined;
    if (!isAwaited && name) void this.#send(item.id, name);
    if (!isAwaited) return;
    this.#shown.search = "";
    this.#shown.picks = one(item.id);
    this.begin(item);
    this.draft = asked.typed || this.draft;
  }
}
