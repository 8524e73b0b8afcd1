import type { Bed } from "../../../protocol";
import { message } from "../../data/formats";
import { live } from "../../server/live.svelte";
import { beds } from "../../server/transport";
import type { Batch, EditedPlates, PendingEdit } from "./edited-plates.svelte";
import { isConflict, isElsewhere, isFault, isUnheard } from "./failure-kinds";

/** So often in a row edits are done again at once on plates that others keep changing. */
const SAVE_AGAINS = 4;
/** When a save, or what follows on it, is tried again where it did not get through. */
export const RETRY_MS = 5000;

interface Sending extends Batch {
  requestId: string;
}

/**
 * Saves edits behind the person's back. Sets are saved whole, on the version they were read at; where
 * others changed one meanwhile, the edits not saved yet are done again on what is there now. An edit
 * is given up only when the server refuses that very edit, or when others have overtaken it.
 */
export class Saving {
  /** Why the server did not keep a change. */
  refused = $state("");
  /** That change is still here, and is tried again. */
  triesAgain = $state(false);
  /** What the person knows already, and the newest edit by then. */
  #known: { why: string; edit: PendingEdit | undefined } | undefined;
  /** The last save did not reach the server. */
  unheard = false;

  #isSaving = $state(false);
  /** What is shown has to be made anew from what the server has. */
  #isOutdated = $state(false);
  #run: Promise<string> | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;
  /** Perhaps taken by the server: until that is known, nothing newer is sent. */
  #unanswered: Sending | undefined;
  /** How often in a row the server itself has failed at a save. */
  #faults = 0;
  /** So many edits are sent together; few at a time to find the one that is refused. */
  #most = Number.POSITIVE_INFINITY;
  readonly #plates: EditedPlates;
  readonly #ended: (isThrough: boolean) => Promise<void>;

  /** The server has what is shown. */
  readonly settled = $derived.by(
    () => !this.#isSaving && !this.#isOutdated && this.#plates.pending.length === 0,
  );

  /** `ended` is told after each try to send all that there is, and whether the server has taken or refused it. */
  constructor(plates: EditedPlates, ended: (isThrough: boolean) => Promise<void>) {
    this.#plates = plates;
    this.#ended = ended;
  }

  /** Saves what is not saved yet; gives why some of it could not be, or an empty text. */
  save(): Promise<string> {
    if (!this.#isSaving && !this.settled) {
      clearTimeout(this.#retry);
      const run = this.#saveAll().finally(() => {
        if (this.#run === run) this.#run = undefined;
      });
      this.#run = run;
    }
    return this.#run ?? Promise.resolve("");
  }

  /** Saves it however long the server cannot be reached; gives why some of it was refused. */
  async saveInTheEnd(): Promise<string> {
    for (;;) {
      const why = await this.save();
      if (!this.unheard) return why;
      await new Promise((done) => setTimeout(done, RETRY_MS));
    }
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
    this.#isSaving = true;
    const changed = change().finally(() => {
      this.#isSaving = false;
      this.#isOutdated = true;
    });
    this.#run = changed.then(
      () => this.save(),
      () => this.save(),
    );
    await this.#run;
    await changed;
  }

  /** The person knows why a change was not kept, and is told again only of another one. */
  dismiss(): void {
    this.#known = { why: this.refused, edit: this.#plates.pending.at(-1) };
    this.refused = "";
  }

  async #saveAll(): Promise<string> {
    this.#isSaving = true;
    this.unheard = false;
    let why = "";
    let isThrough = false;
    try {
      why = await this.#saveEach();
      isThrough = true;
      this.triesAgain = false;
    } catch (failure) {
      // What is not saved stays, and is saved later.
      why = message(failure);
      this.unheard = isUnheard(failure);
      if (!this.unheard) {
        const { pending } = this.#plates;
        const isKnown = this.#known?.why === why && this.#known.edit === pending.at(-1);
        if (!isKnown) this.refused = why;
        this.triesAgain = true;
      }
      this.#retry = setTimeout(() => this.save(), RETRY_MS);
    }
    this.#isSaving = false;
    await this.#ended(isThrough);
    return why;
  }

  /** Gives the first refusal of an edit; fails when there is no getting through. */
  async #saveEach(): Promise<string> {
    const plates = this.#plates;
    let why = "";
    /** The first one that nobody else says. */
    let told = "";
    let conflicts = 0;
    for (;;) {
      if (!this.#unanswered) {
        // Layouts fit themselves to what others changed, unless others save faster than that takes.
        while (this.#isOutdated) {
          const overtaken = await this.#read(conflicts !== 1);
          why ||= overtaken;
          told ||= overtaken;
        }
        if (told) this.refused = told;
        if (plates.pending.length === 0) break;
        this.#unanswered = { requestId: crypto.randomUUID(), ...plates.batch(this.#most) };
      }
      const { edits, sets } = this.#unanswered;
      const refusal = await this.#send(this.#unanswered);
      if (!refusal) {
        conflicts = 0;
        this.#most *= 2;
        // What the page does of its own accord leaves in place what the person was told.
        if (told || this.triesAgain || edits.some((edit) => edit.refused)) this.refused = told;
        for (const edit of edits) edit.ended?.("");
      } else if (isConflict(refusal, this.#names())) {
        if (isElsewhere(refusal)) plates.sets.leave(sets);
        this.#isOutdated = true;
        if (++conflicts > SAVE_AGAINS) throw refusal;
      } else if (edits.length > 1) {
        this.#most = Math.ceil(edits.length / 2);
      } else {
        this.#isOutdated = true;
        plates.forget(edits);
        const [edit] = edits;
        const more = edit?.refused?.();
        const reason = more ? `${message(refusal)}. ${more}` : message(refusal);
        why ||= reason;
        if (edit?.ended) edit.ended(reason);
        else {
          told ||= reason;
          this.refused = told;
        }
      }
    }
    this.#most = Number.POSITIVE_INFINITY;
    return why;
  }

  /** Of all that the server may speak of when it refuses a save. */
  #names(): string[] {
    const { onServer, shown } = this.#plates;
    const titles = [...onServer, ...shown].map(({ title }) => title);
    return [...titles, ...live.folders.map(({ name }) => name)];
  }

  /** Gives why an edit is not done again on what was read. */
  async #read(inHurry: boolean): Promise<string> {
    const plates = this.#plates;
    this.#isOutdated = false;
    try {
      const list = await plates.read();
      return await plates.turn(() => plates.take(list, inHurry));
    } catch (failure) {
      this.#isOutdated = true;
      throw failure;
    }
  }

  /** Gives the server's refusal, if it refuses; fails when it was not heard. */
  async #send(sending: Sending): Promise<unknown> {
    const { requestId, edits, sets } = sending;
    const what = edits.length === 1 ? edits[0]?.what : "";
    let answer: Bed[] = [];
    try {
      if (sets.length > 0) answer = (await beds.saveSets({ requestId, what, sets })).beds;
    } catch (failure) {
      if (isUnheard(failure)) throw failure;
      const isBroken = isFault(failure);
      // Should it be one edit that the server fails at, what takes that back must not wait for it.
      if (!isBroken || ++this.#faults > SAVE_AGAINS) this.#unanswered = undefined;
      if (isBroken) throw failure;
      return failure;
    }
    this.#faults = 0;
    await this.#plates.turn(() => {
      this.#unanswered = undefined;
      this.#plates.saved(sending, answer);
    });
    return undefined;
  }
}
