import type { Bed, BedVersion } from "../../protocol";
import { message } from "../data/formats";
import { keep } from "../server/compare";
import { live } from "../server/live.svelte";
import { beds } from "../server/transport";
import { withChange } from "./change";
import { EditedPlates, type PendingEdit } from "./edited-plates.svelte";
import { isConflict, isFault, isUnheard } from "./save-failures";
import type { SentSet } from "./sets";

/** So often in a row edits are done again at once on plates that others keep changing. */
const SAVE_AGAINS = 4;
/** When a save that did not get through is tried again. */
const RETRY_MS = 5000;

interface Sending {
  requestId: string;
  edits: PendingEdit[];
  sets: SentSet[];
  /** All plates as they are once the server has taken it. */
  plates: Bed[];
}

/**
 * The plates of a bed, and of those opened with it, each edit saved behind. Sets are saved whole, on
 * the version they were read at; where others changed one meanwhile, the edits not saved yet are done
 * again on what is there now. An edit is given up only when the server refuses that very edit.
 */
export class SavedPlates extends EditedPlates {
  /** Why the last read failed. */
  error = $state("");
  /** Why the server did not keep a change. */
  refused = $state("");
  /** That change is still here, and is tried again. */
  triesAgain = $state(false);
  versions = $state.raw<BedVersion[]>([]);
  /** The number of the version that the plates are at. */
  current = $state(0);
  /** The sets asked for together; none for the bed's own. */
  readonly view: readonly string[];

  #isSaving = $state(false);
  /** What is shown has to be made anew from what the server has. */
  #isOutdated = $state(false);
  #saveRun: Promise<string> | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;
  /** The last save did not reach the server. */
  #unheard = false;
  /** Perhaps taken by the server: until that is known, nothing newer is sent. */
  #unanswered: Sending | undefined;
  /** How often in a row the server itself has failed at a save. */
  #faults = 0;
  /** So many edits are sent together; few at a time to find the one that is refused. */
  #most = Number.POSITIVE_INFINITY;
  #loading: Promise<void> | undefined;
  #loadAgain = false;
  #loadSaved = false;
  #versionsOf = "";
  #versionsRead: { of: string; done: Promise<void> } | undefined;

  /** The server has what is shown. */
  readonly settled = $derived(!this.#isSaving && !this.#isOutdated && this.pending.length === 0);
  /** It holds edits that the server does not have yet. */
  readonly unsaved = $derived(this.pending.length > 0);
  /** The version that undo leads to while nothing was done here; 0 for none. */
  readonly back = $derived(
    !this.edited && this.versions.some(({ number }) => number === this.current - 1)
      ? this.current - 1
      : 0,
  );
  readonly canUndo = $derived(this.steps.past.length > 0 || this.back > 0);

  constructor(id: string, view: readonly string[] = []) {
    super(id, view);
    this.view = view;
  }

  get saving(): boolean {
    return !this.settled;
  }

  /** The server has a plate as it is shown, though others may still be on their way. */
  hasSaved(plate: Bed): boolean {
    return this.settled || this.held.includes(plate);
  }

  /** The person knows why a change was not kept. */
  dismissRefusal(): void {
    this.refused = "";
  }

  /** Called when all has been saved. */
  protected async saved(): Promise<void> {}

  override async undo(): Promise<void> {
    await this.turn(() => {});
    if (this.steps.past.length === 0 && this.back > 0) return this.goBack(this.back);
    return super.undo();
  }

  /** Reads the plates again; while changes are on their way, once they are saved. */
  load(): Promise<void> {
    this.#loadAgain = true;
    this.#loading ??= this.#load().finally(() => {
      this.#loading = undefined;
    });
    return this.#loading;
  }

  async #load(): Promise<void> {
    while (this.#loadAgain) {
      this.#loadAgain = false;
      const { held } = this;
      try {
        const { sets, list } = await this.#read([this.id]);
        await this.turn(async () => {
          if (!this.settled) this.#loadSaved = true;
          else if (this.held === held) await this.take(sets, list);
          // Asked before a save and answered after it, this would take the save back.
          else this.#loadAgain = true;
        });
        this.error = "";
        // The server is there again: what is not saved need not wait for its next try.
        if (this.#unheard) this.save();
      } catch (failure) {
        this.error = message(failure);
      }
    }
  }

  /** What the server has of the sets, and of those that these plates are in now. */
  async #read(plates: string[]): Promise<{ sets: string[]; list: Bed[] }> {
    const { settled, view } = this;
    // A bed by itself is followed wherever it goes; what was opened or changed together stays so.
    const isAlone = settled && view.length === 0;
    let sets = isAlone && this.setId ? [this.setId] : this.sets.ids;
    let list = sets.length > 0 ? (await beds.listBeds({ groupIds: sets })).beds : [];
    const ids = plates.filter((id) => !list.some((plate) => plate.id === id));
    const elsewhere = ids.length > 0 ? (await beds.listBeds({ ids })).beds : [];
    if (elsewhere.length > 0) {
      const others = elsewhere.map(({ groupId }) => groupId);
      sets = [...new Set([...others, ...(isAlone ? [] : sets), ...view])];
      list = (await beds.listBeds({ groupIds: sets })).beds;
    }
    // What is not saved yet must not go to a set that is no more.
    if (!settled) sets = sets.filter((set) => list.some(({ groupId }) => groupId === set));
    return { sets, list };
  }

  /** Saves what is not saved yet; gives why some of it could not be, or an empty text. */
  save(): Promise<string> {
    if (!this.#isSaving && !this.settled) {
      clearTimeout(this.#retry);
      const run = this.#saveAll().finally(() => {
        if (this.#saveRun === run) this.#saveRun = undefined;
      });
      this.#saveRun = run;
    }
    return this.#saveRun ?? Promise.resolve("");
  }

  /** Waits until all that was done is saved; fails with why some of it was not. */
  async allSaved(): Promise<void> {
    await this.turn(() => {});
    const why = await this.save();
    if (why) throw new Error(why);
  }

  async #saveAll(): Promise<string> {
    this.#isSaving = true;
    this.#unheard = false;
    let why = "";
    try {
      why = await this.#saveEach();
      this.triesAgain = false;
    } catch (failure) {
      // What is not saved stays, and is saved later.
      why = message(failure);
      this.#unheard = isUnheard(failure);
      if (!this.#unheard) {
        this.refused = why;
        this.triesAgain = true;
      }
      this.#retry = setTimeout(() => this.save(), RETRY_MS);
    }
    this.#isSaving = false;
    if (!why) await this.saved();
    if (this.#loadSaved && this.settled) {
      this.#loadSaved = false;
      this.load();
    }
    return why;
  }

  /** Gives the first refusal of an edit; fails when there is no getting through. */
  async #saveEach(): Promise<string> {
    let why = "";
    let conflicts = 0;
    for (;;) {
      if (!this.#unanswered) {
        // Layouts fit themselves to what others changed, unless others save faster than that takes.
        while (this.#isOutdated) await this.#readAgain(conflicts !== 1);
        if (this.pending.length === 0) break;
        this.#unanswered = this.#next();
      }
      const { edits } = this.#unanswered;
      const refusal = await this.#send(this.#unanswered);
      if (!refusal) {
        conflicts = 0;
        this.#most *= 2;
        this.refused = why;
      } else if (isConflict(refusal)) {
        this.#isOutdated = true;
        if (++conflicts > SAVE_AGAINS) throw refusal;
      } else if (edits.length > 1) {
        this.#most = Math.ceil(edits.length / 2);
      } else {
        this.#isOutdated = true;
        why ||= message(refusal);
        this.refused = why;
        this.#forget(edits);
        edits[0]?.refused?.();
      }
    }
    this.#most = Number.POSITIVE_INFINITY;
    return why;
  }

  async #readAgain(inHurry: boolean): Promise<void> {
    this.#isOutdated = false;
    try {
      const { sets, list } = await this.#read(this.held.map(({ id }) => id));
      await this.turn(() => this.take(sets, list, inHurry));
    } catch (failure) {
      this.#isOutdated = true;
      throw failure;
    }
  }

  #next(): Sending {
    const edits = this.pending.slice(0, this.#most);
    const isAll = edits.length === this.pending.length;
    const before = (plates: Bed[], edit: PendingEdit) => withChange(edit, plates);
    const plates = isAll ? this.plates : this.sets.homed(edits.reduce(before, this.held));
    const sets = this.sets.changed(this.held, plates);
    return { requestId: crypto.randomUUID(), edits, sets, plates };
  }

  /** Gives the server's refusal, if it refuses; fails when it was not heard. */
  async #send({ requestId, edits, sets, plates }: Sending): Promise<unknown> {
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
    await this.turn(() => {
      this.#unanswered = undefined;
      this.#forget(edits);
      this.held = this.sets.saved(plates, sets, answer);
      const since = { before: plates, after: this.plates };
      this.show(this.sets.homed(withChange(since, this.held)));
    });
    this.readVersions();
    return undefined;
  }

  #forget(edits: PendingEdit[]): void {
    this.pending = this.pending.filter((edit) => !edits.includes(edit));
  }

  /** Reads the versions of the set of the plate open, once for each that it is at. */
  readVersions(): Promise<void> {
    const of = `${this.setId} ${this.bed?.version}`;
    if (this.#versionsRead?.of !== of) this.#versionsRead = { of, done: this.#readVersions() };
    return this.#versionsRead.done;
  }

  async #readVersions(): Promise<void> {
    const groupId = this.setId;
    if (!groupId) return;
    if (groupId !== this.#versionsOf) {
      // Nobody may go back to a version of another set.
      this.versions = [];
      this.current = 0;
    }
    this.#versionsOf = groupId;
    try {
      const { versions, current } = await beds.listBedVersions({ groupId });
      if (groupId !== this.setId) return;
      this.versions = keep(this.versions, versions);
      this.current = current;
    } catch {
      // Those last read stay.
      this.#versionsRead = undefined;
    }
  }

  /** Takes the set of the plate open back to a version; undo brings back what was there. */
  async goBack(number: number): Promise<void> {
    const { id, setId } = this;
    await this.allSaved();
    // Another plate may be open by now, and this one's first save may have put it into a folder.
    const groupId = this.plates.find((plate) => plate.id === id)?.groupId ?? setId;
    const before = this.held;
    const { beds: restored } = await beds.restoreBedVersion({ groupId, number });
    const others = before.filter((plate) => plate.groupId !== groupId);
    this.steps.add({ before, after: keep(before, [...others, ...restored]) });
    this.#isOutdated = true;
    await this.save();
    live.refreshBeds();
    await this.readVersions();
  }
}
