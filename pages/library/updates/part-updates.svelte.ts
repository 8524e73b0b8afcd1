import { untrack } from "svelte";
import type { Entry, PartBed, UpdatePartResponse } from "../../../protocol";
import { UnderWay } from "../../data/under-way";
import { Command } from "../../kit/command.svelte";
import { toast } from "../../kit/floating/toasts.svelte";
import { toldElsewhere } from "../../kit/told-elsewhere";
import { library } from "../../server/transport";
import { type Outcome, outcomeOf } from "./outcome";
import { needsCheck } from "./update-words";

/** The parts being brought in as they now are, by their ids. */
const updating = new UnderWay();

/** What has become of a part at its source. Made while the component that shows it is built. */
export class PartUpdates {
  readonly #given: () => Entry;
  readonly #onrefresh: (entry: Entry) => void;
  /** The page was left: there is no part any more to ask about. */
  #left = false;

  /** A newer record of the part, until the page has one itself. */
  #newer = $state.raw<{ entry: Entry; than: Entry }>();
  readonly entry = $derived.by(() => {
    const given = this.#given();
    return this.#newer?.than === given ? this.#newer.entry : given;
  });

  readonly checking = new Command("Onshape could not be asked");
  /** The beds to choose from, while they are asked about. */
  beds = $state.raw<PartBed[]>([]);
  /** What is to be looked at after the last update. */
  outcome = $state.raw<Outcome>();

  constructor(given: () => Entry, onrefresh: (entry: Entry) => void) {
    this.#given = given;
    this.#onrefresh = onrefresh;
    $effect(() => {
      // A check changes the library, and with it the part's record: that is not checked anew.
      untrack(() => {
        if (needsCheck(this.entry, Date.now())) void this.check();
      });
      return () => {
        this.#left = true;
      };
    });
  }

  /** The part as it now is, is being brought in, perhaps since an earlier visit. */
  get getting(): boolean {
    return updating.has(this.entry.id);
  }

  async check(): Promise<void> {
    const { id } = this.entry;
    await this.checking.run(async () => {
      const { entries } = await library.checkPartUpdates({ entryIds: [id] }).catch((failure) => {
        if (!this.#left) throw failure;
        // Nobody waits for it any more.
        return { entries: [] };
      });
      const entry = entries.find((one) => one.id === id);
      if (entry && !this.#left) this.#take(entry);
    });
  }

  #take(entry: Entry): void {
    this.#newer = { entry, than: this.#given() };
    this.#onrefresh(entry);
  }

  /** Brings in the part as it now is, once it is known which of the beds that hold it take it. */
  async get(): Promise<void> {
    if (this.getting) return;
    this.outcome = undefined;
    const { id } = this.entry;
    const { beds } = await updating.run([id], () => library.listPartBeds({ entryId: id }));
    if (this.#left) return;
    if (beds.length > 0) this.beds = beds;
    else await toldElsewhere(() => this.update([]));
  }

  /** Onshape may take long: what comes of it is told wherever the person is by then. */
  async update(bedIds: string[]): Promise<void> {
    const { id } = this.entry;
    await updating.run([id], async () =>
      this.#done(await library.updatePart({ entryId: id, bedIds })),
    );
  }

  #done(answer: UpdatePartResponse): void {
    const outcome = outcomeOf(answer);
    const { summary, failed, notes } = outcome;
    toast({ text: this.#left ? [summary, ...notes].join(" ") : summary });
    if (this.#left) return;
    if (failed || notes.length > 0) this.outcome = outcome;
    if (answer.entry) this.#take(answer.entry);
  }
}
