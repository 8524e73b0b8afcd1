import type { Bed } from "../../../protocol";
import { isEmpty, notReady } from "../../beds/bed-words";
import { doubtsOf, type Problems } from "./doubts";

export interface PlatesToQueue {
  /** The plate open, once it is read. */
  bed: Bed | undefined;
  /** The plates of the view. */
  group: readonly Bed[];
  /** The id of the plate open. */
  open: string;
  problems: Problems;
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
  readonly #own = $derived.by(() => doubtsOf(this.#plates.bed?.items ?? [], this.#plates.problems));
  readonly #everyone = $derived.by(() =>
    doubtsOf(
      this.#plates.group.flatMap(({ items }) => items),
      this.#plates.problems,
    ),
  );

  constructor(plates: PlatesToQueue) {
    this.#plates = plates;
  }

  doubts = (all: boolean) => (all ? this.#everyone : this.#own);

  press(request: QueueRequest): Promise<void> | undefined {
    if (this.doubts(request.all).length === 0) return this.queue(request);
    this.asking = request;
    return undefined;
  }

  async queue({ all, ready }: QueueRequest): Promise<void> {
    this.busy = true;
    try {
      await this.#plates.onqueue(all, ready);
      this.asking = undefined;
    } finally {
      this.busy = false;
    }
  }
}
