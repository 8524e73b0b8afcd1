import { type Printer, PrinterSchema } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { found } from "../refusals";
import { messages, plain } from "../table";

/** Printers that were taken out: their prints are still told, with their names. */
const formerOf = once((quarn) =>
  quarn.records.table("former printers", plain<{ id: string; name: string }>()),
);

export const remember = (quarn: Quarn, { id, name }: Pick<Printer, "id" | "name">) =>
  formerOf(quarn).put({ id, name });

const leftOf = once((quarn) => quarn.records.table("printers as left", messages(PrinterSchema)));

/** Takes a printer out. What is on it stays there. */
export function takeOut(quarn: Quarn, id: string): void {
  const printer = found(quarn.printers.get(id), "the printer");
  remember(quarn, printer);
  leftOf(quarn).put(printer);
  quarn.printers.delete(id);
}

/** A printer that is added, as it was left if it was here before: nobody has touched it since. */
export function asLeft(quarn: Quarn, printer: Printer): Printer {
  const left = leftOf(quarn).get(printer.id);
  if (!left) return printer;
  const { plateClear, plateChangedAt, plateMark, status, stopped, current, errors, broken } = left;
  const trays = left.trays.map((tray) => ({ ...tray, confirmedAt: printer.updatedAt }));
  const plate = { plateClear, plateChangedAt, plateMark };
  return { ...printer, ...plate, status, stopped, current, errors, broken, trays };
}

export const nameOfPrinter = (quarn: Quarn, id: string): string =>
  quarn.printers.get(id)?.name ?? formerOf(quarn).get(id)?.name ?? "";

/** Those that are in use, then those that are gone. */
export const printersEver = (quarn: Quarn): { id: string; name: string; wifiDbm: number }[] => [
  ...quarn.printers.list(),
  ...formerOf(quarn)
    .list()
    .filter(({ id }) => !quarn.printers.has(id))
    .map((one) => ({ ...one, wifiDbm: 0 })),
];
