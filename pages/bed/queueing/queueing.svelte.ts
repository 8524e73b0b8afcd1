import type { Bed } from "../../../protocol";
import { isEmpty, notReady } from "../../beds/bed-words";
import { beingQueued } from "../../beds/being-queued";
import type { Problems } from "../../editor/engine-calls/check";
import type { Marks } from "../../editor/marks/marks.svelte";
import { type Doubt, doubtsOf } from "../part-problems";

export interface PlatesToQueue {
  /** The plate open, once it is read. */
  bed: Bed | undefined;
  /** The plates of the view. */
  group: readonly Bed[];
  /** The id of the plate open. */
  open: string;
  /** The ids of the plates chosen together. */
  picked?: readonly string[];
  /** Of the parts that are drawn. */
  problems: Problems;
  /** Finds those of every plate of the view. */
  oncheck: () => Promise<Problems>;
  marks: Pick<Marks, "placed" | "allPlaced">;
  onqueue: (request: QueueRequest) => Promise<void>;
}

export interface QueueRequest {
  /** The ids of the plates that were meant when it was pressed. */
  plates: readonly string[];
  /** They start by themselves; else they wait for later. */
  ready: boolean;
}

/** Plates that are to be queued although parts on them cannot print as they lie. */
interface Doubtful {
  plates: readonly Bed[];
  /** Of those plates that were not drawn. */
  found: Problems;
  queue: () => Promise<void>;
}

/** The way from a plate into the queue. It asks first where parts cannot print as they lie. */
export class Queueing {
  #questions = $state.raw<readonly Doubtful[]>([]);
  /** Waits until the person says that it is meant; then the next one does. */
  readonly asking = $derived(this.#questions[0]);
  readonly #plates: PlatesToQueue;
  readonly #isSeen: () => boolean;

  /** How many plates beside the one open hold parts. */
  readonly others = $derived.by(() => {
    const { group, open } = this.#plates;
    return group.filter((plate) => plate.id !== open && !isEmpty(plate)).length;
  });
  /** Why nothing can be queued now; empty when it can. */
  readonly blocked = $derived.by(() => {
    const { bed } = this.#plates;
    if (!bed) return "Opening the bed";
    if (isEmpty(bed)) return "Put parts on it first";
    return notReady(bed) && "Its slice failed";
  });

  /** `isSeen` is whether the person can be asked: they may have gone to another page, or bed. */
  constructor(plates: PlatesToQueue, isSeen = () => true) {
    this.#plates = plates;
    this.#isSeen = isSeen;
  }

  /** One of these plates is on its way into the queue, also from an earlier visit or another page. */
  isBusy(plates: readonly Bed[]): boolean {
    return beingQueued.has(...plates.map(({ id }) => id));
  }

  /** What a press is for: every plate, or those that were picked, else the one open. */
  meant(all: boolean): readonly Bed[] {
    const { bed, group, picked = [] } = this.#plates;
    if (all) return group;
    return picked.length > 0 ? group.filter(({ id }) => picked.includes(id)) : bed ? [bed] : [];
  }

  /** Why parts of these plates cannot print as they lie now, as far as they are drawn or `found` tells. */
  doubts(plates: readonly Bed[], found: Problems = new Map()): Doubt[] {
    const now = new Map(this.#plates.group.map((plate) => [plate.id, plate]));
    const items = plates.flatMap((plate) => (now.get(plate.id) ?? plate).items);
    const { problems, marks } = this.#plates;
    // Whether a part prints is not known while quarn is away: then nothing can be queued anyway.
    const known = [...found, ...problems].filter(([, { needs }]) => needs !== "quarn");
    return doubtsOf(items, new Map(known), marks.placed);
  }

  async press(all: boolean, ready: boolean): Promise<void> {
    // Others may be picked, or another bed opened, before these are checked and saved.
    const { onqueue } = this.#plates;
    const plates = this.meant(all);
    if (this.isBusy(plates)) return;
    const ids = plates.map(({ id }) => id);
    const queue = () => beingQueued.run(ids, () => onqueue({ plates: ids, ready }));
    const found = await beingQueued.run(ids, () => this.#check(plates));
    if (this.doubts(plates, found).length === 0) return queue();
    if (!this.#isSeen())
      throw new Error("Some parts cannot print where they are. Open the bed and queue it again");
    this.#questions = [...this.#questions, { plates, found, queue }];
  }

  /** Queues what it has asked about. */
  async anyway(): Promise<void> {
    const { asking } = this;
    await asking?.queue();
    this.drop(asking);
  }

  drop(question = this.asking): void {
    this.#questions = this.#questions.filter((other) => other !== question);
  }

  /** What is found on these plates, but for the one that is drawn. */
  async #check(plates: readonly Bed[]): Promise<Problems> {
    const { bed, marks } = this.#plates;
    // A text may have been typed just before.
    await marks.allPlaced(plates.map(({ id }) => id));
    if (plates.every((plate) => plate === bed)) return new Map();
    // Without the layout engine the slicer has the only word.
    const found = await this.#plates.oncheck().catch((): Problems => new Map());
    const drawn = new Set(this.#isSeen() ? bed?.items.map(({ id }) => id) : []);
    return new Map([...found].filter(([id]) => !drawn.has(id)));
  }
}
