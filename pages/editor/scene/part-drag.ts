import { Box3, Plane, Vector3 } from "three";
import { round, UP } from "../../../geometry/turns";
import type { PartView } from "./part-view";
import { placeOf } from "./placing";
import type { Press } from "./pointer";
import type { SceneEdits } from "./scene-edits";
import type { Hit, Stage } from "./stage";

/** So far beside the plates a part can be dragged, in mm: towards the horizon, a pixel is miles. */
const BESIDE = 100;

interface PartDragEvents {
  /** It did not become a drag. */
  clicked: () => void;
  /** The parts were let go over the plates. */
  landed: () => void;
}

/** A press on a part, which takes the chosen parts with it once it is a drag. */
export class PartDrag implements Press {
  readonly takes = true;
  readonly #stage: Stage;
  readonly #edits: SceneEdits;
  readonly #events: PartDragEvents;
  readonly #from: Vector3;
  /** Dragged parts slide level, at the height at which they are held. */
  readonly #plane: Plane;
  /** Where each part's low corner was in the view. */
  readonly #starts: Map<PartView, { x: number; y: number }>;
  #moved = false;

  constructor(
    stage: Stage,
    edits: SceneEdits,
    { point }: Hit,
    parts: PartView[],
    events: PartDragEvents,
  ) {
    this.#stage = stage;
    this.#edits = edits;
    this.#events = events;
    this.#from = point;
    this.#plane = new Plane().setFromNormalAndCoplanarPoint(UP, point);
    this.#starts = new Map(
      parts.map((view) => {
        const { at } = view.slot;
        return [view, { x: at.x + view.shape.x, y: at.y + view.shape.y }];
      }),
    );
  }

  holds(part: string): boolean {
    const view = this.#stage.parts.get(part);
    return this.#moved && view !== undefined && this.#starts.has(view);
  }

  move(event: PointerEvent): void {
    const at = this.#stage.view.ray(event).intersectPlane(this.#plane, new Vector3());
    if (!at) return;
    if (!this.#moved) {
      this.#moved = true;
      // They show the parts where they were.
      this.#stage.supports.hideSlices(true);
    }
    const { min, max } = this.#reach;
    const { x, y } = at.clamp(min, max).sub(this.#from);
    for (const view of this.#present) {
      const start = this.#starts.get(view);
      if (start) this.#stage.carry(view, start.x + x, start.y + y);
    }
    this.#stage.view.draw();
    void this.#edits.check.renew();
  }

  end(event: PointerEvent, clicked: boolean): void {
    if (clicked) this.#events.clicked();
    if (!this.#moved) return;
    // Nobody sees where it would lie.
    if (!isOver(this.#stage.view.canvas, event)) {
      this.cancel();
      return;
    }
    this.#stage.supports.hideSlices(false);
    const parts = this.#present;
    for (const view of parts) view.stand(round(view.shape.x), round(view.shape.y));
    this.#edits.move(parts.map(placeOf));
    this.#events.landed();
  }

  cancel(): void {
    if (!this.#moved) return;
    this.#stage.supports.hideSlices(false);
    this.#edits.putBack();
  }

  /** Plates may come, and move the others, while a part is dragged. */
  get #reach(): Box3 {
    const reach = new Box3();
    for (const { at, shape } of this.#stage.slots) {
      reach.expandByPoint(new Vector3(at.x, at.y, 0));
      reach.expandByPoint(new Vector3(at.x + shape.width, at.y + shape.depth, 0));
    }
    return reach.expandByScalar(BESIDE).expandByPoint(this.#from);
  }

  /** Parts may leave the bed while they are dragged. */
  get #present(): PartView[] {
    return [...this.#starts.keys()].filter((view) => this.#stage.parts.get(view.id) === view);
  }
}

function isOver(element: Element, { clientX: x, clientY: y }: PointerEvent): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
}
