import type { Printer } from "../../protocol";
import { byName } from "../data/sorting";
import { ChangesAhead } from "./changes-ahead.svelte";
import { keep } from "./compare";
import { isFinal, trouble } from "./freshness";
import { printers as service } from "./transport";

/** How soon a printer list that failed is asked again. */
const RETRY_MS = 5000;
/** What the stream tells within this is shown together: printers may report faster than a page draws. */
const FRAME_MS = 16;

const NONE = { problem: "", detail: "" };

const inOrder = (printers: Printer[]) =>
  printers.sort((a, b) => byName(a.name, b.name) || byName(a.id, b.id));

/** Every printer as the server last told it, with the person's changes laid over it. */
export class LivePrinters {
  told = $state.raw<Printer[]>([]);
  /** A whole list has come once. */
  known = $state(false);
  /** Why the last list could not be read, until one is. */
  trouble = $state.raw(NONE);
  readonly #ahead = new ChangesAhead<Printer[]>();
  shown = $derived(this.#ahead.over(this.told));

  #reports = 0;
  /** Which report of the stream was each printer's latest. */
  readonly #reportOf = new Map<string, number>();
  /** The newest list that was taken; a stream begins with one. */
  #taken = 0;
  #retry: ReturnType<typeof setTimeout> | undefined;
  /** What the stream told and is not shown yet. */
  readonly #coming = new Map<string, Printer>();
  #frame: ReturnType<typeof setTimeout> | undefined;

  /** A stream is opened; gives back what takes the printers with which it begins. */
  opened(): (printers: Iterable<Printer>) => void {
    // The rules are loaded while the server answers.
    setTimeout(byName, 0, "", "");
    const list = this.#ahead.beginRead();
    return (printers) => this.#take([...printers], list);
  }

  /** The stream told of a printer. */
  report(printer: Printer): void {
    this.#reportOf.set(printer.id, ++this.#reports);
  }

  /** Shows a printer that the stream told of after its beginning. */
  replace(printer: Printer): void {
    this.#coming.set(printer.id, printer);
    this.#frame ??= setTimeout(() => this.#arrive(), FRAME_MS);
  }

  #arrive(): void {
    clearTimeout(this.#frame);
    this.#frame = undefined;
    const told = new Map(this.told.map((printer) => [printer.id, printer]));
    for (const [id, printer] of this.#coming) told.set(id, printer);
    this.#coming.clear();
    this.told = keep(this.told, [...told.values()]);
  }

  /** Lists every printer again; a failure leaves those shown. */
  async refresh(): Promise<void> {
    const list = this.#ahead.beginRead();
    const reports = this.#reports;
    clearTimeout(this.#retry);
    try {
      const { printers } = await service.listPrinters({});
      if (list < this.#taken) return;
      this.#arrive();
      // What the stream has told since is newer than this list.
      const newer = this.told.filter(({ id }) => (this.#reportOf.get(id) ?? 0) > reports);
      const listed = new Map([...printers, ...newer].map((printer) => [printer.id, printer]));
      this.#take([...listed.values()], list);
    } catch (error) {
      if (list < this.#taken) return;
      // What it would have told, as that a printer is gone, nothing else tells, so one must come.
      this.trouble = trouble(error);
      clearTimeout(this.#retry);
      if (!isFinal(error)) this.#retry = setTimeout(() => this.refresh(), RETRY_MS);
    }
  }

  #take(printers: Printer[], list: number): void {
    this.#taken = Math.max(this.#taken, list);
    clearTimeout(this.#retry);
    this.trouble = NONE;
    this.told = keep(this.told, inOrder(printers));
    this.#ahead.endRead(list);
    this.known = true;
  }

  /** Shows a change at once and sends it; a refusal takes it back and is passed on. */
  async change(
    id: string,
    apply: (printer: Printer) => Printer,
    send: () => Promise<unknown>,
  ): Promise<void> {
    const changed = (printer: Printer) => (printer.id === id ? apply(printer) : printer);
    await this.#ahead.make((printers) => printers.map(changed), send);
    await this.refresh();
  }
}
