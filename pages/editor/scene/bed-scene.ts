import type { Viewer } from "../../view3d/viewer";
import type { MarkShape } from "../marks/item-marks.svelte";
import { Brush } from "./brush";
import { isTool, type Tool } from "./brushes";
import { FaceLight } from "./face-light";
import type { MarkName } from "./marks/mark-layer";
import { MarkTool } from "./marks/mark-tool";
import { PartDrag } from "./part-drag";
import type { PartView } from "./part-view";
import { laidOnFace, placeOf, turnedBy } from "./placing";
import { platesLabels } from "./plate-labels";
import { PlatesCamera } from "./plates-camera";
import { PlatesCheck } from "./plates-check";
import { type Press, ScenePointer } from "./pointer";
import type { BedSceneEvents, Mode, Paint, PlaceChange, PlateSpec, Triple } from "./records";
import { keyAction } from "./scene-keys";
import { type Hit, Stage } from "./stage";
import { Stroke } from "./stroke";
import { clicked, SupportAreas } from "./support-areas";

const FACE = 0xffa21a;
const ACCENT = 0x0a84ff;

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
  readonly #areas: SupportAreas;
  readonly #brush: Brush;
  readonly #face: FaceLight;
  readonly #marks: MarkTool;
  readonly #pointer: ScenePointer;
  #mode: Mode = "move";
  #given: readonly PlateSpec[] = [];
  /** Parts chosen, drawn or not yet. */
  #wanted: readonly string[] = [];
  #hovered: PartView | undefined;
  #markCursor = "";
  /** By part: so many of its edits the page has not followed yet. */
  readonly #ahead = new Map<string, number>();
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
      this.#restyle();
      if (problems) events.problems(new Map(problems));
    });
    this.#areas = new SupportAreas(this.#stage, events.hint);
    this.#brush = new Brush(this.#stage, events.hint);
    this.#face = new FaceLight(this.#stage);
    this.#marks = new MarkTool(this.#stage, {
      place: events.mark,
      live: events.marking,
      editing: events.editingMark,
      clicked: (part) => this.#clickedMark(part),
    });
    this.#pointer = new ScenePointer(view, {
      press: (event) => this.#press(event),
      hover: (event) => this.#hover(event),
      leave: () => this.#unhover(),
    });
    view.after = () => this.#label();
    view.canvas.addEventListener("keydown", (event) => {
      const action = keyAction(this, event);
      if (!action) return;
      event.preventDefault();
      action();
    });
    this.#stage.arrived = () => {
      this.#marks.refresh();
      this.#restyle();
      this.#check.ask();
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
    const emptied = () =>
      this.#given.map((spec) => ({ ...spec, parts: 0, items: [], slice: undefined }));
    this.#given = specs.length > 0 ? specs : emptied();
    const stays = (part: string) => this.#pointer.holds(part) || this.#ahead.has(part);
    this.#camera.through(() => {
      if (this.#stage.setPlates(this.#given, stays)) this.#check.ask();
    });
    this.#marks.refresh();
    this.#check.showTowers();
    this.#restyle();
    this.#areas.tidy();
    this.#tellDrawn();
    this.#pointer.again();
  }

  setSelection(parts: readonly string[]): void {
    this.#wanted = parts;
    this.#restyle();
  }

  setMarks(shapes: readonly MarkShape[]): void {
    this.#marks.set(shapes);
    this.#pointer.again();
  }

  /** Outlines the mark that the page edits. */
  editMark(mark: MarkName | undefined): void {
    this.#marks.edit(mark);
  }

  setMode(mode: Mode): void {
    this.#mode = mode;
    this.#face.clear();
    this.#areas.clear();
    this.#brush.clear();
    this.#stage.showPainting(isTool(mode));
    this.#events.hint(undefined);
    this.#point();
    this.#pointer.again();
  }

  showOverhangs(on: boolean): void {
    this.#areas.clear();
    this.#stage.showOverhangs(on);
  }

  showSupports(on: boolean): void {
    this.#stage.showSupports(on);
  }

  /** The radius in mm. */
  setBrush(radius: number): void {
    this.#brush.radius = radius;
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
    return this.#wanted.filter((id) => this.#stage.parts.has(id));
  }

  turnChosen(degrees: number): void {
    this.#move(this.#chosenViews().map((view) => turnedBy(view, degrees)));
  }

  chooseAll(): void {
    this.#choose([...this.#stage.parts.keys()]);
  }

  remove(): void {
    this.#events.remove(this.chosen);
  }

  duplicate(): void {
    this.#events.duplicate(this.chosen);
  }

  /** Steps back out of what the person is in the middle of, one thing at a time. */
  escape(): void {
    if (this.#pointer.cancel()) return;
    if (this.#marks.edited) this.#marks.edit(undefined, true);
    else if (this.#mode === "move") this.#choose([]);
    else this.#events.escape();
  }

  dispose(): void {
    this.#gone = true;
    this.#pointer.dispose();
    this.#check.forget();
    this.#areas.clear();
    this.#face.clear();
    this.#brush.dispose();
    this.#marks.dispose();
    this.#stage.dispose();
    this.#view.dispose();
  }

  #choose(parts: string[]): void {
    this.setSelection(parts);
    this.#events.select(parts);
  }

  #chosenViews(): PartView[] {
    return this.chosen.flatMap((id) => this.#stage.parts.get(id) ?? []);
  }

  #press(event: PointerEvent): Press | undefined {
    if (isTool(this.#mode)) return this.#paint(event, toolAt(event, this.#mode));
    const hit = this.#stage.hit(event);
    if (this.#mode === "move") return this.#grab(event, hit);
    if (!hit) return undefined;
    const act = this.#mode === "lay" ? () => this.#layOn(hit) : () => this.#markOn(hit);
    // A drag from there turns the view, to look for another face.
    return { takes: false, end: (_, isClick) => isClick && act() };
  }

  #grab(event: PointerEvent, hit: Hit | undefined): Press | undefined {
    if (hit && this.#view.controls.claims(event)) return undefined;
    const adds = event.shiftKey || event.metaKey || event.ctrlKey;
    if (adds) this.#marks.edit(undefined, true);
    const mark = adds ? undefined : this.#marks.press(event, hit);
    if (mark) {
      this.#markCursor = this.#marks.cursor(event, hit);
      this.#point();
      return mark;
    }
    const plate = hit?.view.plate ?? this.#stage.slotUnder(event)?.id;
    if (plate) this.#events.plate(plate);
    if (!hit)
      return adds ? undefined : { takes: false, end: (_, isClick) => isClick && this.#choose([]) };

    const { id } = hit.view;
    const { chosen } = this;
    if (!chosen.includes(id)) this.#choose(adds ? [...chosen, id] : [id]);
    else if (adds) {
      this.#choose(chosen.filter((other) => other !== id));
      return undefined;
    }
    const area = adds ? undefined : this.#areas.at(hit);
    return new PartDrag(this.#stage, hit, this.#chosenViews(), {
      moved: () => this.#check.ask(),
      dropped: (views) => this.#move(views.map(placeOf)),
      cancelled: () => this.setPlates(this.#given),
      clicked: () => area && this.#painted(new Map([[area.view, clicked(area)]])),
    });
  }

  /** A part may be all but covered by its mark, and still be chosen. */
  #clickedMark(part: string): void {
    const plate = this.#stage.parts.get(part)?.plate;
    if (plate) this.#events.plate(plate);
    if (!this.chosen.includes(part)) this.#choose([part]);
  }

  #paint(event: PointerEvent, tool: Tool): Press | undefined {
    const hit = this.#brush.hit(event, tool);
    if (!hit) return undefined;
    this.#events.hint(undefined);
    return new Stroke(this.#stage, this.#brush, tool, event, hit, (paint) => this.#painted(paint));
  }

  #layOn({ view, triangle }: Hit): void {
    const place = laidOnFace(view, triangle);
    if (place) this.#move([place]);
  }

  /** While parts are chosen, only their faces count. */
  #markOn({ view, point, triangle }: Hit): void {
    const { chosen } = this;
    if (!view.part || triangle < 0 || (chosen.length > 0 && !chosen.includes(view.id))) return;
    if (chosen.length === 0) this.#choose([view.id]);
    const normal = view.part.normals.subarray(3 * triangle, 3 * triangle + 3);
    const own = view.mesh.worldToLocal(point.clone());
    this.#events.markOn(view.id, own.toArray(), Array.from(normal) as Triple);
  }

  #move(places: PlaceChange[]): void {
    if (places.length === 0) return;
    for (const { id, plate: _, ...place } of places) {
      const view = this.#stage.parts.get(id);
      if (view) this.#stage.put(view, place);
    }
    this.#check.ask();
    this.#edit(
      places.map(({ id }) => id),
      () => this.#events.change(places),
    );
  }

  #painted(paint: Map<PartView, Paint>): void {
    if (paint.size === 0) {
      this.setPlates(this.#given);
      return;
    }
    for (const [view, lists] of paint) this.#stage.paint(view, lists);
    const parts = new Map([...paint].map(([view, lists]) => [view.id, lists]));
    this.#edit([...parts.keys()], () => this.#events.paint(parts));
    this.#pointer.again();
  }

  /** Parts stay as the person left them until the page has followed, or has not. */
  async #edit(parts: string[], tell: () => unknown): Promise<void> {
    const count = (id: string, by: number) => {
      const edits = (this.#ahead.get(id) ?? 0) + by;
      if (edits > 0) this.#ahead.set(id, edits);
      else this.#ahead.delete(id);
    };
    for (const id of parts) count(id, 1);
    try {
      await tell();
    } finally {
      for (const id of parts) count(id, -1);
      if (!this.#gone) this.setPlates(this.#given);
    }
  }

  #hover(event: PointerEvent): void {
    const hit = this.#stage.hit(event);
    if (hit?.view !== this.#hovered) {
      this.#hovered = hit?.view;
      this.#restyle();
    }
    if (isTool(this.#mode)) this.#brush.show(event, toolAt(event, this.#mode));
    else if (this.#mode === "move") {
      this.#markCursor = this.#marks.cursor(event, hit);
      this.#areas.show(this.#markCursor ? undefined : this.#areas.at(hit), event);
    } else this.#face.show(hit, this.#mode === "lay" ? ACCENT : FACE);
    this.#point();
  }

  #unhover(): void {
    this.#hovered = undefined;
    this.#areas.clear();
    this.#brush.clear();
    this.#face.clear();
    this.#events.hint(undefined);
    this.#restyle();
  }

  #point(): void {
    const move = this.#markCursor || (this.#areas.lit ? "pointer" : "");
    this.#view.canvas.style.cursor = this.#mode === "move" ? move : "crosshair";
  }

  #restyle(): void {
    const views = [...this.#stage.parts.values()];
    const chosen = new Set(this.#wanted);
    const edged = views.every(({ ready }) => ready);
    const changed = views.filter((view) =>
      view.restyle({
        bad: this.#check.bad.has(view.id),
        chosen: chosen.has(view.id),
        hovered: view === this.#hovered,
        edged,
      }),
    );
    if (changed.length > 0) this.#view.draw();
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

/** With Option or Shift held, every brush wipes. */
const toolAt = ({ altKey, shiftKey }: MouseEvent, tool: Tool): Tool =>
  altKey || shiftKey ? "erase" : tool;
