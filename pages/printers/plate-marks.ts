import type { PlateMark, Printer } from "../../protocol";
import { say } from "../kit/say";
import { live } from "../server/live.svelte";
import { printers } from "../server/transport";

/** Who last said whether the plate is clear; a print that ended on it says nothing worth showing. */
export function saidMark({ plateMark }: Printer): PlateMark | undefined {
  return plateMark?.how === "print" ? undefined : plateMark;
}

/** The print that was last on the plate, as the person knows it. */
export const lastOn = (printerId: string) => live.printer(printerId)?.current?.jobId ?? "";

/** The element in which a printer's card tells of its plate. */
export const plateElement = (printerId: string) => `plate-${printerId}`;

/** Says whether the plate is clear after a print; every page shows it at once. */
export async function markPlate(
  printerId: string,
  clear: boolean,
  note = "",
  jobId = lastOn(printerId),
): Promise<void> {
  await live.changePrinter(
    printerId,
    (printer) => ({ ...printer, plateClear: clear }),
    () => printers.setPlateClear({ printerId, clear, note, jobId }),
  );
  say(`The plate of ${live.printer(printerId)?.name} is ${clear ? "clear" : "not clear"}`);
}
