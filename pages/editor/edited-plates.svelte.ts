import type { Bed } from "../../protocol";
import { keep } from "../server/compare";
import { live } from "../server/live.svelte";
import { type Change, withChange } from "./change";
import { Sets } from "./sets";
import { timed } from "./timed";
import { type Side, UndoSteps } from "./undo-steps.svelte";

/** What an edit does to the plates. It may be done again on plates that others have changed. */
export type Run = (plates: Bed[]) => Bed[] | Promise<Bed[]>;

/** An edit that is shown and not saved yet, with what it did. */
export interface PendingEdit extends Change {
  /** Names the version that it makes, if it is saved by itself. */
  what: string;
  run: Run;
  /** Called when the server does not keep it. */
  refused?: () => void;
}

/** Plates as the server has them, and the edits made on them here. */
export abstract class EditedPlates {
  /** As shown. A record that differs is another record, and one that does not stays the same. */
  plates = $state.raw<Bed[]>([]);
  /** The plate open. */
  id = $state("");
  /** There is no such bed, or no longer. */
  gone = $state(false);
  /** A person did something here. */
  edited = $state(false);

  protected readonly sets: Sets;
  /** As the server has them. */
  held: Bed[];
  /** Oldest first. */
  protected pending = $state.raw<PendingEdit[]>([]);
  protected readonly steps = new UndoSteps();
  /** Every plate that was ever here. */
  readonly #seen = new Set<string>();
  #turns: Promise<unknown> = Promise.resolve();

  readonly bed = $derived(this.plates.find(({ id }) => id === this.id));
  readonly canRedo = $derived(this.steps.future.length > 0);

  constructor(id: string, view: readonly string[]) {
    this.id = id;
    const own = live.bed(id)?.groupId;
    this.sets = new Sets(own ? [own, ...view] : []);
    const { ids } = this.sets;
    this.held = this.sets.read(live.beds.filter(({ groupId }) => ids.includes(groupId)));
    this.plates = this.held;
    for (const plate of this.plates) this.#seen.add(plate.id);
  }

  /** The set of the plate open. */
  get setId(): string {
    return this.bed?.groupId ?? this.sets.ids[0] ?? "";
  }

  holds(id: string): boolean {
    return this.plates.some((plate) => plate.id === id);
  }

  /** Called when other plates are shown; `made` are those that an edit here has added. */
  protected changed(_made: Bed[]): void {}

  abstract save(): Promise<string>;

  /**
   * Does an edit once those before it are done, and shows it. When it fails, nothing has happened.
   * `what` names the version that it makes.
   */
  act(what: string, run: Run): Promise<void> {
    return this.turn(async () => {
      const edit = await this.#edit(what, run);
      if (!edit) return;
      this.edited = true;
      this.steps.add(edit);
      edit.refused = () => this.steps.drop(edit);
    });
  }

  /** An edit that no person asked for: undo passes it by. */
  aside(run: Run): Promise<void> {
    return this.turn(async () => {
      await this.#edit("", run);
    });
  }

  /** Takes back the last edit, and only what it changed. */
  undo(): Promise<void> {
    return timed("undo", () => this.travel("past"));
  }

  redo(): Promise<void> {
    return timed("redo", () => this.travel("future"));
  }

  protected travel(from: Side): Promise<void> {
    return this.turn(async () => {
      const next = this.steps.travel(from, this.plates);
      const edit = next && (await this.#edit("", next.run));
      if (!edit) return;
      this.edited = true;
      const to = from === "past" ? "future" : "past";
      edit.refused = () => this.steps.move(next.step, to);
    });
  }

  /** Whatever changes the plates waits for its turn, so that nothing is made from plates of before. */
  protected turn<T>(work: () => T | Promise<T>): Promise<T> {
    const done = this.#turns.then(work);
    this.#turns = done.catch(() => {});
    return done;
  }

  async #edit(what: string, run: Run): Promise<PendingEdit | undefined> {
    const before = this.plates;
    const after = this.sets.homed(keep(before, await run(before)));
    if (after === before) return undefined;
    const edit: PendingEdit = { what, run, before, after };
    this.pending = [...this.pending, edit];
    this.show(after, newIn(before, after));
    this.save();
    return edit;
  }

  /**
   * Takes the plates as the server has them now, and does what is not saved yet on them again. In a
   * hurry nothing is laid out anew: edits do just what they did.
   */
  protected async take(sets: string[], list: Bed[], inHurry = false): Promise<void> {
    this.sets.ids = sets;
    this.held = keep(this.held, this.sets.read(list));
    let plates = this.held;
    for (const edit of this.pending) {
      const done = inHurry ? withChange(edit, plates) : await again(edit, plates);
      const after = this.sets.homed(keep(plates, done));
      Object.assign(edit, { before: plates, after });
      plates = after;
    }
    this.show(keep(this.plates, plates));
    this.gone = !this.holds(this.id);
  }

  protected show(plates: Bed[], made: Bed[] = []): void {
    this.plates = plates;
    for (const { id } of plates) this.#seen.add(id);
    if (this.#seen.has(this.id)) {
      // A plate that was deleted gives way to the others; one never seen may still be read.
      if (!this.holds(this.id)) this.id = plates[0]?.id ?? this.id;
      this.gone = !this.holds(this.id);
    }
    this.changed(made);
  }
}

const newIn = (before: Bed[], after: Bed[]) =>
  after.filter(({ id }) => !before.some((plate) => plate.id === id));

async function again(edit: PendingEdit, plates: Bed[]): Promise<Bed[]> {
  try {
    const after = await edit.run(plates);
    // Later edits, and the person, know the plates that it made by their ids.
    const known = new Set([...plates, ...after].map(({ id }) => id));
    const made = newIn(edit.before, edit.after).filter(({ id }) => !known.has(id));
    const now = newIn(plates, after);
    return after.map((plate) => ({ ...plate, id: made[now.indexOf(plate)]?.id ?? plate.id }));
  } catch {
    // It may need the layout engine, which may have stopped: what it did the first time will do.
    return withChange(edit, plates);
  }
}
