import type { FolderEntry, FolderListing, Place } from "../../../bridge/records";
import type { FileItem } from "../files/items";
import { Shown } from "../files/shown.svelte";
import { computerItems } from "./computer-items";
import { thumb } from "./thumbs";

/** So many files of a folder get pictures, the newest first. */
const PICTURED = 80;

/** This computer's usual places, and the folder of it that is open. */
export class ComputerFolder {
  readonly shown = new Shown("quarn.parts");
  #places = $state.raw<Place[]>([]);
  #listing = $state.raw<FolderListing>();
  /** By path; empty while one is drawn, or when there is none. */
  #pictures = $state.raw<ReadonlyMap<string, string>>(new Map());

  readonly items: FileItem[] = $derived.by(() =>
    computerItems(
      this.#places,
      this.shown.folder,
      this.#listing,
      (path) => this.#pictures.get(path) || undefined,
    ),
  );
  readonly loading = $derived.by(
    () => this.shown.folder !== "" && this.#listing?.path !== this.shown.folder,
  );
  /** Why the open folder cannot be read. */
  readonly error = $derived(this.loading ? "" : (this.#listing?.error ?? ""));

  async findPlaces(): Promise<void> {
    this.#places = await window.quarn.places();
  }

  /** Reads the open folder; the answer for one that was left meanwhile is dropped. */
  async read(folder: string): Promise<void> {
    if (!folder) return;
    const listing = await window.quarn.listFolder(folder);
    if (this.shown.folder !== folder) return;
    this.#listing = { ...listing, path: folder };
    this.#picture(listing.entries);
  }

  #picture(entries: readonly FolderEntry[]): void {
    const newest = entries
      .filter(({ folder }) => !folder)
      .toSorted((a, b) => b.modified - a.modified)
      .slice(0, PICTURED)
      .filter(({ path }) => !this.#pictures.has(path));
    this.#keep(newest.map(({ path }) => [path, ""]));
    for (const { path, size, modified } of newest) {
      thumb(path, size, modified).then((picture) => picture && this.#keep([[path, picture]]));
    }
  }

  #keep(pictures: [path: string, picture: string][]): void {
    this.#pictures = new Map([...this.#pictures, ...pictures]);
  }
}
