import type { PlateMark, Printer } from "../../protocol";
import { live } from "../server/live.svelte";
import { printers } from "../server/transport";

/** Who last said whether the plate is clear; a print that ended on it says nothing worth showing. */
export function saidMark({ plateMark }: Printer): PlateMark | undefined {
  return plateMark?.how === "print" ? undefined : plateMark;
}

/** Says whether the plate is clear; every page shows it at once. */
export function markPlate(printerId: string, clear: boolean, note = ""): Promise<void> {
  return live.changePrinter(
    printerId,
    (printer) => ({ ...printer, plateClear: clear }),
    () => printers.setPlateClear({ printerId, clear, note }),
  );
}
