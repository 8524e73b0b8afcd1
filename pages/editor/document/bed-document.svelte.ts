import type { Bed, BedItem, BedVersion } from "../../../protocol";
import { versionSaid } from "../../beds/versions";
import { message } from "../../data/formats";
import { say } from "../../kit/say";
import { keep } from "../../server/compare";
import { live } from "../../server/live.svelte";
import { beds } from "../../server/transport";
import { shown } from "../log-times";
import type { Change } from "./change";
import { EditedPlates, type PendingEdit, type Run } from "./edited-plates.svelte";
import { isConflict, isRefusal } from "./failure-kinds";
import { Reading } from "./reading.svelte";
import { RETRY_MS, Saving } from "./saving.svelte";
import { type Side, type Step, UndoSteps } from "./undo-steps.svelte";
import { broughtBack, Versions } from "./versions.svelte";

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
  /** The plates as they were before anything was done here. */
  #untouched = $state.raw<Bed[]>();
  /** The sets of which something was changed here. */
  #touched = $state.raw<readonly string[]>([]);
  /** Edits that are asked for and not done yet: some take the layout engine its time. */
  #unfinished = 0;
  /** How many edits have been asked for, without new parts. */
  asked = 0;
  #isEditing = $state(false);
  /**
   * Over once the bed has gone back to the versions asked for. None while there is none: undo then takes
   * its turn as it is pressed, before whatever is done next.
   */
  #goingBack: Promise<void> | undefined;
  readonly #plates: EditedPlates;
  readonly #saving: Saving;
  readonly #reading: Reading;
  readonly #versions: Versions;
  readonly #steps = new UndoSteps();
  /** How the person's last edit came about, until it is told what it did. */
  #told: "" | "Undo " | "Redo " | undefined;
  readonly #follows: Follows;
  #retry: ReturnType<typeof setTimeout> | undefined;

  /** Others have deleted all plates: what was done here before says little of what they were. */
  readonly #isTaken = $derived.by(() => this.#plates.gone && !this.#steps.tookAll);
  /** The version that undo leads to once nothing of what was done here is left, or all is gone; 0 for none. */
  readonly #back = $derived.by(() => {
    if (!this.#untouched || this.#isTaken) return this.#versions.before(this.#versions.current);
    const { sets } = this.#plates;
    const isOpen = (groupId: string) => sets.since(groupId) === this.setId;
    const plate = this.#untouched.find(({ groupId }) => isOpen(groupId));
    if (!plate) return 0;
    // To another set than those changed here only others did something since: it goes back one at most.
    const isChanged = this.#touched.some(isOpen);
    return this.#versions.before(isChanged ? plate.version : this.#versions.current);
  });
  readonly canUndo = $derived((this.#steps.past.length > 0 && !this.#isTaken) || this.#back > 0);
  readonly canRedo = $derived(this.#steps.future.length > 0);

  constructor(id: string, view: readonly string[], follows: Follows) {
    this.#follows = follows;
    this.#plates = new EditedPlates(id, view, (edit) => follows.changed(edit));
    this.#saving = new Saving(this.#plates, () => this.#saved());
    this.#reading = new Reading(this.#plates, this.#saving);
    this.#versions = new Versions(this.#plates);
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
    return this.#inTurn(async () => {
      await this.#act(what, run, overtaken);
    });
  }

  /** The same, until the server has it; fails with why that does not keep this very edit. */
  async actAndSave(what: string, run: Run): Promise<void> {
    let ended = Promise.resolve("");
    this.asked++;
    await this.#inTurn(async () => {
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
    this.#told = "";
    const step = this.#step(edit.did);
    edit.overtaken = overtaken;
    edit.redone = (did) => {
      step.did = did;
    };
    edit.refused = () => {
      this.#steps.drop(step);
      return "";
    };
    return edit;
  }

  #step(did: Change): Step {
    const step = { did };
    // What was there before edits that cannot be undone is no longer the next to go back to.
    this.#untouched = this.#steps.isFull ? [] : (this.#untouched ?? did.before);
    const changed = this.#plates.sets.changed(did.before, did.after);
    this.#touched = [...new Set([...this.#touched, ...changed.map(({ groupId }) => groupId)])];
    this.#steps.add(step);
    return step;
  }

  /** An edit that no person asked for: undo passes it by. */
  aside(run: Run): Promise<void> {
    return this.#plates.turn(async () => {
      await this.#edit("", run);
    });
  }

  async #inTurn<T>(work: () => Promise<T>): Promise<T> {
    this.#isEditing = ++this.#unfinished > 0;
    try {
      return await this.#plates.turn(work);
    } finally {
      this.#isEditing = --this.#unfinished > 0;
    }
  }

  async #edit(what: string, run: Run): Promise<PendingEdit | undefined> {
    const edit = await this.#plates.edit(what, run);
    if (edit) void this.#saving.save();
    return edit;
  }

  /** Takes back the last edit, and only what it changed; before the first one, goes back a version. */
  async undo(): Promise<void> {
    const { id } = this;
    if (this.#goingBack) await this.#goingBack;
    if (await this.#travel("past")) return;
    return this.#goBackInOrder(() => this.#undoVersion(id));
  }

  async redo(): Promise<void> {
    if (this.#goingBack) await this.#goingBack;
    await this.#travel("future");
  }

  #goBackInOrder(go: () => Promise<void>): Promise<void> {
    const gone = this.#goingBack ? this.#goingBack.then(go) : go();
    const over = gone
      .catch(() => {})
      .then(() => {
        if (this.#goingBack === over) this.#goingBack = undefined;
      });
    this.#goingBack = over;
    return gone;
  }

  /** Says whether there was a step to travel with. */
  #travel(from: Side): Promise<boolean> {
    const began = performance.now();
    return this.#inTurn(async () => {
      if (this.#steps[from].length === 0 || (from === "past" && this.#isTaken)) return false;
      const next = this.#steps.travel(from, this.plates);
      const edit = next && (await this.#edit("", next.run));
      if (!edit) return true;
      this.#told = from === "past" ? "Undo " : "Redo ";
      edit.refused = () =>
        this.#steps.refused(next.step, from) ? "" : "That step is passed by from now on.";
      void shown(from === "past" ? "undo" : "redo", began);
      return true;
    });
  }

  async #undoVersion(plate: string): Promise<void> {
    const isTaken = this.#isTaken;
    const back = () => {
      // Another set has versions of its own.
      if (this.plates.length > 0 && this.plate(plate)?.groupId !== this.setId)
        throw new Error("Another plate is open by now: nothing was undone");
      return this.#back;
    };
    // The undo before this one may have gone back a version meanwhile: that is a step by now.
    if (!isTaken && ((await this.#travel("past")) || back() === 0)) return;
    // The last one known may be older than what others have done since.
    await this.#versions.read();
    if (isTaken) {
      // They may have brought it all back themselves.
      await this.#reading.read();
      if (!this.gone) return;
    }
    const number = back();
    if (number > 0) await this.#restore(number, this);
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
    return this.#isEditing || this.#plates.pending.length > 0;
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
    return this.#plates.turn(() => {});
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
    void this.#tell();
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
    return this.#versions.list;
  }

  /** The number of the version that the plates are at. */
  get current(): number {
    return this.#versions.current;
  }

  /** Says whether they could be read. */
  readVersions(): Promise<boolean> {
    return this.#versions.read().then(
      () => true,
      () => false,
    );
  }

  /** Takes the set of the plate open back to a version; undo brings back what was there. */
  goBack(number: number): Promise<void> {
    const { id, setId } = this;
    return this.#goBackInOrder(() => this.#restore(number, { id, setId }));
  }

  async #restore(number: number, { id, setId }: Pick<BedDocument, "id" | "setId">): Promise<void> {
    await this.allDone();
    await this.#saving.byServer(async () => {
      const isTaken = this.#isTaken;
      const before = this.onServer;
      // Its first save may have put it into a folder.
      const groupId = this.#plates.sets.since(setId);
      const plate = before.find((one) => one.id === id);
      // That has versions of its own, with the same numbers.
      if (plate && plate.groupId !== groupId)
        throw new Error(`${plate.title || "This bed"} is in another folder now`);
      // A set without plates does not say which version it is at.
      const { version } = before.find((plate) => plate.groupId === groupId) ?? {
        version: this.#versions.current,
      };
      const restored = beds.restoreBedVersion({ groupId, number, version });
      const { beds: now } = await restored.catch((failure) => {
        if (!isConflict(failure, this.#plates.names)) throw failure;
        // Others may have been quicker to bring it back.
        if (isTaken) return { beds: [] as Bed[] };
        throw new Error("Others have changed this bed meanwhile");
      });
      // What was open together comes back together.
      const together = this.#plates.sets.ids.filter((other) => isTaken && other !== groupId);
      for (const other of together) now.push(...(await broughtBack(other)));
      const others = before.filter((plate) => plate.groupId !== groupId);
      const did = { before, after: keep(before, [...others, ...now]) };
      if (!isTaken) this.#step(did);
      // Undo would go to and fro between two versions.
      this.#untouched = [];
      this.#follows.changed(did);
    });
    void live.refreshBeds();
    this.#told = "";
    await this.#tell();
  }

  /** Has a screen reader say what the last edit did, as soon as the History has words for it. */
  async #tell(): Promise<void> {
    const how = this.#told;
    this.#told = undefined;
    if (!(await this.readVersions()) || how === undefined) return;
    const version = this.versions.find(({ number }) => number === this.current);
    if (version) say(how ? how + version.what : versionSaid(version, this.versions));
  }
}
