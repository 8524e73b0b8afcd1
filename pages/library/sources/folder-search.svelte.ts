import type { FolderListing, Place } from "../../../bridge/records";
import { having } from "../../../rules/search-words";
import { inside, type Listings } from "./computer-items";

/** The pause after the last key before folders are gone through. */
const PAUSE_MS = 250;
/** So many folders are read at a time. */
const AT_ONCE = 16;
/** What was found is told in steps, since the list is sorted anew for each. */
const TELL_MS = 250;

/** Goes through all that lies below folders of this computer, the near ones first. */
export class FolderSearch {
  /** What has the words, by the folder that it lies in. */
  found = $state.raw<Listings>(new Map());
  /** There may be more. */
  busy = $state(false);

  readonly #places: () => readonly Place[];

  constructor(places: () => readonly Place[]) {
    this.#places = places;
  }

  /** Begins anew for other words or folders; gives what ends it. What was found stays meanwhile. */
  look(from: readonly string[], text: string): () => void {
    const isAsked = text.trim() !== "";
    this.busy = isAsked;
    if (!isAsked) this.found = new Map();
    let ended = !isAsked;
    setTimeout(() => ended || this.#walk(from, having(text), () => ended), PAUSE_MS);
    return () => {
      ended = true;
    };
  }

  async #walk(
    from: readonly string[],
    matches: (name: string) => boolean,
    hasEnded: () => boolean,
  ): Promise<void> {
    const found = new Map<string, FolderListing>();
    // A folder can be come to by links, in a circle even.
    const met = new Set<string>();
    let toldAt = Date.now();
    const waiting = [...from];
    for (let at = 0; at < waiting.length; ) {
      const folders = waiting.slice(at, at + AT_ONCE);
      at += folders.length;
      const listings = await Promise.all(folders.map((id) => window.quarn.listFolder(id)));
      if (hasEnded()) return;
      for (const [place, listing] of listings.entries()) {
        const id = folders[place] ?? "";
        if (met.has(listing.real)) continue;
        met.add(listing.real);
        const entries = listing.entries.filter(({ name }) => matches(name));
        if (entries.length > 0) found.set(id, { ...listing, entries });
        for (const { name, folder } of listing.entries)
          if (folder) waiting.push(inside(id, name, this.#places()));
      }
      if (Date.now() - toldAt < TELL_MS) continue;
      toldAt = Date.now();
      this.found = new Map([...this.found, ...found]);
    }
    this.found = found;
    this.busy = false;
  }
}
