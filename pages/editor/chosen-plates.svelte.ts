import type { Bed, BedItem } from "../../protocol";
import { meshOf } from "./engine/meshes";
import { QueueView } from "./queue/queue-view.svelte";
import { SavedPlates } from "./saved-plates.svelte";

/** Where the camera is asked to look. */
export interface Look {
  /** A plate; empty for all. */
  id: string;
  /** When it was asked, by the page's own clock. */
  at: number;
  /** How long it took to show is noted, or of no interest. */
  timed: boolean;
}

/** The plates and parts that a person has open and has chosen. */
export class ChosenPlates extends SavedPlates {
  /** Plates chosen together: none, or at least two. */
  picked = $state.raw<string[]>([]);
  /** Parts. */
  chosen = $state.raw<string[]>([]);
  look = $state.raw<Look>();
  readonly queueView = new QueueView(this);

  /** Every plate is to be picked as soon as all have been read. */
  #picksAll = false;

  /** The plates that something done to plates is for. */
  readonly acting: string[] = $derived.by(() => {
    if (this.picked.length > 0) return [...this.picked];
    const carrying = this.platesOf(this.chosen);
    return carrying.length > 1 ? carrying : [this.id];
  });

  get openedTogether(): boolean {
    return this.view.length > 1 && !this.queueView.arranging;
  }

  /** The chosen parts as they are copied. */
  get onClipboard(): { item: BedItem; mesh: string }[] {
    return this.itemsOf(this.chosen).map((item) => ({ item, mesh: meshOf(item) }));
  }

  itemOf(id: string): BedItem | undefined {
    return this.itemsOf([id])[0];
  }

  itemsOf(ids: readonly string[]): BedItem[] {
    const items = new Map(this.plates.flatMap((plate) => plate.items).map((it) => [it.id, it]));
    return ids.flatMap((id) => items.get(id) ?? []);
  }

  /** The plates that carry any of these parts. */
  platesOf(ids: readonly string[]): string[] {
    const wanted = new Set(ids);
    return this.plates
      .filter(({ items }) => items.some(({ id }) => wanted.has(id)))
      .map(({ id }) => id);
  }

  /** Opens a plate and turns the camera to it. One that is not read yet opens when it is. */
  open(id: string, at = performance.now()): void {
    this.#picksAll = this.openedTogether;
    this.picked = this.#picksAll ? this.plates.map((plate) => plate.id) : [];
    this.id = id;
    this.look = { id, at, timed: false };
  }

  /** Turns the camera to the whole queue. */
  arrangeQueue(at = performance.now()): void {
    this.picked = [];
    this.look = { id: "", at, timed: true };
  }

  /** Opens a plate that was pressed, or takes it to or from those chosen together. */
  openPlate(id: string, add = false): void {
    if (!this.holds(id)) return;
    this.#picksAll = false;
    if (!add) {
      this.picked = [];
      this.id = id;
      return;
    }
    const before = this.picked.length > 0 ? this.picked : [this.id];
    const leaves = before.length > 1 && before.includes(id);
    const now = leaves ? before.filter((other) => other !== id) : [...new Set([...before, id])];
    this.picked = now.length > 1 ? now : [];
    this.id = leaves ? (now.at(-1) ?? id) : id;
    this.chosen = [];
  }

  override async load(): Promise<void> {
    await super.load();
    if (!this.#picksAll || this.error) return;
    this.#picksAll = false;
    this.picked = this.plates.map(({ id }) => id);
  }

  protected override changed(made: Bed[]): void {
    this.queueView.keep(made);
    const there = this.chosen.length > 0 ? this.itemsOf(this.chosen).map(({ id }) => id) : [];
    if (there.length < this.chosen.length) this.chosen = there;
    if (this.picked.every((id) => this.holds(id))) return;
    const picked = this.picked.filter((id) => this.holds(id));
    this.picked = picked.length > 1 ? picked : [];
  }
}
