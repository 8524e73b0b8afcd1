import { findPrinters } from "../adding/found";
import type { Guide } from "./guide.svelte";

/** Ticks LAN Only as the printer itself tells it, for as long as the component that calls this is there. */
export function followPrinter(guide: Guide, serial: string | undefined): void {
  const found = findPrinters();
  $effect(() => {
    const heard = found.data?.printers.find((one) => one.serial === serial);
    if (heard) guide.lanOnly = heard.lanOnly;
  });
}
