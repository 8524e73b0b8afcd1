import type { Printer } from "../../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { plain } from "../records";

/** Printers that were taken out: their prints are still told, with their names. */
const formerOf = once((quarn) =>
  quarn.records.table("former printers", plain<{ id: string; name: string }>()),
);

export const remember = (quarn: Quarn, { id, name }: Pick<Printer, "id" | "name">) =>
  formerOf(quarn).put({ id, name });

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
