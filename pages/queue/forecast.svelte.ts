import type { ForecastPlan } from "../../protocol";
import { Slot } from "../server/slot.svelte";
import { queue } from "../server/transport";

/** The server's plan of the queue, kept for as long as the page lives. */
class Forecast {
  readonly #slot = new Slot<ForecastPlan>();

  get plan(): ForecastPlan | undefined {
    return this.#slot.data;
  }
  get known(): boolean {
    return this.#slot.data !== undefined;
  }
  /** Why it could not be read; empty once it was. */
  get problem(): string {
    return this.#slot.problem && this.#slot.detail;
  }

  refresh(): Promise<void> {
    return this.#slot.request(() => queue.forecast({}));
  }
}

export const forecast = new Forecast();
