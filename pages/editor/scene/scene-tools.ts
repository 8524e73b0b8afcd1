import { DOUBLE_MS } from "../../kit/presses";
import { Brush } from "./brush";
import { isTool, type Tool } from "./brushes";
import type { Choice } from "./choice";
import { FaceLight } from "./face-light";
import { MarkTool } from "./marks/mark-tool";
import { PartDrag } from "./part-drag";
import { laidOnFace } from "./placing";
import { type Press, ScenePointer } from "./pointer";
import type { BedSceneEvents, Mode, Triple } from "./records";
import type { SceneEdits } from "./scene-edits";
import type { Hit, Stage } from "./stage";
import { Stroke } from "./stroke";
import { clicked, SupportAreas } from "./support-areas";

const FACE = 0xffa21a;
const ACCENT = 0x0a84ff;

/** What the pointer does to the parts, by the tool in hand. */
export class SceneTools {
  readonly brush: Brush;
  readonly marks: MarkTool;
  readonly pointer: ScenePointer;
  readonly #stage: Stage;
  readonly #choice: Choice;
  readonly #edits: SceneEdits;
  readonly #events: BedSceneEvents;
  readonly #areas: SupportAreas;
  readonly #face: FaceLight;
  #mode: Mode = "move";
  #markCursor = "";
  /** The part that was last laid on a face, and when. */
  #laid = { id: "", at: 0 };

  constructor(stage: Stage, choice: Choice, edits: SceneEdits, events: BedSceneEvents) {
    this.#stage = stage;
    this.#choice = choice;
    this.#edits = edits;
    this.#events = events;
    this.#areas = new SupportAreas(stage, events.hint);
    this.#face = new FaceLight(stage);
    this.brush = new Brush(stage, events.hint);
    this.marks = new MarkTool(stage, {
      place: events.mark,
      live: events.marking,
      editing: events.editingMark,
    });
    this.pointer = new ScenePointer(stage.view, {
      press: (event) => this.#press(event),
      hover: (event) => this.#hover(event),
      leave: () => {
        this.#choice.hover(undefined);
        this.#putOut();
      },
    });
  }

  get mode(): Mode {
    return this.#mode;
  }

  take(mode: Mode): void {
    this.#mode = mode;
    this.#putOut();
    this.#stage.showPainting(isTool(mode));
    this.#point();
    this.pointer.again();
  }

  /** The plates were given anew. */
  tidy(): void {
    this.marks.refresh();
    this.#areas.tidy();
    this.pointer.again();
  }

  showOverhangs(on: boolean): void {
    this.#areas.clear();
    this.#stage.showOverhangs(on);
    this.pointer.again();
  }

  dispose(): void {
    this.pointer.dispose();
    this.#areas.clear();
    this.#face.clear();
    this.brush.dispose();
    this.marks.dispose();
  }

  #press(event: PointerEvent): Press | undefined {
    if (isTool(this.#mode)) return this.#paint(event, toolAt(event, this.#mode));
    const hit = this.#stage.hit(event);
    if (this.#mode === "move") return this.#grab(event, hit);
    if (!hit) return undefined;
    const lay = () => this.#layOn(hit, event.timeStamp);
    const act = this.#mode === "lay" ? lay : () => this.#markOn(hit);
    // A drag from there turns the view, to look for another face.
    return { takes: false, end: (_, isClick) => isClick && act() };
  }

  #grab(event: PointerEvent, hit: Hit | undefined): Press | undefined {
    if (hit && this.#stage.view.controls.claims(event)) return undefined;
    const adds = event.shiftKey || event.metaKey || event.ctrlKey;
    if (adds) this.marks.edit(undefined, true);
    const mark = adds ? undefined : this.marks.press(event, hit);
    if (mark) {
      // A part may be all but covered by its mark, and is chosen all the same.
      this.#events.plate(mark.view.plate);
      this.#choice.choose([mark.view.id]);
      this.#markCursor = this.marks.cursor(event, hit);
      this.#point();
      return mark;
    }
    if (!hit) {
      const plate = this.#stage.slotUnder(event)?.id;
      const click = () => {
        if (plate) this.#events.plate(plate);
        if (!adds) this.#choice.choose([]);
      };
      // A drag from there turns the view, and leaves open what is open.
      return { takes: false, end: (_, isClick) => isClick && click() };
    }

    const { view } = hit;
    const chosen = this.#choice.parts;
    if (adds && chosen.includes(view.id)) {
      this.#choice.choose(chosen.filter((id) => id !== view.id));
      return undefined;
    }
    this.#events.plate(view.plate);
    // Also told when it was chosen: it is in use now.
    if (chosen.includes(view.id)) this.#choice.choose(chosen);
    else this.#choice.choose([...(adds ? chosen : []), view.id]);
    const area = adds ? undefined : this.#areas.at(hit);
    return new PartDrag(this.#stage, this.#edits, hit, this.#choice.views, {
      clicked: () => {
        // Pressed among others that are chosen, it takes them along only as it is dragged.
        if (!adds) this.#choice.choose([view.id]);
        if (area) this.#edits.paint(new Map([[area.view, clicked(area)]]));
      },
      // What is done next is mostly for where it lies now.
      landed: () => this.#events.plate(view.plate),
    });
  }

  #paint(event: PointerEvent, tool: Tool): Press | undefined {
    const hit = this.brush.hit(event, tool);
    if (!hit) return undefined;
    this.#events.hint(undefined);
    return new Stroke(this.#stage, this.#edits, this.brush, tool, event, hit);
  }

  #layOn({ view, triangle }: Hit, at: number): void {
    const place = laidOnFace(view, triangle);
    // The second press of a double click is on the face that the first one brought there.
    if (!place || (view.id === this.#laid.id && at - this.#laid.at < DOUBLE_MS)) return;
    this.#laid = { id: view.id, at };
    this.#edits.move([place]);
  }

  /** While parts are chosen, only their faces count. */
  #markOn({ view, point, triangle }: Hit): void {
    const chosen = this.#choice.parts;
    if (!view.part || triangle < 0 || (chosen.length > 0 && !chosen.includes(view.id))) return;
    if (chosen.length === 0) this.#choice.choose([view.id]);
    const normal = view.part.normals.subarray(3 * triangle, 3 * triangle + 3);
    const own = view.mesh.worldToLocal(point.clone());
    this.#events.markOn(view.id, own.toArray(), Array.from(normal) as Triple);
  }

  #hover(event: PointerEvent): void {
    const hit = this.#stage.hit(event);
    this.#choice.hover(hit?.view);
    if (isTool(this.#mode)) this.brush.show(event, toolAt(event, this.#mode));
    else if (this.#mode === "move") {
      this.#markCursor = this.marks.cursor(event, hit);
      this.#areas.show(this.#markCursor ? undefined : this.#areas.at(hit), event);
    } else this.#face.show(hit, this.#mode === "lay" ? ACCENT : FACE);
    this.#point();
  }

  /** Puts away all that is lit under the pointer. */
  #putOut(): void {
    this.#areas.clear();
    this.brush.clear();
    this.#face.clear();
    this.#events.hint(undefined);
  }

  #point(): void {
    const move = this.#markCursor || (this.#areas.lit ? "pointer" : "");
    this.#stage.view.canvas.style.cursor = this.#mode === "move" ? move : "crosshair";
  }
}

/** With Option or Shift held, every brush wipes. */
const toolAt = ({ altKey, shiftKey }: MouseEvent, tool: Tool): Tool =>
  altKey || shiftKey ? "erase" : tool;
