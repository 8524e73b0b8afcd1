import { Code, ConnectError } from "@connectrpc/connect";
import {
  type Bed,
  type Catalog,
  type Folder,
  type Job,
  JobState,
  type Printer,
  Topic,
  type WatchChange,
} from "../../protocol";
import { message } from "../data/formats";
import { isPanel } from "../data/page-name";
import { soon } from "./debounce";
import { combine, type Freshness, freshOf, UNREACHABLE } from "./freshness";
import { onAnswer } from "./interceptors";
import { LiveBeds } from "./live-beds.svelte";
import { LivePrinters } from "./live-printers.svelte";
import { readAllOwed, Slot } from "./slot.svelte";
import { Ticks } from "./ticks.svelte";
import { history, queue, slices, watch } from "./transport";

/** The server counts as out of reach once the stream has been lost this long. */
const LOST_FOR = 8000;
/** A healthy stream says something at least this often. */
const SILENT_FOR = 50_000;
const WATCHDOG_MS = 10_000;
const FIRST_WAIT_MS = 1000;
const LONGEST_WAIT_MS = 15_000;
/** The window comes to the front, or the network is back: nobody should then look at an old picture. */
const SIGNS = ["focus", "online"] as const;
/** `heardAt` moves in steps, so that what shows its age is not redrawn at every event. */
const HEARD_STEP_MS = 5000;

/** The counter that moves with each topic. */
const COUNTERS = {
  [Topic.JOBS]: "jobs",
  [Topic.LIBRARY]: "library",
  [Topic.SLICES]: "slices",
  [Topic.ONSHAPE]: "onshape",
  [Topic.NOTIFICATIONS]: "notifications",
  [Topic.PRINTERS]: "found",
  [Topic.STORAGE]: "storage",
  [Topic.CHANGERS]: "changers",
  [Topic.BUILD_PLATES]: "buildPlates",
  [Topic.TASKS]: "tasks",
} as const;

/**
 * The page's picture of the server: what changes is told by one stream, which is opened again
 * whenever it is lost.
 */
export class Live {
  readonly #printers = new LivePrinters();
  readonly #beds = new LiveBeds();
  readonly #queued = new Slot<Job[]>();
  readonly #running = new Slot<Job[]>();
  readonly #presets = new Slot<Catalog | undefined>();

  /** The stream is open and has said something. */
  connected = $state(false);
  /** Why the stream was last lost; empty while it is heard. */
  problem = $state("");
  heardAt = $state(0);
  unreachable = $state(false);

  // These move whenever something of their kind has changed: who shows it reads it again.
  jobs = $state(0);
  library = $state(0);
  slices = $state(0);
  onshape = $state(0);
  notifications = $state(0);
  /** The printers found on the network. */
  found = $state(0);
  storage = $state(0);
  changers = $state(0);
  buildPlates = $state(0);
  tasks = $state(0);
  /** By bed; the count under the empty id concerns every bed. */
  readonly bedTicks = new Ticks();

  readonly #reads: (() => unknown)[] = [];

  #started = false;
  #stream: AbortController | undefined;
  /** When the open stream was opened or last said something. */
  #since = 0;
  #lost: ReturnType<typeof setTimeout> | undefined;
  /** Cuts the wait for the next try short, while there is one. */
  #sooner = () => {};

  get printers(): Printer[] {
    return this.#printers.shown;
  }
  get printersKnown(): boolean {
    return this.#printers.known;
  }
  get beds(): Bed[] {
    return this.#beds.beds.data ?? [];
  }
  get bedsKnown(): boolean {
    return this.#beds.beds.data !== undefined;
  }
  get folders(): Folder[] {
    return this.#beds.folders.data ?? [];
  }
  get foldersKnown(): boolean {
    return this.#beds.folders.data !== undefined;
  }
  get queue(): Job[] {
    return this.#queued.data ?? [];
  }
  get queueKnown(): boolean {
    return this.#queued.data !== undefined && this.bedsKnown;
  }
  /** The prints on printers now. */
  get printing(): Job[] {
    return this.#running.data ?? [];
  }
  /** The slicer's catalogue, once read. */
  get catalog(): Catalog | undefined {
    return this.#presets.data;
  }

  /** How current the printers are. */
  get fresh(): Freshness {
    const { problem, detail } = this.#printers.trouble;
    return this.unreachable
      ? { at: this.heardAt, problem: UNREACHABLE, detail: this.problem }
      : { at: this.heardAt, problem, detail: this.problem || detail };
  }
  get queueFresh(): Freshness {
    return combine(freshOf(this.#queued, this), this.bedsFresh);
  }
  get bedsFresh(): Freshness {
    return combine(freshOf(this.#beds.beds, this), freshOf(this.#beds.folders, this));
  }

  printer(id: string): Printer | undefined {
    return this.printers.find((printer) => printer.id === id);
  }

  bed(id: string): Bed | undefined {
    return this.beds.find((bed) => bed.id === id);
  }

  /** Follows the server for as long as the page lives. */
  start(): void {
    if (this.#started) return;
    this.#started = true;
    setInterval(() => {
      // Below 0 where the clock was set back.
      if (Math.abs(Date.now() - this.#since) <= SILENT_FOR) return;
      this.#stream?.abort(new ConnectError("quarn has fallen silent", Code.Canceled));
    }, WATCHDOG_MS);
    const sooner = () => this.#sooner();
    onAnswer(sooner);
    for (const sign of SIGNS) addEventListener(sign, sooner);
    void this.#follow();
  }

  async #follow(): Promise<void> {
    let wait = FIRST_WAIT_MS;
    for (;;) {
      try {
        await this.#listen(() => {
          wait = FIRST_WAIT_MS;
        });
        this.#lose("The connection to the server closed");
      } catch (error) {
        this.#lose(message(error));
      }
      this.#stream = undefined;
      await this.#pause(wait);
      wait = Math.min(wait * 2, LONGEST_WAIT_MS);
    }
  }

  /** Waits before the next try, and only the shortest time once the server may be back. */
  #pause(wait: number): Promise<void> {
    const since = performance.now();
    return new Promise((resolve) => {
      const go = () => {
        this.#sooner = () => {};
        resolve();
      };
      let timer = setTimeout(go, wait);
      this.#sooner = () => {
        clearTimeout(timer);
        timer = setTimeout(go, since + FIRST_WAIT_MS - performance.now());
      };
    });
  }

  /** Follows one stream to its end. */
  async #listen(heard: () => void): Promise<void> {
    this.#stream = new AbortController();
    this.#since = Date.now();
    // A stream begins with every printer; the first change says that these were all.
    const first = new Map<string, Printer>();
    let take: ((printers: Iterable<Printer>) => void) | undefined = this.#printers.opened();
    let begun = false;
    for await (const { event } of watch.watch({}, { signal: this.#stream.signal })) {
      if (!begun) {
        begun = true;
        this.connected = true;
        this.#reconnected();
      }
      this.#heard();
      heard();
      if (event.case === "printer") {
        this.#printers.report(event.value);
        if (take) first.set(event.value.id, event.value);
        else this.#printers.replace(event.value);
      } else if (event.case === "change") {
        take?.(first.values());
        take = undefined;
        this.#changed(event.value);
      }
    }
  }

  #heard(): void {
    this.#since = Date.now();
    if (Math.abs(this.#since - this.heardAt) >= HEARD_STEP_MS) this.heardAt = this.#since;
    this.problem = "";
    clearTimeout(this.#lost);
    this.#lost = undefined;
    this.unreachable = false;
  }

  #lose(why: string): void {
    this.connected = false;
    this.problem = why;
    this.#lost ??= setTimeout(() => {
      this.unreachable = true;
    }, LOST_FOR);
  }

  /** Whatever was read before may be old now. */
  #reconnected(): void {
    void this.refreshQueue();
    void this.refreshRunning();
    // The panel shows none: after a busy year they would take more memory than all else in it.
    if (!isPanel()) void this.refreshBeds();
    void this.refreshCatalog();
    this.bedTicks.tick("");
    for (const counter of Object.values(COUNTERS)) {
      // Who shows the storage reads it every half minute anyway.
      if (counter !== "storage") this[counter]++;
    }
    for (const read of this.#reads) read();
    // Whoever follows one of these reads it in this moment anyway.
    setTimeout(readAllOwed);
  }

  /** Has something read at every new connection, and at once when there is one. */
  onConnected(read: () => unknown): void {
    this.#reads.push(read);
    if (this.connected) read();
  }

  readonly #queueSoon = soon(() => this.refreshQueue());
  readonly #runningSoon = soon(() => this.refreshRunning());
  readonly #printersSoon = soon(() => this.refreshPrinters());

  #changed({ topic, id }: WatchChange): void {
    const counter = COUNTERS[topic as keyof typeof COUNTERS];
    if (counter) this[counter]++;
    switch (topic) {
      case Topic.QUEUE:
        this.#queueSoon();
        this.#runningSoon();
        break;
      case Topic.JOBS:
        this.#runningSoon();
        break;
      case Topic.PRESETS:
        void this.refreshCatalog();
        break;
      case Topic.BEDS:
        this.bedTicks.tick(id);
        if (!isPanel()) this.#beds.hear(id);
        break;
      case Topic.PRINTERS:
        this.#printersSoon();
        break;
    }
  }

  // None of these fails: a failed read leaves what is shown and says so in its freshness.

  refreshQueue(): Promise<void> {
    return this.#queued.request(async () => (await queue.listQueue({})).jobs);
  }

  refreshRunning(): Promise<void> {
    const states = [JobState.PRINTING, JobState.PAUSED];
    return this.#running.request(async () => (await history.listJobs({ states })).jobs);
  }

  /** Reads all beds and folders again, or only the beds that are named. */
  refreshBeds(ids?: readonly string[]): Promise<void> {
    return this.#beds.refresh(ids);
  }

  refreshPrinters(): Promise<void> {
    return this.#printers.refresh();
  }

  refreshCatalog(): Promise<void> {
    return this.#presets.request(async () => (await slices.listPresets({})).catalog);
  }

  // These show a change at once. A refusal takes it back and is passed on. What is changed, and how
  // the server is told, is for the feature to say.

  changePrinter(
    id: string,
    apply: (printer: Printer) => Printer,
    send: () => Promise<unknown>,
  ): Promise<void> {
    return this.#printers.change(id, apply, send);
  }

  changeBeds(ids: string[], apply: (bed: Bed) => Bed, send: () => Promise<unknown>): Promise<void> {
    return this.#beds.change(ids, apply, send);
  }

  changeQueue(apply: (jobs: Job[]) => Job[], send: () => Promise<unknown>): Promise<void> {
    return this.#queued.change(apply, send);
  }
}

export const live = new Live();
