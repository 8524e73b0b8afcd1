import { untrack } from "svelte";
import type { FolderListing, Place } from "../../../bridge/records";
import { keep } from "../../server/compare";
import type { FileItem } from "../files/items";
import { Shown } from "../files/shown.svelte";
import { computerItems, type Listings } from "./computer-items";
import { FolderSearch } from "./folder-search.svelte";
import { thumb } from "./stl-pictures";

/** So many files of a folder get pictures, the newest first. */
const PICTURED = 80;

/** This computer's usual places, and the folders of it that are open. */
export class ComputerFolder {
  readonly shown = new Shown("quarn.parts");
  #places = $state.raw<Place[]>([]);
  #listings = $state.raw<Listings>(new Map());
  /** By path. */
  #pictures = $state.raw<ReadonlyMap<string, string>>(new Map());
  readonly #search = new FolderSearch(() => this.#places);
  #followed: readonly string[] = [];
  #finding: Promise<void> | undefined;

  readonly items: FileItem[] = $derived.by(() =>
    computerItems(
      this.#places,
      this.shown.folder,
      [...this.#listings, ...this.#search.found],
      (path) => this.#pictures.get(path),
    ),
  );
  readonly #reading = $derived.by(
    () => this.shown.folder !== "" && !this.#listings.has(this.shown.folder),
  );
  readonly loading = $derived.by(() => this.#reading || this.#search.busy);
  /** Why the open folder cannot be read. */
  readonly error = $derived(this.#listings.get(this.shown.folder)?.error ?? "");

  /** The open folder, and in the tree those that are unfolded. */
  readonly #open: readonly string[] = $derived.by(() => {
    const { folder, view, open } = this.shown;
    const parents = new Map(this.items.map(({ id, parent }) => [id, parent]));
    const isDrawn = (id: string): boolean => {
      const above = parents.get(id);
      return above === folder || (Boolean(above) && open.has(above ?? "") && isDrawn(above ?? ""));
    };
    const unfolded = view === "tree" ? [...open].filter(isDrawn) : [];
    return folder ? [folder, ...unfolded] : unfolded;
  });

  /** The page that it is on may be hidden. */
  readonly #inSight = $derived.by(() => this.shown.sight.width > 0);

  /** Never asked twice at once: a drive that does not answer holds up whoever reads files. */
  findPlaces(): Promise<void> {
    this.#finding ??= this.#find().finally(() => {
      this.#finding = undefined;
    });
    return this.#finding;
  }

  async #find(): Promise<void> {
    this.#places = keep(this.#places, await window.quarn.places());
  }

  /** Keeps up with where the person goes, for as long as the component lives that asks for it. */
  follow(): void {
    $effect(() => {
      const open = this.#open;
      untrack(() => this.#readOpened(open));
    });
    $effect(() => this.#lookBelow());
    $effect(() => this.#drawOpen());
  }

  /** Reads the folders that were opened since, and forgets those that were left. */
  #readOpened(open: readonly string[]): void {
    const before = this.#followed;
    this.#followed = open;
    const kept = [...this.#listings].filter(([id]) => open.includes(id));
    if (kept.length < this.#listings.size) this.#listings = new Map(kept);
    for (const id of open) if (!before.includes(id)) void this.#read(id);
  }

  /** Reads what is open once more, and which drives there are. */
  readAgain(): void {
    void this.findPlaces();
    for (const id of this.#followed) void this.#read(id);
  }

  /** The answer for a folder that was left meanwhile is dropped. */
  async #read(id: string): Promise<void> {
    const listing = await window.quarn.listFolder(id);
    if (this.#followed.includes(id)) this.#listings = new Map([...this.#listings, [id, listing]]);
  }

  /** Looks for what is typed below the open folder, at the top in all places; gives what ends it. */
  #lookBelow(): () => void {
    const { folder, search } = this.shown;
    const from = folder ? [folder] : this.#places.map(({ path }) => path);
    return this.#search.look(from, search);
  }

  /** Draws the newest files of what is open for as long as it is on show; gives what ends it. */
  #drawOpen(): () => void {
    let isLeft = !this.#inSight;
    if (!isLeft) for (const listing of this.#listings.values()) this.#draw(listing, () => !isLeft);
    return () => {
      isLeft = true;
    };
  }

  #draw({ entries }: FolderListing, isShown: () => boolean): void {
    const newest = entries
      .filter(({ folder }) => !folder)
      .toSorted((a, b) => b.modified - a.modified)
      .slice(0, PICTURED);
    for (const { path, size, modified } of newest) {
      void thumb(path, size, modified, isShown).then((picture) => {
        if (!picture || this.#pictures.get(path) === picture) return;
        this.#pictures = new Map([...this.#pictures, [path, picture]]);
      });
    }
  }
}
