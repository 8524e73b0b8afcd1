import type { Bed, BedItem, BedVersion } from "../../../protocol";
import { message } from "../../data/formats";
import type { Change } from "./change";
import { EditedPlates, type PendingEdit, type Run } from "./edited-plates.svelte";
import { isRefusal } from "./failure-kinds";
import { Reading } from "./reading.svelte";
import { RETRY_MS, Saving } from "./saving.svelte";
import { Undo } from "./undo.svelte";

/** What follows on what happens to the plates. */
interface Follows {
  /** Others are shown, if by an edit here, with what that did. */
  changed(did?: Change): void;
  /** The plates were read, or could not be. */
  loaded(): Promise<void>;
  /** The server has what is shown; `redone` when some of it was done again on what others changed. */
  saved(redone: boolean): Promise<void>;
}

/**
 * The plates of a bed, and of those opened with it. Edits are done in the order asked, they show at
 * once, and each is saved, or taken back with the server's reason.
 */
export class BedDocument {
  /** How many edits have been asked for, without new parts. */
  asked = 0;
  readonly #plates: EditedPlates;
  readonly #saving: Saving;
  readonly #reading: Reading;
  readonly #undo: Undo;
  readonly #follows: Follows;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(id: string, view: readonly string[], follows: Follows) {
    this.#follows = follows;
    this.#plates = new EditedPlates(id, view, (edit) => follows.changed(edit));
    this.#saving = new Saving(this.#plates, () => this.#saved());
    this.#reading = new Reading(this.#plates, this.#saving);
    this.#undo = new Undo(this.#plates, this.#saving, this.#reading, (did) => follows.changed(did));
  }

  /** As shown. A record that differs is another record, and one that does not stays the same. */
  get plates(): Bed[] {
    return this.#plates.shown;
  }

  /** The plates as the server has them. */
  get onServer(): Bed[] {
    return this.#plates.onServer;
  }

  /** The sets asked for together; none for the bed's own. */
  get view(): readonly string[] {
    return this.#plates.sets.view;
  }

  /** The id of the plate open, which may not be read yet. */
  get id(): string {
    return this.#plates.id;
  }

  /** The plate open. */
  get bed(): Bed | undefined {
    return this.#plates.bed;
  }

  /** The set of the plate open. */
  get setId(): string {
    return this.#plates.setId;
  }

  /** There is no such bed, or no longer. */
  get gone(): boolean {
    return this.#plates.gone;
  }

  plate(id: string): Bed | undefined {
    return this.plates.find((plate) => plate.id === id);
  }

  holds(id: string): boolean {
    return this.#plates.holds(id);
  }

  /** It holds that plate, or did until there was none left. */
  isAbout(id: string): boolean {
    return this.#plates.isAbout(id);
  }

  itemOf(id: string): BedItem | undefined {
    return this.itemsOf([id])[0];
  }

  itemsOf(ids: readonly string[]): BedItem[] {
    const items = new Map(this.plates.flatMap((plate) => plate.items).map((it) => [it.id, it]));
    return ids.flatMap((id) => items.get(id) ?? []);
  }

  /** The plates that carry any of these parts. */
  platesOf(ids: readonly string[]): string[] {
    const wanted = new Set(ids);
    return this.plates
      .filter(({ items }) => items.some(({ id }) => wanted.has(id)))
      .map(({ id }) => id);
  }

  /** Opens a plate. One that is not read yet opens when it is. */
  open(id: string): void {
    this.#plates.id = id;
  }

  // Edits

  /**
   * Does an edit once those before it are done, and shows it. When it fails, nothing has happened.
   * `what` names the version that it makes; `overtaken` says why it is not done, where what others
   * did meanwhile leaves it without sense.
   */
  act(what: string, run: Run, overtaken?: PendingEdit["overtaken"]): Promise<void> {
    this.asked++;
    return this.putOn(what, run, overtaken);
  }

  /** The same for new parts, which come whenever they are ready. */
  putOn(what: string, run: Run, overtaken?: PendingEdit["overtaken"]): Promise<void> {
    return this.#plates.turnToEdit(async () => {
      await this.#act(what, run, overtaken);
    });
  }

  /** The same, until the server has it; fails with why that does not keep this very edit. */
  async actAndSave(what: string, run: Run): Promise<void> {
    let ended = Promise.resolve("");
    this.asked++;
    await this.#plates.turnToEdit(async () => {
      const edit = await this.#act(what, run);
      if (!edit) return;
      ended = new Promise((done) => {
        edit.ended = done;
      });
    });
    const why = await ended;
    if (!why) return;
    // By the end of that, the plates are shown without it.
    await this.#saving.save();
    throw new Error(why);
  }

  async #act(
    what: string,
    run: Run,
    overtaken?: PendingEdit["overtaken"],
  ): Promise<PendingEdit | undefined> {
    const why = overtaken?.(this.plates);
    if (why) throw new Error(why);
    const edit = await this.#edit(what, run);
    if (!edit) return undefined;
    edit.overtaken = overtaken;
    this.#undo.add(edit);
    return edit;
  }

  /** An edit that no person asked for: undo passes it by. */
  aside(run: Run): Promise<void> {
    return this.#plates.turn(async () => {
      await this.#edit("", run);
    });
  }

  async #edit(what: string, run: Run): Promise<PendingEdit | undefined> {
    const edit = await this.#plates.edit(what, run);
    if (edit) void this.#saving.save();
    return edit;
  }

  get canUndo(): boolean {
    return this.#undo.canUndo;
  }

  get canRedo(): boolean {
    return this.#undo.canRedo;
  }

  /** Takes back the last edit, and only what it changed; before the first one, goes back a version. */
  undo(): Promise<void> {
    return this.#undo.undo();
  }

  redo(): Promise<void> {
    return this.#undo.redo();
  }

  // Saving

  /** The server has what is shown. */
  get settled(): boolean {
    return this.#saving.settled;
  }

  get saving(): boolean {
    return !this.settled;
  }

  /** It holds edits that the server does not have yet. */
  get unsaved(): boolean {
    return this.#plates.isEditing || this.#plates.pending.length > 0;
  }

  /** The server has a plate as it is shown, though others may still be on their way. */
  hasSaved(plate: Bed): boolean {
    return this.settled || this.onServer.includes(plate);
  }

  /** Why the server did not keep a change. */
  get refused(): string {
    return this.#saving.refused.why;
  }

  /** That change is still here, and is tried again. */
  get triesAgain(): boolean {
    return this.#saving.refused.triesAgain;
  }

  /** The person knows why a change was not kept. */
  dismissRefusal(): void {
    this.#saving.dismiss();
  }

  /** Waits until the edits asked for so far are done and show. */
  allDone(): Promise<void> {
    return this.#plates.allDone();
  }

  /** Waits until all that was done is saved; fails with why some of it was not. */
  async allSaved(): Promise<void> {
    await this.allDone();
    const why = await this.#saving.save();
    if (why) throw new Error(why);
  }

  /** The same, also while the server cannot be reached: what was done waits for it and is not lost. */
  async savedInTheEnd(): Promise<void> {
    await this.allDone();
    const why = await this.#saving.saveInTheEnd();
    if (why) throw new Error(why);
  }

  async #saved(): Promise<void> {
    void this.#undo.sayLastEdit();
    await this.#followSave();
    if (this.#reading.waits && this.settled) void this.load();
  }

  async #followSave(): Promise<void> {
    clearTimeout(this.#retry);
    try {
      const { redone } = this.#plates;
      this.#plates.redone = false;
      await this.#follows.saved(redone);
    } catch (failure) {
      if (isRefusal(failure)) this.#saving.refused = { why: message(failure), triesAgain: false };
      else this.#retry = setTimeout(() => void this.#followSave(), RETRY_MS);
    }
  }

  // Reading

  /** Why the plates could not be read or laid out the last time. */
  get error(): string {
    return this.#reading.problem;
  }

  /** Reads the plates again; while changes are on their way, once they are saved. */
  async load(): Promise<void> {
    await this.#reading.read();
    try {
      await this.#follows.loaded();
    } catch (failure) {
      this.#reading.problem = message(failure);
    }
  }

  // Versions

  /** Those of the set of the plate open. */
  get versions(): BedVersion[] {
    return this.#undo.versions.list;
  }

  /** The number of the version that the plates are at. */
  get current(): number {
    return this.#undo.versions.current;
  }

  /** Says whether they could be read. */
  readVersions(): Promise<boolean> {
    return this.#undo.readVersions();
  }

  /** Takes the set of the plate open back to a version; undo brings back what was there. */
  goBack(number: number): Promise<void> {
    return this.#undo.goBack(number);
  }
}
