import type { Bed, BedItem, Target } from "../../../protocol";
import { live } from "../../server/live.svelte";
import { beds, folders } from "../../server/transport";
import type { BedDocument } from "../document/bed-document.svelte";
import { meshOf } from "../engine-calls/meshes";
import { timed } from "../log-times";
import {
  moved,
  type Painted,
  type PartMove,
  type PartPatch,
  painted,
  patched,
  withParts,
} from "./part-edits";
import { plateLike } from "./plate-like";
import { type SettingsChoice, withChoice } from "./settings-choice";

function changing(
  ids: readonly string[],
  patch: PartPatch | ((item: BedItem) => PartPatch),
): (plates: Bed[]) => Bed[] {
  const named = new Set(ids);
  const patchFor = typeof patch === "function" ? patch : () => patch;
  return (plates) =>
    withParts(plates, (item, on) =>
      named.has(item.id) ? patched(item, patchFor(item), on) : item,
    );
}

/** What a person does to parts and plates without any layout. */
export class Edits {
  readonly #document: BedDocument;

  constructor(document: BedDocument) {
    this.#document = document;
  }

  move(moves: ReadonlyMap<string, PartMove>): Promise<void> {
    return timed("move", () =>
      this.#document.act("", (plates) => moved(plates, moves, live.catalog)),
    );
  }

  /** Changes parts wherever they are. `what` and `began` are for the log of how long edits take. */
  change(
    ids: readonly string[],
    patch: PartPatch | ((item: BedItem) => PartPatch),
    what = "option",
    began?: number,
  ): Promise<void> {
    return timed(what, () => this.#document.act("", changing(ids, patch)), began);
  }

  /** The same, until it is saved: the server may refuse it, which is for who asks to say. */
  changeAndSave(ids: readonly string[], patch: PartPatch): Promise<void> {
    return this.#document.actAndSave("", changing(ids, patch));
  }

  /** Takes what is painted on parts now, whole. It is for the mesh named, not for another that a part has since. */
  paint(parts: ReadonlyMap<string, Painted & { mesh: string }>): Promise<void> {
    const paintFor = (item: BedItem) => {
      const paint = parts.get(item.id);
      return paint?.mesh === meshOf(item) ? paint : undefined;
    };
    const run = (plates: Bed[]) =>
      withParts(plates, (item, on) => {
        const paint = paintFor(item);
        return paint ? painted(item, paint, on) : item;
      });
    const overtaken = (plates: Bed[]) => {
      const items = plates.flatMap((plate) => plate.items).filter(({ id }) => parts.has(id));
      return items.length === 0 || items.some(paintFor)
        ? ""
        : `${items[0]?.name} has another shape by now: paint its supports again`;
    };
    return this.#document.act("", run, overtaken);
  }

  remove(ids: readonly string[]): Promise<void> {
    const named = new Set(ids);
    const run = (plates: Bed[]) =>
      withParts(plates, (item) => (named.has(item.id) ? undefined : item));
    return timed("remove", () => this.#document.act("", run));
  }

  async rename(id: string, name: string): Promise<void> {
    if (!this.#document.holds(id)) await this.#document.load();
    if (!this.#document.holds(id)) throw new Error(this.#document.error || "This bed is gone");
    await this.#document.act("", (plates) =>
      plates.map((plate) =>
        plate.id === id ? { ...plate, name, title: name || plate.title } : plate,
      ),
    );
  }

  /** Gives plates the settings that were chosen, and only those, or other printers. */
  settings(
    ids: readonly string[],
    { chosen, target }: { chosen?: SettingsChoice; target?: Target },
  ): Promise<void> {
    const run = (plates: Bed[]) =>
      plates.map((plate) => {
        if (!ids.includes(plate.id)) return plate;
        const aimed = target ? { ...plate, target } : plate;
        return chosen ? withChoice(aimed, chosen, live.catalog) : aimed;
      });
    const overtaken = (plates: Bed[]) =>
      plates.some(({ id }) => ids.includes(id)) ? "" : "The plate that this was for is gone";
    return timed("option", () => this.#document.act("", run, overtaken));
  }

  /** Deletes a plate, unless others put parts on it meanwhile, which nobody has seen to go. */
  deletePlate(id: string): Promise<void> {
    let known: Set<string> | undefined;
    const run = (plates: Bed[]) => {
      const items = plates.find((plate) => plate.id === id)?.items ?? [];
      known ??= new Set(items.map((item) => item.id));
      return plates.filter((plate) => plate.id !== id);
    };
    const overtaken = (plates: Bed[]) => {
      const plate = plates.find((one) => one.id === id);
      const isMore = known && plate?.items.some((item) => !known?.has(item.id));
      return isMore ? `${plate?.title} was not deleted: others have put parts on it meanwhile` : "";
    };
    return this.#document.act("deleted a plate", run, overtaken);
  }

  /** Moves other beds into the folder of a plate, where they become plates beside it. */
  async addPlates(beside: string, bedIds: string[]): Promise<void> {
    const toFolderId = this.#document.plate(beside)?.folderId;
    if (!toFolderId)
      throw new Error(
        "A bed at the top has no folder to add plates to: move it into a folder first",
      );
    await this.#document.allSaved();
    await folders.move({ bedIds, toFolderId });
    await this.#document.load();
  }

  /** Gives a new bed that holds what a plate holds. */
  async copy(bedId: string): Promise<Bed | undefined> {
    await this.#document.allSaved();
    return (await beds.copyBed({ bedId })).bed;
  }

  /** Adds an empty plate to the set of another one, and gives its id. */
  async createPlate(beside: string): Promise<string> {
    const inSet = this.#document.plate(beside)?.groupId;
    let made: Bed | undefined;
    const run = (plates: Bed[]) => {
      const set = plates.find(({ id }) => id === beside)?.groupId ?? inSet;
      const last = plates.findLast(({ groupId }) => groupId === set);
      const isThere = plates.some((plate) => plate.id === made?.id);
      if (isThere || plates.length === 0) return plates;
      // The set may have another id since: a plate finds that by itself.
      if (!last) return made ? [...plates, made] : plates;
      const { groupId, folderId } = last;
      made = { ...(made ?? plateLike(last)), groupId, folderId };
      return plates.toSpliced(plates.indexOf(last) + 1, 0, made);
    };
    await timed("plate", () => this.#document.act("added a plate", run));
    return made?.id ?? "";
  }
}
