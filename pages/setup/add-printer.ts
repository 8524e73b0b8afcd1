import type { Printer } from "../../protocol";
import { live } from "../server/live.svelte";
import { printers } from "../server/transport";

export interface Typed {
  serial: string;
  /** Empty for a printer that is there already and only has a new access code. */
  host: string;
  accessCode: string;
}

export const isAccessCode = (text: string) => /^[a-z\d]{8}$/i.test(text.trim());
export const isSerial = (text: string) => /^[a-z\d]{8,20}$/i.test(text.trim());
export const isAddress = (text: string) => /^[a-z\d][a-z\d.-]*$/i.test(text.trim());

/** Has the server reach a printer and keep it; the printer shows once this is done. */
export async function addPrinter({
  serial,
  host,
  accessCode,
}: Typed): Promise<Printer | undefined> {
  const { printer } = await printers.addPrinter({
    serial: serial.trim().toUpperCase(),
    host: host.trim(),
    accessCode: accessCode.trim(),
  });
  await live.refreshPrinters();
  return printer;
}
