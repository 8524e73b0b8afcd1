import { create } from "@bufbuild/protobuf";
import { type Printer, Topic, type WatchEvent, WatchEventSchema } from "../protocol";

/** A stream that says nothing for 50 s is taken for dead by those who read it. */
const SIGN_OF_LIFE_MS = 15_000;

/** What one change carries; a later event with the same key says all that an earlier one said. */
function keyOf({ event }: WatchEvent): string {
  if (event.case === "printer") return `printer ${event.value.id}`;
  return `${event.value?.topic} ${event.value?.id}`;
}

function changeEvent(topic: Topic, id = ""): WatchEvent {
  return create(WatchEventSchema, { event: { case: "change", value: { topic, id } } });
}

export function printerEvent(printer: Printer): WatchEvent {
  return create(WatchEventSchema, { event: { case: "printer", value: printer } });
}

class Stream {
  /** What its reader has not taken yet: at most one event for each thing that can change. */
  readonly waiting = new Map<string, WatchEvent>();
  wake: () => void = () => {};

  add(event: WatchEvent): void {
    // An event still waiting keeps its place: the printers stay before the first change.
    this.waiting.set(keyOf(event), event);
  }
}

/**
 * Tells everyone who watches what has changed. Changes are gathered, and sent by `send` once they
 * are written down.
 */
export class Changes {
  readonly #streams = new Set<Stream>();
  #gathered = new Map<string, WatchEvent>();
  #silent = false;

  get open(): number {
    return this.#streams.size;
  }

  /** Silent streams stay open and say nothing, as over a connection that broke unnoticed. */
  set silent(silent: boolean) {
    this.#silent = silent;
    for (const stream of this.#streams) stream.wake();
  }

  /** Something of this kind has changed; `id` when it is one thing. */
  tell(topic: Topic, id = ""): void {
    if (!this.#gathered.has(`${topic} ${id}`)) this.gather(changeEvent(topic, id));
  }

  gather(event: WatchEvent): void {
    this.#gathered.set(keyOf(event), event);
  }

  send(): void {
    if (!this.#gathered.size) return;
    const events = [...this.#gathered.values()];
    this.#gathered.clear();
    for (const stream of this.#streams) {
      for (const event of events) stream.add(event);
      stream.wake();
    }
  }

  /** Every printer as it is, then a change, then whatever changes until `signal` ends it. */
  async *watch(printers: Printer[], signal: AbortSignal): AsyncGenerator<WatchEvent> {
    const stream = new Stream();
    for (const printer of printers) stream.add(printerEvent(printer));
    stream.add(changeEvent(Topic.UNSPECIFIED));
    const wake = () => stream.wake();
    const signs = setInterval(() => {
      stream.add(changeEvent(Topic.UNSPECIFIED));
      wake();
    }, SIGN_OF_LIFE_MS);
    signal.addEventListener("abort", wake);
    this.#streams.add(stream);
    try {
      while (!signal.aborted) {
        for (const [key, event] of this.#silent ? [] : stream.waiting) {
          stream.waiting.delete(key);
          yield event;
          if (signal.aborted) return;
        }
        await new Promise<void>((resolve) => {
          stream.wake = resolve;
        });
      }
    } finally {
      clearInterval(signs);
      signal.removeEventListener("abort", wake);
      this.#streams.delete(stream);
    }
  }
}
