import type { Bed } from "../../../protocol";
import { versionSaid } from "../../beds/versions";
import { say } from "../../kit/say";
import { keep } from "../../server/compare";
import { live } from "../../server/live.svelte";
import { beds } from "../../server/transport";
import { shown } from "../log-times";
import type { Change } from "./change";
import type { EditedPlates, PendingEdit } from "./edited-plates.svelte";
import { isConflict } from "./failure-kinds";
import type { Reading } from "./reading.svelte";
import type { Saving } from "./saving.svelte";
import { type Side, type Step, UndoSteps } from "./undo-steps.svelte";
import { broughtBack, Versions } from "./versions.svelte";

/**
 * Takes back what was done here, step by step, and does it again. Before the first step lie the versions
 * that the server keeps.
 */
export class Undo {
  readonly versions: Versions;
  /** The plates as they were before anything was done here. */
  #untouched = $state.raw<Bed[]>();
  /** The sets of which something was changed here. */
  #touchedSets = $state.raw<readonly string[]>([]);
  /**
   * Over once the bed has gone back to the versions asked for. None while there is none: undo then takes
   * its turn as it is pressed, before whatever is done next.
   */
  #goingBack: Promise<void> | undefined;
  /** How the person's last edit came about, until a screen reader says what it did. */
  #unsaidEdit: "" | "Undo " | "Redo " | undefined;
  readonly #steps = new UndoSteps();
  readonly #plates: EditedPlates;
  readonly #saving: Saving;
  readonly #reading: Reading;
  readonly #changed: (did: Change) => void;

  /** Others have deleted all plates: what was done here before says little of what they were. */
  readonly #isDeletedByOthers = $derived.by(() => this.#plates.gone && !this.#steps.tookAll);
  /** The version that undo leads to once nothing of what was done here is left, or all is gone; 0 for none. */
  readonly #versionBefore = $derived.by(() => {
    if (!this.#untouched || this.#isDeletedByOthers)
      return this.versions.before(this.versions.current);
    const { sets, setId } = this.#plates;
    const isOpen = (groupId: string) => sets.since(groupId) === setId;
    const plate = this.#untouched.find(({ groupId }) => isOpen(groupId));
    if (!plate) return 0;
    // To another set than those changed here only others did something since: it goes back one at most.
    const isChanged = this.#touchedSets.some(isOpen);
    return this.versions.before(isChanged ? plate.version : this.versions.current);
  });
  readonly canUndo = $derived(
    (this.#steps.past.length > 0 && !this.#isDeletedByOthers) || this.#versionBefore > 0,
  );
  readonly canRedo = $derived(this.#steps.future.length > 0);

  /** `changed` is told what going back to a version did. */
  constructor(
    plates: EditedPlates,
    saving: Saving,
    reading: Reading,
    changed: (did: Change) => void,
  ) {
    this.#plates = plates;
    this.#saving = saving;
    this.#reading = reading;
    this.#changed = changed;
    this.versions = new Versions(plates);
  }

  /** Makes an edit that was just done the next one to take back. */
  add(edit: PendingEdit): void {
    this.#unsaidEdit = "";
    const step = this.#step(edit.did);
    edit.redone = (did) => {
      step.did = did;
    };
    edit.refused = () => {
      this.#steps.drop(step);
      return "";
    };
  }

  #step(did: Change): Step {
    const step = { did };
    // What was there before edits that cannot be undone is no longer the next to go back to.
    this.#untouched = this.#steps.isFull ? [] : (this.#untouched ?? did.before);
    const changed = this.#plates.sets.changed(did.before, did.after);
    this.#touchedSets = [
      ...new Set([...this.#touchedSets, ...changed.map(({ groupId }) => groupId)]),
    ];
    this.#steps.add(step);
    return step;
  }

  /** Takes back the last edit, and only what it changed; before the first one, goes back a version. */
  async undo(): Promise<void> {
    const { id } = this.#plates;
    if (this.#goingBack) await this.#goingBack;
    if (await this.#travel("past")) return;
    return this.#goBackInOrder(() => this.#undoVersion(id));
  }

  async redo(): Promise<void> {
    if (this.#goingBack) await this.#goingBack;
    await this.#travel("future");
  }

  /** Says whether there was a step to travel with. */
  #travel(from: Side): Promise<boolean> {
    const began = performance.now();
    return this.#plates.turnToEdit(async () => {
      if (this.#steps[from].length === 0 || (from === "past" && this.#isDeletedByOthers))
        return false;
      const next = this.#steps.travel(from, this.#plates.shown);
      const edit = next && (await this.#plates.edit("", next.run));
      if (!edit) return true;
      void this.#saving.save();
      this.#unsaidEdit = from === "past" ? "Undo " : "Redo ";
      edit.refused = () =>
        this.#steps.refused(next.step, from) ? "" : "That step is passed by from now on.";
      void shown(from === "past" ? "undo" : "redo", began);
      return true;
    });
  }

  // Versions

  /** Takes the set of the plate open back to a version; undo brings back what was there. */
  goBack(number: number): Promise<void> {
    const { id, setId } = this.#plates;
    return this.#goBackInOrder(() => this.#restore(number, { id, setId }));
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

  async #undoVersion(plate: string): Promise<void> {
    const plates = this.#plates;
    const wasDeleted = this.#isDeletedByOthers;
    const versionBefore = () => {
      // Another set has versions of its own.
      const on = plates.shown.find(({ id }) => id === plate);
      if (plates.shown.length > 0 && on?.groupId !== plates.setId)
        throw new Error("Another plate is open by now: nothing was undone");
      return this.#versionBefore;
    };
    // The undo before this one may have gone back a version meanwhile: that is a step by now.
    if (!wasDeleted && ((await this.#travel("past")) || versionBefore() === 0)) return;
    // The last one known may be older than what others have done since.
    await this.versions.read();
    if (wasDeleted) {
      // They may have brought it all back themselves.
      await this.#reading.read();
      if (!plates.gone) return;
    }
    const number = versionBefore();
    if (number > 0) await this.#restore(number, plates);
  }

  async #restore(number: number, { id, setId }: Pick<EditedPlates, "id" | "setId">): Promise<void> {
    const plates = this.#plates;
    await plates.allDone();
    await this.#saving.byServer(async () => {
      const wasDeleted = this.#isDeletedByOthers;
      const before = plates.onServer;
      // Its first save may have put it into a folder.
      const groupId = plates.sets.since(setId);
      const plate = before.find((one) => one.id === id);
      // That has versions of its own, with the same numbers.
      if (plate && plate.groupId !== groupId)
        throw new Error(`${plate.title || "This bed"} is in another folder now`);
      // A set without plates does not say which version it is at.
      const { version } = before.find((plate) => plate.groupId === groupId) ?? {
        version: this.versions.current,
      };
      const restored = beds.restoreBedVersion({ groupId, number, version });
      const { beds: now } = await restored.catch((failure) => {
        if (!isConflict(failure, plates.names)) throw failure;
        // Others may have been quicker to bring it back.
        if (wasDeleted) return { beds: [] as Bed[] };
        throw new Error("Others have changed this bed meanwhile");
      });
      // What was open together comes back together.
      const together = plates.sets.ids.filter((other) => wasDeleted && other !== groupId);
      for (const other of together) now.push(...(await broughtBack(other)));
      const others = before.filter((plate) => plate.groupId !== groupId);
      const did = { before, after: keep(before, [...others, ...now]) };
      if (!wasDeleted) this.#step(did);
      // Undo would go to and fro between two versions.
      this.#untouched = [];
      this.#changed(did);
    });
    void live.refreshBeds();
    this.#unsaidEdit = "";
    await this.sayLastEdit();
  }

  /** Says whether they could be read. */
  readVersions(): Promise<boolean> {
    return this.versions.read().then(
      () => true,
      () => false,
    );
  }

  /** Has a screen reader say what the last edit did, as soon as the versions have words for it. */
  async sayLastEdit(): Promise<void> {
    const how = this.#unsaidEdit;
    this.#unsaidEdit = undefined;
    if (!(await this.readVersions()) || how === undefined) return;
    const { list, current } = this.versions;
    const version = list.find(({ number }) => number === current);
    if (version) say(how ? how + version.what : versionSaid(version, list));
  }
}
