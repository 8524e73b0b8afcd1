import type { Viewer } from "../../view3d/viewer";
import type { MarkShape } from "../marks/item-marks.svelte";
import { Choice } from "./choice";
import type { MarkName } from "./marks/mark-reports";
import { keyAction } from "./part-keys";
import { turnedBy } from "./placing";
import { platesLabels } from "./plate-labels";
import { PlatesCamera } from "./plates-camera";
import { PlatesCheck } from "./plates-check";
import type { BedSceneEvents, Mode, PlateSpec } from "./records";
import { SceneEdits } from "./scene-edits";
import { SceneTools } from "./scene-tools";
import { Stage } from "./stage";

/**
 * The plates of a bed in 3D, on which a person chooses, moves, turns and paints parts. It changes
 * nothing itself: it shows each edit at once, tells the page, and then draws what the page gives.
 */
export class BedScene {
  readonly #events: BedSceneEvents;
  readonly #view: Viewer;
  readonly #stage: Stage;
  readonly #camera: PlatesCamera;
  readonly #check: PlatesCheck;
  readonly #choice: Choice;
  readonly #edits: SceneEdits;
  readonly #tools: SceneTools;
  #given: readonly PlateSpec[] = [];
  #waiting: { plate: string; done: () => void }[] = [];
  #labelled = "[]";
  #gone = false;

  /** The view is the scene's from then on. */
  constructor(view: Viewer, events: BedSceneEvents) {
    this.#events = events;
    this.#view = view;
    this.#stage = new Stage(view);
    this.#camera = new PlatesCamera(this.#stage);
    this.#check = new PlatesCheck(this.#stage, events.check, (problems) => {
      this.#choice.restyle();
      if (problems) events.problems(problems);
    });
    this.#choice = new Choice(this.#stage, this.#check, events);
    this.#edits = new SceneEdits(this.#stage, this.#check, events, () => {
      if (!this.#gone) this.setPlates(this.#given);
    });
    this.#tools = new SceneTools(this.#stage, this.#choice, this.#edits, events);
    view.after = () => this.#label();
    view.canvas.addEventListener("keydown", (event) => {
      const action = keyAction(this, event);
      if (!action) return;
      event.preventDefault();
      action();
    });
    this.#stage.arrived = () => {
      this.#tools.marks.refresh();
      this.#choice.restyle();
      // What is said of a part without its mesh may be over.
      this.#check.forget();
      void this.#check.renew();
      view.shown();
      this.#tellDrawn();
    };
  }

  /** The plate open in the page, which stays where it is seen while others come and go. */
  setOpen(id: string): void {
    this.#camera.open = id;
  }

  /** Shows these plates and their parts; an empty list takes the parts off the plates there are. */
  setPlates(specs: readonly PlateSpec[]): void {
    const before = new Set(this.#given.map(({ id }) => id));
    if (!specs.some(({ id }) => before.has(id))) this.#view.renew();
    const emptied = () =>
      this.#given.map((spec) => ({ ...spec, parts: 0, items: [], slice: undefined }));
    this.#given = specs.length > 0 ? specs : emptied();
    const stays = (part: string) => this.#tools.pointer.holds(part) || this.#edits.isAhead(part);
    this.#camera.through(() => this.#stage.setPlates(this.#given, stays));
    void this.#check.renew();
    this.#check.showTowers();
    this.#choice.restyle();
    this.#tools.tidy();
    this.#tellDrawn();
  }

  setSelection(parts: readonly string[]): void {
    this.#choice.set(parts);
    const { marks } = this.#tools;
    // A drag that begins on the mark outlined would leave the others behind.
    if (parts.some((part) => part !== marks.edited?.item)) marks.edit(undefined, true);
  }

  setMarks(shapes: readonly MarkShape[]): void {
    this.#tools.marks.set(shapes);
    this.#tools.pointer.again();
  }

  /** Outlines the mark that the page edits. */
  editMark(mark: MarkName | undefined): void {
    this.#tools.marks.edit(mark);
  }

  setMode(mode: Mode): void {
    this.#tools.take(mode);
  }

  showOverhangs(on: boolean): void {
    this.#tools.showOverhangs(on);
  }

  showSupports(on: boolean): void {
    this.#stage.showSupports(on);
  }

  /** The radius in mm. */
  setBrush(radius: number): void {
    this.#tools.brush.radius = radius;
  }

  /** The plate at a place of the page. */
  plateUnder(at: Pick<MouseEvent, "clientX" | "clientY">): string | undefined {
    return this.#stage.slotUnder(at)?.id;
  }

  frame(): void {
    this.#camera.frame();
  }

  framePlate(id: string): void {
    this.#camera.framePlate(id);
  }

  /** Once the plate and all of its parts are drawn. */
  drawn(plate: string): Promise<void> {
    return new Promise((done) => {
      this.#waiting.push({ plate, done });
      this.#tellDrawn();
    });
  }

  get chosen(): string[] {
    return this.#choice.parts;
  }

  turnChosen(degrees: number): void {
    this.#edits.move(this.#choice.views.map((view) => turnedBy(view, degrees)));
  }

  chooseAll(): void {
    this.#choice.choose([...this.#stage.parts.keys()]);
  }

  remove(): void {
    this.#events.remove(this.chosen);
  }

  duplicate(): void {
    this.#events.duplicate(this.chosen);
  }

  /** Steps back out of what the person is in the middle of, one thing at a time. */
  escape(): void {
    const { pointer, marks, mode } = this.#tools;
    if (pointer.cancel()) return;
    if (mode !== "move") this.#events.escape();
    else if (marks.edited) marks.edit(undefined, true);
    else this.#choice.choose([]);
  }

  dispose(): void {
    this.#gone = true;
    this.#check.forget();
    this.#tools.dispose();
    this.#stage.dispose();
    this.#view.dispose();
  }

  #label(): void {
    const labels = platesLabels(this.#stage);
    const text = JSON.stringify(labels);
    if (text === this.#labelled) return;
    this.#labelled = text;
    this.#events.labels(labels);
  }

  #tellDrawn(): void {
    this.#waiting = this.#waiting.filter(({ plate, done }) => {
      const slot = this.#stage.slots.find(({ id }) => id === plate);
      if (!slot || this.#stage.on(slot).some(({ ready }) => !ready)) return true;
      done();
      return false;
    });
  }
}
