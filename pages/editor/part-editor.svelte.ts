import type { Bed, BedItem } from "../../protocol";
import { live } from "../server/live.svelte";
import { FilledPlates } from "./filled-plates.svelte";
import {
  moved,
  type Painted,
  type PartMove,
  type PartPatch,
  painted,
  patched,
  withParts,
} from "./part-edits";
import { timed } from "./timed";

/** Plates whose parts a person moves, changes and paints. */
export class PartEditor extends FilledPlates {
  move(moves: ReadonlyMap<string, PartMove>): Promise<void> {
    return timed("move", () => this.act("", (plates) => moved(plates, moves, live.catalog)));
  }

  /** Changes parts wherever they are. `what` and `began` are for the log of how long edits take. */
  change(
    ids: readonly string[],
    patch: PartPatch | ((item: BedItem) => PartPatch),
    what = "option",
    began?: number,
  ): Promise<void> {
    const named = new Set(ids);
    const patchFor = typeof patch === "function" ? patch : () => patch;
    const run = (plates: Bed[]) =>
      withParts(plates, (item) => (named.has(item.id) ? patched(item, patchFor(item)) : item));
    return timed(what, () => this.act("", run), began);
  }

  /** Takes what is painted on parts now, whole. */
  paint(parts: ReadonlyMap<string, Painted>): Promise<void> {
    const run = (plates: Bed[]) =>
      withParts(plates, (item) => {
        const paint = parts.get(item.id);
        return paint ? painted(item, paint) : item;
      });
    return this.act("", run);
  }

  remove(ids: readonly string[]): Promise<void> {
    const named = new Set(ids);
    const run = (plates: Bed[]) =>
      withParts(plates, (item) => (named.has(item.id) ? undefined : item));
    return timed("remove", () => this.act("", run));
  }
}
