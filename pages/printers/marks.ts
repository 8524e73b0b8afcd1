import type { PlateMark, Printer } from "../../protocol/gen/quarn/v1/quarn_pb";
import { live } from "../data/live.svelte";
import { printers } from "../data/transport";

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
