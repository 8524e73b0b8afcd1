import type { Entry } from "../../../protocol";
import { carries, filtering } from "../../data/tags";
import { keeping } from "../../server/compare";
import { live } from "../../server/live.svelte";
import { read } from "../../server/read.svelte";
import type { Chosen } from "../tags/chosen.svelte";
import { partItems } from "./part-items";
import { parts } from "./parts";

export const PART_NOUN = ["part", "parts"] as const;

/** The library's parts on show. Made while the component that shows them is built. */
export class PartList {
  readonly chosen: Chosen;
  readonly reader = read(() => parts, { follows: () => live.library });
  readonly all = $derived(this.reader.data ?? []);
  readonly byId = $derived(new Map(this.all.map((part) => [part.id, part])));
  readonly items;

  constructor(chosen: Chosen, narrow = false) {
    this.chosen = chosen;
    const shown = keeping(() =>
      partItems(
        this.all.filter((part) => carries(part, chosen.filter)),
        narrow,
      ),
    );
    this.items = $derived.by(shown);
  }

  /** Some parts may not be shown. */
  get narrowed(): boolean {
    return filtering(this.chosen.filter);
  }

  /** The parts that some items stand for, without those that are gone. */
  of(items: readonly { id: string }[]): Entry[] {
    return items.flatMap(({ id }) => this.byId.get(id) ?? []);
  }
}
