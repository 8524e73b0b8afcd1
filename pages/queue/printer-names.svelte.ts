import { keeping } from "../server/compare";
import { live } from "../server/live.svelte";

/**
 * The printers' names by id. The printers themselves change every second, and rows that only name
 * them need not be drawn again for that.
 */
class PrinterNames {
  readonly #names: Record<string, string> = $derived.by(
    keeping(() => Object.fromEntries(live.printers.map(({ id, name }) => [id, name]))),
  );

  of(id: string): string | undefined {
    return this.#names[id];
  }
}

export const printerNames = new PrinterNames();
