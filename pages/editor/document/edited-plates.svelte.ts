import type { Bed } from "../../../protocol";
import { keep } from "../../server/compare";
import { live } from "../../server/live.svelte";
import { type Change, withChange } from "./change";
import { type SentSet, Sets } from "./sets";

/** What an edit does to the plates. It may be done again on plates that others have changed. */
export type Run = (plates: Bed[]) => Bed[] | Promise<Bed[]>;

/** An edit that is shown and not saved yet. */
export interface PendingEdit {
  /** Names the version that it makes, if it is saved by itself. */
  what: string;
  run: Run;
  /** What it did, the last time that it was done. */
  did: Change;
  /** Called when it was done again on what others changed. */
  redone?: (did: Change) => void;
  /** Called when the server does not keep it; may give more to say of that. */
  refused?: () => string;
  /**
   * Told why the server does not keep it, or nothing once it does. Who asked for the edit says it then, and
   * nobody else.
   */
  ended?: (why: string) => void;
  /** Why it is not to be done on plates that others have changed; empty when it is. */
  overtaken?: (plates: Bed[]) => string;
}

/** Edits that are saved together. */
export interface Batch {
  edits: PendingEdit[];
  sets: SentSet[];
  /** All plates as they are once the server has taken it. */
  plates: Bed[];
}

/** Plates as the server has them, and as they are shown: with the edits that it does not have yet. */
export class EditedPlates {
  /** A record that differs is another record, and one that does not stays the same. */
  shown = $state.raw<Bed[]>([]);
  /** Oldest first. */
  pending = $state.raw<PendingEdit[]>([]);
  /** As the server has them. */
  onServer: Bed[];
  /** The plate open. */
  id = $state("");
  /** There is no such bed, or no longer. */
  gone = $state(false);
  /** Edits were done again on what others have changed, and were not laid out beside it since. */
  redone = false;
  /** An edit that a person asked for is not done yet: some take the layout engine its time. */
  isEditing = $state(false);
  #unfinished = 0;
  readonly sets: Sets;

  /** Every plate that was ever here. */
  readonly #seen = new Set<string>();
  readonly #changed: (edit?: Change) => void;
  #turns: Promise<unknown> = Promise.resolve();

  readonly bed = $derived(this.shown.find(({ id }) => id === this.id));

  /** `changed` is told when others are shown, with what an edit did if it was one. */
  constructor(id: string, view: readonly string[], changed: (edit?: Change) => void) {
    this.id = id;
    this.#changed = changed;
    this.sets = new Sets(live.bed(id)?.groupId, view);
    const isHere = ({ groupId }: Bed) => this.sets.ids.includes(groupId);
    this.onServer = this.sets.take(live.beds.filter(isHere));
    this.shown = this.onServer;
    for (const plate of this.shown) this.#seen.add(plate.id);
  }

  /** The set of the plate open, or the one that it was in. */
  get setId(): string {
    return this.bed?.groupId ?? this.sets.ids[0] ?? "";
  }

  /** Of all that the server may speak of when it refuses to change them. */
  get names(): string[] {
    const titles = [...this.onServer, ...this.shown].map(({ title }) => title);
    return [...titles, ...live.folders.map(({ name }) => name)];
  }

  holds(id: string): boolean {
    return this.shown.some((plate) => plate.id === id);
  }

  /** It holds that plate, or did until there was none left. */
  isAbout(id: string): boolean {
    return this.holds(id) || (this.shown.length === 0 && (this.id === id || this.#seen.has(id)));
  }

  /** Whatever changes the plates waits for its turn, so that nothing is made from plates of before. */
  turn<T>(work: () => T | Promise<T>): Promise<T> {
    const done = this.#turns.then(work);
    this.#turns = done.catch(() => {});
    return done;
  }

  /** The same for an edit that a person asked for. */
  async turnToEdit<T>(work: () => Promise<T>): Promise<T> {
    this.isEditing = ++this.#unfinished > 0;
    try {
      return await this.turn(work);
    } finally {
      this.isEditing = --this.#unfinished > 0;
    }
  }

  /** Waits until the edits asked for so far are done and show. */
  allDone(): Promise<void> {
    return this.turn(() => {});
  }

  /** What the server has of all this now. Edits that are not saved yet follow their plates anywhere. */
  read(): Promise<Bed[]> {
    const edited = this.pending.length > 0 ? [...this.onServer, ...this.shown] : [];
    return this.sets.read([this.id, ...edited.map(({ id }) => id)]);
  }

  // What follows is done in a turn.

  /** Does an edit and shows it; gives none when it changed nothing. */
  async edit(what: string, run: Run): Promise<PendingEdit | undefined> {
    const before = this.shown;
    const after = this.sets.homed(keep(before, await run(before)));
    if (after === before) return undefined;
    const edit: PendingEdit = { what, run, did: { before, after } };
    this.pending = [...this.pending, edit];
    this.#show(after, edit.did);
    return edit;
  }

  /**
   * Takes the plates as the server has them now, and does what is not saved yet on them again. In a
   * hurry nothing is laid out anew: edits do just what they did. Gives why one was not done again.
   */
  async take(list: Bed[], inHurry = false): Promise<string> {
    // A bed by itself is followed wherever it goes; what was opened or changed together stays so.
    const isAlone = this.sets.view.length === 0 && this.pending.length === 0;
    const set = list.find(({ id }) => id === this.id)?.groupId ?? this.setId;
    this.onServer = keep(this.onServer, this.sets.take(list, isAlone ? set : ""));
    let plates = this.onServer;
    let why = "";
    if (this.pending.length > 0) this.redone = true;
    for (const edit of this.pending) {
      const overtaken = edit.overtaken?.(plates);
      if (overtaken) {
        why ||= overtaken;
        this.forget([edit]);
        edit.refused?.();
        continue;
      }
      const done = inHurry ? withChange(edit.did, plates) : await again(edit, plates);
      edit.did = { before: plates, after: this.sets.homed(keep(plates, done)) };
      edit.redone?.(edit.did);
      plates = edit.did.after;
    }
    this.#show(keep(this.shown, plates));
    // Other parts than before may lie on the plates that they made, and these be more.
    for (const { did } of this.pending) this.#changed(did);
    this.gone = !this.holds(this.id);
    return why;
  }

  /** Takes the server's answer to a batch that it has saved. */
  saved({ edits, sets, plates }: Batch, answer: Bed[]): void {
    this.forget(edits);
    this.onServer = this.sets.saved(plates, sets, answer);
    const since = { before: plates, after: this.shown };
    this.#show(this.sets.homed(withChange(since, this.onServer)));
  }

  /** The edits to save next, oldest first and no more than `most`. */
  batch(most = Number.POSITIVE_INFINITY): Batch {
    const edits = this.pending.slice(0, most);
    const isAll = edits.length === this.pending.length;
    const next = (plates: Bed[], { did }: PendingEdit) => withChange(did, plates);
    const plates = isAll ? this.shown : this.sets.homed(edits.reduce(next, this.onServer));
    return { edits, sets: this.sets.changed(this.onServer, plates), plates };
  }

  forget(edits: readonly PendingEdit[]): void {
    this.pending = this.pending.filter((edit) => !edits.includes(edit));
  }

  #show(plates: Bed[], edit?: Change): void {
    this.shown = plates;
    for (const { id } of plates) this.#seen.add(id);
    if (this.#seen.has(this.id)) {
      // A plate that was deleted gives way to the others; one never seen may still be read.
      if (!this.holds(this.id)) this.id = plates[0]?.id ?? this.id;
      this.gone = !this.holds(this.id);
    }
    this.#changed(edit);
  }
}

/** The plates that were not there before. */
export const newIn = (before: Bed[], after: Bed[]) =>
  after.filter(({ id }) => !before.some((plate) => plate.id === id));

async function again({ run, did }: PendingEdit, plates: Bed[]): Promise<Bed[]> {
  try {
    const after = await run(plates);
    // Later edits, and the person, know the plates that it made by their ids.
    const known = new Set([...plates, ...after].map(({ id }) => id));
    const made = newIn(did.before, did.after).filter(({ id }) => !known.has(id));
    const now = newIn(plates, after);
    return after.map((plate) => ({ ...plate, id: made[now.indexOf(plate)]?.id ?? plate.id }));
  } catch {
    // It may need the layout engine, which may have stopped: what it did the first time will do.
    return withChange(did, plates);
  }
}
