import type { Named } from "../data/targets";
import { keeping } from "./compare";
import { live } from "./live.svelte";

/**
 * The printers' names. The printers themselves change every second, and rows that only name them
 * need not be drawn again for that.
 */
class PrinterNames {
  readonly all: readonly Named[] = $derived.by(
    keeping(() => live.printers.map(({ id, name }) => ({ id, name }))),
  );

  of(id: string): string | undefined {
    return this.all.find((printer) => printer.id === id)?.name;
  }
}

export const printerNames = new PrinterNames();
