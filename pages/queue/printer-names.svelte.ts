import { live } from "../data/live.svelte";
import { keep } from "../data/same";

/**
 * The printers' names by id. The printers themselves change every second, and rows that only name
 * them need not be drawn again for that.
 */
class PrinterNames {
  #was: Record<string, string> | undefined;
  #names = $derived.by(() => {
    const names = live.printers.map(({ id, name }) => [id, name] as const);
    this.#was = keep(this.#was, Object.fromEntries(names));
    return this.#was;
  });

  of(id: string): string | undefined {
    return this.#names[id];
  }
}

export const printerNames = new PrinterNames();
