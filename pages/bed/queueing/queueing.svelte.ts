import type { Bed } from "../../../protocol";
import { isEmpty, notReady } from "../../beds/bed-words";
import { beingQueued } from "../../beds/being-queued";
import type { Problems } from "../../editor/engine-calls/check";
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
  onqueue: (request: QueueRequest) => Promise<void>;
}

/** What is to be queued: every plate, or those that were picked, else the one open. */
export interface QueueRequest {
  all: boolean;
  picked: readonly string[];
  /** It starts by itself; else it waits for later. */
  ready: boolean;
}

/** The way from a plate into the queue. It asks first where parts cannot print as they lie. */
export class Queueing {
  /** Waits until the person says that it is meant. */
  asking = $state.raw<QueueRequest>();
  /** Of the plates that are not drawn, as they were when they were last to be queued. */
  #found = $state.raw<Problems>(new Map());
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
  get busy(): boolean {
    return beingQueued.has(...this.#plates.group.map(({ id }) => id));
  }

  get #picked(): readonly string[] {
    return this.#plates.picked ?? [];
  }

  /** Why parts of the plates that would be queued cannot print as they lie. */
  doubts(all: boolean, picked = this.#picked): Doubt[] {
    return this.#doubtsOn(this.#platesOf(all, picked));
  }

  #doubtsOn(plates: readonly Bed[]): Doubt[] {
    const items = plates.flatMap((plate) => plate.items);
    return doubtsOf(items, new Map([...this.#found, ...this.#plates.problems]));
  }

  #platesOf(all: boolean, picked: readonly string[]): readonly Bed[] {
    const { bed, group } = this.#plates;
    if (all) return group;
    return picked.length > 0 ? group.filter(({ id }) => picked.includes(id)) : bed ? [bed] : [];
  }

  async press(all: boolean, ready: boolean): Promise<void> {
    if (this.busy) return;
    // Others may be picked, or another bed opened, before these are checked and saved.
    const { onqueue } = this.#plates;
    const request = { all, picked: this.#picked, ready };
    const plates = this.#platesOf(all, request.picked);
    await this.#busily(plates, () => this.#check(plates));
    const isSeen = this.#isSeen();
    const now = isSeen ? this.#platesOf(all, request.picked) : plates;
    if (this.#doubtsOn(now).length === 0) return this.#queue(now, request, onqueue);
    if (!isSeen)
      throw new Error("Some parts cannot print where they are. Open the bed and queue it again");
    this.asking = request;
  }

  queue(request: QueueRequest): Promise<void> {
    const plates = this.#platesOf(request.all, request.picked);
    return this.#queue(plates, request, this.#plates.onqueue);
  }

  #queue(
    plates: readonly Bed[],
    request: QueueRequest,
    onqueue: PlatesToQueue["onqueue"],
  ): Promise<void> {
    return this.#busily(plates, async () => {
      await onqueue(request);
      this.asking = undefined;
    });
  }

  async #check(plates: readonly Bed[]): Promise<void> {
    this.#found = new Map();
    const { bed } = this.#plates;
    if (plates.every((plate) => plate === bed)) return;
    // Without the layout engine the slicer has the only word.
    const found = await this.#plates.oncheck().catch(() => this.#found);
    const drawn = new Set(this.#isSeen() ? bed?.items.map(({ id }) => id) : []);
    this.#found = new Map([...found].filter(([id]) => !drawn.has(id)));
  }

  #busily(plates: readonly Bed[], work: () => Promise<void>): Promise<void> {
    return beingQueued.run(
      plates.map(({ id }) => id),
      work,
    );
  }
}
