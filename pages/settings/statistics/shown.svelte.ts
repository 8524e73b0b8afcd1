import { read } from "../../server/read.svelte";
import { stats } from "../../server/transport";

const EVERY_MS = 60_000;
const DAY_MS = 86_400_000;

export const PERIODS = [
  { value: "7", label: "7 days" },
  { value: "30", label: "30 days" },
  { value: "90", label: "90 days" },
  { value: "all", label: "All" },
] as const;
type Period = (typeof PERIODS)[number]["value"];

const ALL = "all";

/** What the printers did in the time chosen, for as long as the component that makes it is there. */
export class ShownStatistics {
  period = $state<Period>("30");
  /** A printer's id, or "all". */
  printer = $state(ALL);

  readonly answer = read(
    () => {
      const { period } = this;
      return { key: `stats/${period}`, load: () => this.#load(period) };
    },
    { every: EVERY_MS, streamed: false },
  );

  readonly all = $derived(this.answer.data?.printers ?? []);
  readonly printers = $derived(
    this.printer === ALL ? this.all : this.all.filter((one) => one.printerId === this.printer),
  );
  readonly days = $derived((this.answer.data?.dayStarts ?? []).map(Number));
  readonly choices = $derived([
    { value: ALL, label: "All printers" },
    ...this.all.map(({ printerId, printerName }) => ({ value: printerId, label: printerName })),
  ]);

  constructor() {
    // A printer that the answer no longer tells of cannot stay chosen.
    $effect(() => {
      if (this.answer.loaded && this.printers.length === 0) this.printer = ALL;
    });
  }

  #load(period: Period) {
    const from = period === ALL ? 0 : Date.now() - Number(period) * DAY_MS;
    // Asked each time: the computer may have come to another one.
    const zone = Intl.DateTimeFormat().resolvedOptions().timeZone;
    return stats.getStats({ from: BigInt(from), to: 0n, zone });
  }
}
