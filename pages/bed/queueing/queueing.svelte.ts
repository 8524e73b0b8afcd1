import type { Bed } from "../../../protocol";
import { isEmpty, notReady } from "../../beds/bed-words";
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
  onqueue: (all: boolean, ready: boolean) => Promise<void>;
}

/** What is to be queued: every plate, or the one open or those chosen; to start by itself, or for later. */
interface QueueRequest {
  all: boolean;
  ready: boolean;
}

/** The way from a plate into the queue. It asks first where parts cannot print as they lie. */
export class Queueing {
  busy = $state(false);
  /** Waits until the person says that it is meant. */
  asking = $state.raw<QueueRequest>();
  /** Of the plates that are not drawn, as they were when they were last to be queued. */
  #found = $state.raw<Problems>(new Map());
  readonly #plates: PlatesToQueue;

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
  constructor(plates: PlatesToQueue) {
    this.#plates = plates;
  }

  /** Why parts of the plates that would be queued cannot print as they lie. */
  doubts(all: boolean): Doubt[] {
    const items = this.#asked(all).flatMap((plate) => plate.items);
    return doubtsOf(items, new Map([...this.#found, ...this.#plates.problems]));
  }

  #asked(all: boolean): readonly Bed[] {
    const { bed, group, picked = [] } = this.#plates;
    if (all) return group;
    return picked.length > 0 ? group.filter(({ id }) => picked.includes(id)) : bed ? [bed] : [];
  }

  async press(request: QueueRequest): Promise<void> {
    await this.#busily(() => this.#check(request));
    if (this.doubts(request.all).length === 0) return this.queue(request);
    this.asking = request;
  }

  queue({ all, ready }: QueueRequest): Promise<void> {
    return this.#busily(async () => {
      await this.#plates.onqueue(all, ready);
      this.asking = undefined;
    });
  }

  async #check({ all }: QueueRequest): Promise<void> {
    this.#found = new Map();
    const { bed } = this.#plates;
    if (this.#asked(all).every((plate) => plate === bed)) return;
    // Without the layout engine the slicer has the only word.
    const found = await this.#plates.oncheck().catch(() => this.#found);
    const drawn = new Set(bed?.items.map(({ id }) => id));
    this.#found = new Map([...found].filter(([id]) => !drawn.has(id)));
  }

  async #busily(work: () => Promise<void>): Promise<void> {
    this.busy = true;
    try {
      await work();
    } finally {
      this.busy = false;
    }
  }
}
