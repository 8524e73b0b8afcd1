import type { BedItem } from "../../protocol";
import type { BedDocument } from "./document/bed-document.svelte";
import { meshOf } from "./engine-calls/meshes";
import type { QueueView } from "./queue/queue-view.svelte";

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
export class Selection {
  /** Plates chosen together: none, or at least two. */
  picked = $state.raw<string[]>([]);
  /** Parts. */
  chosen = $state.raw<string[]>([]);
  look = $state.raw<Look>();

  /** Every plate is to be picked as soon as all have been read. */
  #picksAll = false;
  readonly #document: BedDocument;
  readonly #queueView: QueueView;

  /** The plates that something done to plates is for. */
  readonly acting: string[] = $derived.by(() => {
    if (this.picked.length > 0) return [...this.picked];
    const carrying = this.#document.platesOf(this.chosen);
    return carrying.length > 1 ? carrying : [this.#document.id];
  });

  constructor(document: BedDocument, queueView: QueueView) {
    this.#document = document;
    this.#queueView = queueView;
  }

  get openedTogether(): boolean {
    return this.#document.view.length > 1 && !this.#queueView.arranging;
  }

  /** The chosen parts as they are copied. */
  get onClipboard(): { item: BedItem; mesh: string }[] {
    return this.#document.itemsOf(this.chosen).map((item) => ({ item, mesh: meshOf(item) }));
  }

  /** Opens a plate and turns the camera to it. One that is not read yet opens when it is. */
  open(id: string, at = performance.now()): void {
    this.#picksAll = this.openedTogether;
    this.picked = this.#picksAll ? this.#document.plates.map((plate) => plate.id) : [];
    this.#document.open(id);
    this.look = { id, at, timed: false };
  }

  /** Turns the camera to the whole queue. */
  arrangeQueue(at = performance.now()): void {
    this.picked = [];
    this.look = { id: "", at, timed: true };
  }

  /** Opens a plate that was pressed, or takes it to or from those chosen together. */
  openPlate(id: string, add = false): void {
    if (!this.#document.holds(id)) return;
    this.#picksAll = false;
    if (!add) {
      this.picked = [];
      this.#document.open(id);
      return;
    }
    const before = this.picked.length > 0 ? this.picked : [this.#document.id];
    const leaves = before.length > 1 && before.includes(id);
    const now = leaves ? before.filter((other) => other !== id) : [...new Set([...before, id])];
    this.picked = now.length > 1 ? now : [];
    this.#document.open(leaves ? (now.at(-1) ?? id) : id);
    this.chosen = [];
  }

  /** Picks the plates that were opened together, now that they are read. */
  loaded(): void {
    const { plates, error } = this.#document;
    if (!this.#picksAll || error) return;
    this.#picksAll = false;
    this.picked = plates.map(({ id }) => id);
  }

  /** Drops plates and parts that are no longer there, or have left the queue while that is shown. */
  forget(): void {
    const document = this.#document;
    const { shown, hidden } = this.#queueView;
    if (hidden.has(document.id) && shown[0]) document.open(shown[0].id);
    if (this.chosen.length > 0) {
      const there = new Set(shown.flatMap(({ items }) => items.map(({ id }) => id)));
      if (!this.chosen.every((id) => there.has(id)))
        this.chosen = this.chosen.filter((id) => there.has(id));
    }
    const isThere = (id: string) => document.holds(id) && !hidden.has(id);
    if (this.picked.every(isThere)) return;
    const picked = this.picked.filter(isThere);
    this.picked = picked.length > 1 ? picked : [];
  }
}
