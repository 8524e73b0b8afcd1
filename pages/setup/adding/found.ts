import type { FindPrintersResponse, FoundPrinter } from "../../../protocol";
import { track } from "../../data/analytics.svelte";
import { byName } from "../../data/sorting";
import { live } from "../../server/live.svelte";
import { type Reader, read } from "../../server/read.svelte";
import { printers } from "../../server/transport";

/** Follows the printers heard on the network for as long as the component that calls this is there. */
export const findPrinters = (): Reader<FindPrintersResponse> =>
  read(() => ({ key: "printers/found", load: () => printers.findPrinters({}) }), {
    streamed: false,
    every: 4000,
    follows: () => live.found,
  });

/** The new ones first, then by name. */
export const toPick = <P extends Pick<FoundPrinter, "name" | "added">>(found: readonly P[]): P[] =>
  [...found].sort((a, b) => Number(a.added) - Number(b.added) || byName(a.name, b.name));

const told = new Set<string>();

/** Tells analytics of each new printer once. */
export function tellFound(found: readonly FoundPrinter[]): void {
  for (const { serial, model, lanOnly, added } of found) {
    if (added || told.has(serial)) continue;
    told.add(serial);
    track("printer_found", { model, lan_only: lanOnly });
  }
}
