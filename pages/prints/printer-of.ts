import type { Job } from "../../protocol";
import { printerNames } from "../server/printer-names.svelte";

/** What a print's printer is called, also one that was taken out; empty when nobody knows. */
export function printerOf({ printerId, printerName }: Pick<Job, "printerId" | "printerName">) {
  return printerNames.of(printerId) ?? printerName;
}
