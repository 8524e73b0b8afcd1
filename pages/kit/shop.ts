import type { CatalogColor, Printer } from "../../protocol";
import type { Tint } from "../data/tags";

/** What the widgets that name printers and filament, and that show pictures, know of the shop. */
interface Shop {
  /** quarn is there to be asked. */
  readonly connected: boolean;
  /** When it was last heard, in steps of some seconds. */
  readonly heardAt: number;
  readonly printers: Printer[];
  /** The catalogue's filament colours. */
  readonly colors: CatalogColor[] | undefined;
  /** The colour a printer is shown in. */
  tintOf: (printerId: string) => Tint;
}

let known: Shop = {
  connected: false,
  heardAt: 0,
  printers: [],
  colors: undefined,
  tintOf: () => "chart-1",
};

export function shop(): Shop {
  return known;
}

/** Called once at the page's start. Getters that read reactive state keep the widgets current. */
export function knowShop(told: Shop): void {
  known = told;
}
