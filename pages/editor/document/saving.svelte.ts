import type { Bed } from "../../../protocol";
import { message } from "../../data/formats";
import { beds } from "../../server/transport";
import type { Batch, EditedPlates, PendingEdit } from "./edited-plates.svelte";
import { isConflict, isElsewhere, isRefusal, isUnheard } from "./failure-kinds";

/** So often in a row edits are done again at once on plates that others keep changing. */
const SAVE_AGAINS = 4;
/** When a save, or what follows on it, is tried again where it did not get through. */
export const RETRY_MS = 5000;

/** What goes on between the plates shown and the server. */
type State = { is: "idle" } | Busy | Waiting;

type Busy = Reading | Sending;

/** Others, or the server itself, change the plates: they are read before anything is sent. */
interface Reading {
  is: "reading";
}

/** Perhaps the server has taken these edits: until that is known, nothing newer is sent. */
interface Sending extends Batch {
  is: "sending";
  requestId: string;
}

/** There was no getting through: it goes on with `next`, at the latest when `retry` is over. */
interface Waiting {
  is: "waiting";
  next: Busy;
  retry: ReturnType<typeof setTimeout>;
  why: string;
  /** It did not reach the server. */
  isUnheard: boolean;
  /** The newest edit by then. */
  edit: PendingEdit | undefined;
}

/**
 * Saves edits behind the person's back. Sets are saved whole, on the version they were read at; where
 * others changed one meanwhile, the edits not saved yet are done again on what is there now. An edit
 * is given up only when the server refuses that very edit, or when others have overtaken it.
 */
export class Saving {
  /** Why the server did not keep a change, and whether that is still here and tried again. */
  refused = $state.raw({ why: "", triesAgain: false });
  #state = $state.raw<State>({ is: "idle" });
  /** Over once what follows on the save is done too. */
  #run: Promise<string> | undefined;
  readonly #plates: EditedPlates;
  readonly #saved: () => Promise<void>;

  /** The server has what is shown. */
  readonly settled = $derived.by(
    () => this.#state.is === "idle" && this.#plates.pending.length === 0,
  );

  /** `saved` is told whenever the server has taken or refused all that there is. */
  constructor(plates: EditedPlates, saved: () => Promise<void>) {
    this.#plates = plates;
    this.#saved = saved;
  }

  /** The last save did not reach the server. */
  get isUnheard(): boolean {
    return this.#state.is === "waiting" && this.#state.isUnheard;
  }

  /** Saves what is not saved yet; gives why some of it could not be, or an empty text. */
  save(): Promise<string> {
    const state = this.#state;
    if (state.is === "waiting") return this.#start(state.next, state);
    const first = state.is === "idle" && this.#toSend();
    return first ? this.#start(first) : (this.#run ?? Promise.resolve(""));
  }

  /** Saves it however long the server cannot be reached; gives why some of it was refused. */
  async saveInTheEnd(): Promise<string> {
    for (;;) {
      const why = await this.save();
      if (!this.isUnheard) return why;
      await new Promise((done) => setTimeout(done, RETRY_MS));
    }
  }

  /** The person knows why a change was not kept. */
  dismiss(): void {
    this.refused = { why: "", triesAgain: false };
  }

  /**
   * Has the server itself change the plates once it has all that is shown. What is done here meanwhile
   * is saved after that, on the plates as they are then.
   */
  async byServer(change: () => Promise<void>): Promise<void> {
    while (!this.settled) {
      const why = await this.save();
      if (why) throw new Error(why);
    }
    this.#state = { is: "reading" };
    const changed = change();
    const read = () => this.#start({ is: "reading" });
    this.#run = changed.then(read, read);
    await this.#run;
    await changed;
  }

  #start(first: Busy, last?: Waiting): Promise<string> {
    clearTimeout(last?.retry);
    const run = this.#saveAll(first, last).finally(() => {
      if (this.#run === run) this.#run = undefined;
    });
    this.#run = run;
    return run;
  }

  async #saveAll(first: Busy, last?: Waiting): Promise<string> {
    let why: string;
    try {
      why = await this.#saveEach(first);
    } catch (failure) {
      return this.#wait(failure, last);
    }
    if (this.refused.triesAgain) this.dismiss();
    await this.#saved();
    return why;
  }

  /** What is not saved stays, and is saved later. `last` is what it waited for before. */
  #wait(failure: unknown, last?: Waiting): string {
    const state: Waiting = {
      is: "waiting",
      next: { is: "reading" },
      retry: setTimeout(() => this.save(), RETRY_MS),
      why: message(failure),
      isUnheard: isUnheard(failure),
      edit: this.#plates.pending.at(-1),
    };
    if (state.isUnheard && this.#state.is === "sending") state.next = this.#state;
    // Nobody is told the same of the same edits at every try.
    const isKnown = last?.why === state.why && last.edit === state.edit;
    if (!state.isUnheard && !isKnown) this.refused = { why: state.why, triesAgain: true };
    this.#state = state;
    return state.why;
  }

  /** Gives the first refusal of an edit; fails when there is no getting through. */
  async #saveEach(first: Busy): Promise<string> {
    const plates = this.#plates;
    let why = "";
    /** The first refusal that nobody else says. */
    let told = "";
    const refuse = (reason: string, isSaid = false) => {
      why ||= reason;
      if (!reason || isSaid) return;
      told ||= reason;
      this.refused = { why: told, triesAgain: false };
    };
    let conflicts = 0;
    for (let next: Busy | undefined = first; next; ) {
      this.#state = next;
      if (next.is === "reading") {
        const list = await plates.read();
        // Layouts fit themselves to what others changed, unless others save faster than that takes.
        refuse(await plates.turn(() => plates.take(list, conflicts !== 1)));
        next = this.#toSend();
        continue;
      }
      const { edits, sets } = next;
      const refusal = await this.#send(next);
      if (!refusal) {
        conflicts = 0;
        // What the page does of its own accord leaves in place what the person was told.
        if (!told && edits.some((edit) => edit.refused)) this.dismiss();
        for (const edit of edits) edit.ended?.("");
        next = this.#toSend();
      } else if (isConflict(refusal, plates.names)) {
        if (isElsewhere(refusal)) plates.sets.leave(sets);
        if (++conflicts > SAVE_AGAINS) throw refusal;
        next = { is: "reading" };
      } else if (edits.length > 1) {
        // Few at a time, to find the one that is refused.
        next = this.#toSend(Math.ceil(edits.length / 2));
      } else {
        plates.forget(edits);
        const [edit] = edits;
        const reason = [message(refusal), edit?.refused?.()].filter(Boolean).join(". ");
        refuse(reason, edit?.ended !== undefined);
        edit?.ended?.(reason);
        next = { is: "reading" };
      }
    }
    this.#state = { is: "idle" };
    return why;
  }

  #toSend(most?: number): Busy | undefined {
    if (this.#plates.pending.length === 0) return undefined;
    return { is: "sending", requestId: crypto.randomUUID(), ...this.#plates.batch(most) };
  }

  /** Gives the server's refusal, if it refuses; fails when it was not heard, or is itself at fault. */
  async #send(sending: Sending): Promise<unknown> {
    const { requestId, edits, sets } = sending;
    const what = edits.length === 1 ? edits[0]?.what : "";
    let answer: Bed[] = [];
    try {
      if (sets.length > 0) answer = (await beds.saveSets({ requestId, what, sets })).beds;
    } catch (failure) {
      if (isRefusal(failure)) return failure;
      throw failure;
    }
    await this.#plates.turn(() => this.#plates.saved(sending, answer));
    return undefined;
  }
}
