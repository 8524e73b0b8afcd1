import type { Bed, BedItem } from "../../protocol";
import type { BedDocument } from "./document/bed-document.svelte";
import { meshOf } from "./engine-calls/meshes";
import type { QueueView } from "./queue/queue-view.svelte";
import { platesShown } from "./view/plates-shown.svelte";

/** Where the camera is asked to look. */
export interface Look {
  /** A plate; empty for all. */
  id: string;
  /** When it was asked, by the page's own clock. */
  at: number;
  /** How long it took to show is noted, or of no interest. */
  timed: boolean;
}

/** The plates and parts that a person has open and has chosen. What cannot be seen is not chosen. */
export class Selection {
  look = $state.raw<Look>();

  #picked = $state.raw<readonly string[]>([]);
  #chosen = $state.raw<readonly string[]>([]);
  /** Every plate is to be picked as soon as all have been read. */
  #picksAll = false;
  /** How often the person has chosen something. */
  #choices = 0;
  readonly #document: BedDocument;
  readonly #queueView: QueueView;

  /** The plates that are drawn. */
  readonly drawn: Bed[] = $derived.by(() => {
    const { arranging, shown } = this.#queueView;
    const { id: open } = this.#document;
    return platesShown.everyIn(arranging) ? shown : shown.filter(({ id }) => id === open);
  });
  /** Plates chosen together: none, or at least two. */
  readonly picked: readonly string[] = $derived.by(() => {
    const there = those(this.#picked, this.#queueView.shown);
    return there.length > 1 ? there : [];
  });
  /** As one text, which stays the same text while none is chosen otherwise. */
  readonly #inSight = $derived.by(() => {
    const items = this.drawn.flatMap((plate) => plate.items);
    return those(this.#chosen, items).join();
  });
  readonly #parts: readonly string[] = $derived(this.#inSight.split(",").filter(Boolean));
  /** The plates that something done to plates is for. */
  readonly acting: readonly string[] = $derived.by(() => {
    if (this.picked.length > 0) return this.picked;
    const carrying = this.#document.platesOf(this.chosen);
    return carrying.length > 1 ? carrying : [this.#document.id];
  });

  constructor(document: BedDocument, queueView: QueueView) {
    this.#document = document;
    this.#queueView = queueView;
  }

  /** Parts. */
  get chosen(): readonly string[] {
    return this.#parts;
  }

  set chosen(parts: readonly string[]) {
    this.#choices++;
    this.#chosen = parts;
  }

  get openedTogether(): boolean {
    return this.#document.view.length > 1 && !this.#queueView.arranging;
  }

  /** The chosen parts as they are copied. */
  get onClipboard(): { item: BedItem; mesh: string }[] {
    return this.#document.itemsOf(this.chosen).map((item) => ({ item, mesh: meshOf(item) }));
  }

  /**
   * Gives what chooses parts that are asked for now, once they are here. Who has chosen or changed
   * something since goes on with that.
   */
  onceHere(): (parts: readonly string[]) => void {
    const deeds = () => this.#choices + this.#document.asked;
    const before = deeds();
    return (parts) => {
      if (deeds() === before) this.#chosen = parts;
    };
  }

  /** Chooses parts and opens their plate, or shows every plate where they lie on several. */
  show(parts: readonly string[]): void {
    const [plate, ...others] = this.#document.platesOf(parts);
    if (others.length > 0) {
      platesShown.everyForNow = true;
      this.look = { id: "", at: performance.now(), timed: false };
    } else if (plate && plate !== this.#document.id) this.open(plate);
    this.chosen = parts;
  }

  /** Opens a plate and turns the camera to it. One that is not read yet opens when it is. */
  open(id: string, at = performance.now()): void {
    platesShown.everyForNow = false;
    this.#picksAll = this.openedTogether;
    this.#picked = this.#picksAll ? this.#document.plates.map((plate) => plate.id) : [];
    if (id !== this.#document.id) this.#choices++;
    this.#chosen = those(this.#chosen, this.#document.plate(id)?.items);
    this.#document.open(id);
    this.look = { id, at, timed: false };
  }

  /** Turns the camera to the whole queue. */
  arrangeQueue(at = performance.now()): void {
    this.#picked = [];
    this.look = { id: "", at, timed: true };
  }

  /** Opens a plate that was pressed, or takes it to or from those chosen together. */
  openPlate(id: string, add = false): void {
    if (!this.#document.holds(id)) return;
    this.#picksAll = false;
    if (!add) {
      this.#picked = [];
      this.#document.open(id);
      return;
    }
    const before = this.picked.length > 0 ? this.picked : [this.#document.id];
    const leaves = before.length > 1 && before.includes(id);
    const now = leaves ? before.filter((other) => other !== id) : [...new Set([...before, id])];
    this.#picked = now;
    this.#document.open(leaves ? (now.at(-1) ?? id) : id);
    this.chosen = [];
  }

  /** Picks the plates that were opened together, now that they are read. */
  loaded(): void {
    const { plates, error } = this.#document;
    if (!this.#picksAll || error) return;
    this.#picksAll = false;
    this.#picked = plates.map(({ id }) => id);
  }

  /** Opens another plate when the one open has left the queue while that is shown. */
  stayInQueue(): void {
    const { shown, hidden } = this.#queueView;
    if (hidden.has(this.#document.id) && shown[0]) this.#document.open(shown[0].id);
  }
}

/** Those of the ids that are there. */
function those(ids: readonly string[], there: readonly { id: string }[] = []): string[] {
  const known = new Set(there.map(({ id }) => id));
  return ids.filter((id) => known.has(id));
}
