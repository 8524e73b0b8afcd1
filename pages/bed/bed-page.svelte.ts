import { untrack } from "svelte";
import { type Bed, BedState } from "../../protocol";
import { isEmpty, onceMore } from "../beds/bed-words";
import { track } from "../data/analytics.svelte";
import { now, watchClock } from "../data/clock.svelte";
import { plural } from "../data/formats";
import { router } from "../data/router.svelte";
import { UnderWay } from "../data/under-way";
import { undoable } from "../data/undo";
import type { Editor } from "../editor/editor";
import { editorFor, keepShown } from "../editor/editors";
import { check, type Problems } from "../editor/engine-calls/check";
import type { Mode } from "../editor/scene/records";
import { barFor } from "../editor/slicing/slice-progress";
import { checkedAs } from "../editor/view/plate-specs";
import { underSheet } from "../kit/floating/layers";
import { refusedHere } from "../kit/floating/refused-here";
import { toast } from "../kit/floating/toasts.svelte";
import { leadOn } from "../kit/lead-on";
import { toldElsewhere } from "../kit/told-elsewhere";
import { live } from "../server/live.svelte";
import { read } from "../server/read.svelte";
import { taskList } from "../server/task-list";
import type { KeptBed } from "./kept-bed";
import { NewBed } from "./new-bed.svelte";
import type { QueueRequest } from "./queueing/queueing.svelte";
import { readAgain } from "./read-again.svelte";
import { UnseenPlates } from "./unseen-plates.svelte";

/** Where the window has led the page. */
export interface BedRoute extends KeptBed {
  /** A route that leads to a bed is shown, with nothing in front of it. */
  active: boolean;
}

/** The plates in 3D. */
interface PlatesView {
  turn(degrees: number): void;
  frame(): void;
  chooseAll(): void;
  takeKeys(): void;
  press(event: KeyboardEvent): boolean;
}

/** What the bed page shows of the document it has open. */
export class BedPage {
  mode = $state<Mode>("move");
  overhangs = $state(false);
  supports = $state(false);
  /** While it is there. */
  view = $state.raw<PlatesView>();
  /** The plate open is shown sliced. */
  sliced = $state(false);
  /** Of the parts on the plates that are drawn. */
  problems = $state.raw<Problems>(new Map());
  readonly #unseen = new UnseenPlates(() => (this.route.active ? this.editor : undefined));
  /** With those on the other plates that nothing can print. */
  readonly allProblems: Problems = $derived(new Map([...this.#unseen.problems, ...this.problems]));
  /** The plate beside which beds are being chosen to be plates as well, by its id. */
  adding = $state("");
  /** The plate that the person is asked whether to delete, by its id. */
  deleting = $state("");
  history = $state(false);
  /** What the options are of while parts are chosen. */
  speaksFor = $state<"parts" | "plates">("parts");

  readonly route: BedRoute;
  readonly newBed = new NewBed();
  /** The beds being copied. */
  readonly copying = new UnderWay();

  /** None while a bed is being made. */
  readonly editor = $derived.by(() => {
    const { id, view } = this.route;
    return id === "new" ? undefined : editorFor(id, view);
  });
  readonly bed = $derived(this.editor?.document.bed);
  /** The chosen parts, as they follow each other on the plates. */
  readonly chosen = $derived.by(() => {
    const ids = new Set(this.editor?.selection.chosen);
    const items = this.editor?.document.plates.flatMap((plate) => plate.items) ?? [];
    return ids.size > 0 ? items.filter(({ id }) => ids.has(id)) : [];
  });
  /** What the options are of now. */
  readonly optionsOf = $derived.by(() => (this.chosen.length > 0 ? this.speaksFor : "plates"));
  /** The plates that something done to plates is for. */
  readonly acting = $derived(
    this.editor?.document.plates.filter(({ id }) => this.editor?.selection.acting.includes(id)) ??
      [],
  );

  /** The window reads it again with every change. */
  readonly #tasks = read(() => (this.route.active ? taskList : undefined));
  /** How the plate open is being sliced. */
  readonly bar = $derived.by(() => {
    const { data, at } = this.#tasks;
    return this.bed && barFor(this.bed, data?.tasks ?? [], at > 0 ? now.ms - at : 0);
  });

  /** To be made by a component, whose props it follows. */
  constructor(route: BedRoute) {
    this.route = route;
    $effect.pre(() => {
      if (this.editor) this.editor.queueView.arranging = route.arranging;
    });
    $effect(() => {
      // Made ahead of any visit, the page opens nothing and makes nothing.
      if (route.opening === 0) return;
      const { editor } = this;
      const { id, arranging } = route;
      untrack(() => (editor ? this.#open(editor, id, arranging) : this.newBed.make()));
      // Whoever asks for the first plate again, once another one is open, is led there.
      $effect(() => {
        if (!editor || !route.active) return;
        const { id: open } = editor.document;
        untrack(() => router.follow(router.path.replace(/^\/bed\/[^?]*/, `/bed/${open}`)));
      });
    });
    $effect(() => {
      const { editor } = this;
      if (!route.active || !editor) return;
      return undoable(
        () => underSheet() || editor.undo().catch(refusedHere),
        () => underSheet() || editor.document.redo().catch(refusedHere),
      );
    });
    $effect(() => {
      if (this.mode === "lay" && this.chosen.length > 1) this.mode = "move";
    });
    $effect(() => {
      // The next face that is picked is for the engraved id, unless another mark asks for it.
      if (this.mode !== "mark" && this.editor) this.editor.marks.markTarget = "";
    });
    $effect(() => {
      void this.editor?.selection.chosen;
      this.speaksFor = "parts";
    });
    $effect(() => (route.active ? watchClock() : undefined));
    $effect(() => this.editor && keepShown(this.editor));
    $effect(() => {
      void this.editor?.queueView.hidden;
      untrack(() => this.editor?.selection.stayInQueue());
    });
    readAgain(() => this.editor?.document);
  }

  #open(editor: Editor, id: string, arranging: boolean): void {
    editor.selection.open(id, router.asked);
    if (arranging) editor.selection.arrangeQueue(router.asked);
    this.mode = "move";
    this.sliced = false;
    this.history = false;
    this.adding = "";
    this.deleting = "";
  }

  openPlate(id: string, add: boolean): void {
    if (add) this.editor?.selection.openPlate(id, true);
    else this.editor?.selection.open(id);
  }

  /** Makes a plate beside the one open, and opens it unless another one was opened meanwhile. */
  async createPlate(): Promise<void> {
    const { editor, bed } = this;
    if (!editor || !bed) return;
    const began = performance.now();
    const made = await editor.edits.createPlate(bed.id);
    if (made && editor.document.id === bed.id) editor.selection.open(made, began);
  }

  /** Deletes a plate, at once only where nothing is lost with it. */
  deletePlate(plate: Bed): Promise<void> | undefined {
    if (isEmpty(plate) && plate.state !== BedState.QUEUED)
      return this.editor?.edits.deletePlate(plate.id);
    this.deleting = plate.id;
    return undefined;
  }

  /** Why parts cannot print as they lie, on every plate of the view. */
  check = async (): Promise<Problems> => {
    const { editor } = this;
    if (!editor) return new Map();
    // What is still being laid out lies elsewhere then.
    await editor.document.allSaved();
    const plates = editor.queueView.shown.map((plate) => checkedAs(plate, live.catalog));
    return (await check(plates)).problems;
  };

  /** Queues plates of the bed open now, whichever is open once they are saved. */
  readonly queue = $derived.by(() => {
    const { editor } = this;
    return async ({ plates, ready }: QueueRequest): Promise<void> => {
      const queued = (await editor?.queueView.queue(plates, ready)) ?? [];
      track("bed_queued", { beds: queued.length, from: "bed" });
      const what = queued.length > 1 ? plural(queued.length, "plate") : queued[0]?.title;
      toast({
        text: `Queued ${ready ? "ready" : "for later"}: ${what || "the bed"}${onceMore(queued)}`,
        onclick: () => router.go("/queue"),
      });
    };
  });

  async copyBed(): Promise<void> {
    const { path } = router;
    const { editor, bed } = this;
    if (!editor || !bed) return;
    const copy = await this.copying.run([bed.id], () =>
      toldElsewhere(
        () => editor.edits.copy(bed.id),
        `${bed.title || "The bed"} could not be copied`,
      ),
    );
    if (copy)
      leadOn(router.path === path, `Copied: ${copy.title}`, () => router.go(`/bed/${copy.id}`));
  }
}
