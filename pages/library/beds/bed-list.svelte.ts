import { type Bed, BedState, type Folder, type Job } from "../../../protocol";
import { isEmpty, notReady } from "../../beds/bed-words";
import {
  type FolderStanding,
  folderStanding,
  type Standing,
  standings,
} from "../../beds/queue-badges";
import { KeptChoice } from "../../data/kept-choice.svelte";
import { sameFor } from "../../data/same-for";
import { carries, filtering, type TagFilter } from "../../data/tags";
import type { Named } from "../../data/targets";
import { live } from "../../server/live.svelte";
import { printerNames } from "../../server/printer-names.svelte";
import { type FileItem, filesUnder, type ItemTree, tree } from "../files/items";
import { Shown } from "../files/shown.svelte";
import { bedFilter } from "../tags/chosen.svelte";
import { bedItems, withoutEmptyFolders } from "./bed-items";

const { HELD, QUEUED, PRINTING, PRINTED, FAILED } = BedState;

/** The beds that each choice shows; none for all. */
const STATES = {
  all: [],
  waiting: [HELD],
  queued: [QUEUED, PRINTING],
  printed: [PRINTED, FAILED],
};

export const SHOWS = [
  { value: "all", label: "All" },
  { value: "waiting", label: "Not queued" },
  { value: "queued", label: "Queued" },
  { value: "printed", label: "Printed" },
] as const;

/** What can be queued of some items. */
interface ToQueue {
  ids: string[];
  /** Why others cannot be, a line for each. */
  notes: string[];
}

/** What stands in a folder, of the beds that the filters leave. */
interface FolderSum {
  /** Beds that can be queued. */
  waiting: number;
  prints: FolderStanding;
}

/** Something is on it, and it was never queued. */
export const waits = (bed: Bed) => bed.state === HELD && !isEmpty(bed);

// Of thousands of beds these take a while to make, so that who comes back to the list finds them made.

const byId = sameFor((beds: readonly Bed[]) => new Map(beds.map((bed) => [bed.id, bed])));

const itemsOf = sameFor(
  (
    beds: readonly Bed[],
    folders: readonly Folder[],
    printers: readonly Named[],
    show: keyof typeof STATES,
    filter: TagFilter,
  ) => {
    const states: BedState[] = STATES[show];
    const wanted = (bed: Bed) =>
      (states.length === 0 || states.includes(bed.state)) && carries(bed, filter);
    return bedItems(beds, folders, printers, wanted);
  },
);

const standingsOf = sameFor((queue: Job[], printing: Job[], printers: readonly Named[]) => {
  const names = new Map(printers.map(({ id, name }) => [id, name]));
  return standings(queue, printing, (id) => names.get(id) ?? "");
});

const sumsOf = sameFor(
  (tree: ItemTree, beds: ReadonlyMap<string, Bed>, standings: ReadonlyMap<string, Standing>) => {
    const sums = new Map<string, { waiting: number; prints: Standing[] }>();
    for (const id of tree.byId.keys()) {
      const standing = standings.get(id);
      const bed = beds.get(id);
      const waiting = bed !== undefined && waits(bed) && !notReady(bed);
      if (!standing && !waiting) continue;
      for (let at = tree.parents.get(id); at; at = tree.parents.get(at)) {
        const sum = sums.get(at) ?? { waiting: 0, prints: [] };
        if (waiting) sum.waiting++;
        if (standing) sum.prints.push(standing);
        sums.set(at, sum);
      }
    }
    return sums;
  },
);

/** The beds and folders on show. */
export class BedList {
  readonly show = new KeptChoice("quarn.beds.show", ["all", "waiting", "queued", "printed"]);
  readonly shown = new Shown("quarn.beds");
  /** Folders made since the tags were chosen: they stay on show with nothing in them. */
  #made = $state.raw<readonly string[]>([]);

  readonly beds = $derived(byId(live.beds));
  readonly items = $derived.by(() => {
    const { filter } = bedFilter;
    const items = itemsOf(live.beds, live.folders, printerNames.all, this.show.value, filter);
    const { folder } = this.shown;
    return filtering(filter) ? withoutEmptyFolders(items, [folder, ...this.#made]) : items;
  });
  readonly tree = $derived(tree(this.items));
  /** Some beds may not be shown. */
  readonly narrowed = $derived(this.show.value !== "all" || filtering(bedFilter.filter));
  /** In an empty folder: its beds, or some that carry the chosen tags, are kept back by what to show. */
  readonly keepsBack = $derived.by(() => {
    if (this.show.value === "all") return false;
    const carrying = (bed: Bed) => carries(bed, bedFilter.filter);
    const all = tree(bedItems(live.beds, live.folders, printerNames.all, carrying));
    return filesUnder(all, this.shown.folder).length > 0;
  });
  readonly standings = $derived(standingsOf(live.queue, live.printing, printerNames.all));
  readonly #sums = $derived(sumsOf(this.tree, this.beds, this.standings));

  /** The words of the choice of what to show. */
  get showing(): string {
    return SHOWS.find(({ value }) => value === this.show.value)?.label ?? "";
  }

  filter(filter: TagFilter): void {
    this.#made = [];
    bedFilter.filter = filter;
  }

  /** Keeps a new folder on show, whatever the list is narrowed to. */
  welcome(folder: string): void {
    this.#made = [...this.#made, folder];
  }

  sumOf(folder: string): FolderSum {
    const { waiting = 0, prints = [] } = this.#sums.get(folder) ?? {};
    return { waiting, prints: folderStanding(prints) };
  }

  /** The beds that some items stand for, each once: folders for all below them, by name. */
  bedsOf(items: readonly FileItem[]): Bed[] {
    const all = items.flatMap((item) => (item.folder ? filesUnder(this.tree, item.id) : item));
    return [...new Set(all.flatMap(({ id }) => this.beds.get(id) ?? []))];
  }

  toQueue(items: readonly FileItem[]): ToQueue {
    const waiting = this.bedsOf(items).filter(waits);
    return {
      ids: waiting.filter((bed) => !notReady(bed)).map(({ id }) => id),
      notes: waiting.filter(notReady).map((bed) => `${bed.title}: ${notReady(bed)}`),
    };
  }
}
