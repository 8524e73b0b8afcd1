/*
 * Turns one press of the pointer into new lists of added and removed triangles. The press and each
 * move look for parts under the brush and strike them into sets kept per part for the length of
 * the stroke, which are drawn at once. Only the end of the stroke hands the result to the edits,
 * all parts together; cancelling draws the lists from before the stroke again.
 */
import { type Brush, paintingOf } from "./brush";
import { ordered, type Painting, strike, type Tool } from "./brushes";
import type { PartView } from "./part-view";
import type { Press } from "./pointer";
import type { Paint } from "./records";
import type { SceneEdits } from "./scene-edits";
import type { Hit, Stage } from "./stage";

/** Under the brush, supports are estimated again this often. */
const ESTIMATE_EVERY_MS = 150;
/** A quick stroke is painted at points no further apart than this, in px, but at no more than so many. */
const STEP_PX = 8;
const MOST_STEPS = 12;

interface Touched extends Painting {
  was: Paint;
}

/** One stroke of a brush, over one part or several. Its tool stays what it was at the press. */
export class Stroke implements Press {
  readonly takes = true;
  readonly #stage: Stage;
  readonly #edits: SceneEdits;
  readonly #brush: Brush;
  readonly #tool: Tool;
  readonly #touched = new Map<PartView, Touched>();
  #estimated = 0;
  #last: { clientX: number; clientY: number };

  constructor(
    stage: Stage,
    edits: SceneEdits,
    brush: Brush,
    tool: Tool,
    event: PointerEvent,
    hit: Hit,
  ) {
    this.#stage = stage;
    this.#edits = edits;
    this.#brush = brush;
    this.#tool = tool;
    this.#last = event;
    brush.clear();
    this.#dab([hit]);
  }

  holds(part: string): boolean {
    const view = this.#stage.parts.get(part);
    return view !== undefined && this.#touched.has(view);
  }

  move(event: PointerEvent): void {
    const { clientX: x, clientY: y } = this.#last;
    const [dx, dy] = [event.clientX - x, event.clientY - y];
    // A move of 20 px makes 3 steps, and one of 200 px would make 25 but is held to 12, about 17
    // px apart. At least one step is taken, so the divisions below never divide by zero.
    const steps = Math.min(MOST_STEPS, Math.max(1, Math.ceil(Math.hypot(dx, dy) / STEP_PX)));
    this.#last = event;
    const hits: Hit[] = [];
    for (let step = 1; step <= steps; step++) {
      const at = { clientX: x + (dx * step) / steps, clientY: y + (dy * step) / steps };
      // The brush is given the stroke's own sets where there are some, as the lists in the part's
      // shape lag behind them between two estimates.
      const hit = this.#brush.hit(
        at,
        this.#tool,
        (view) => this.#touched.get(view) ?? paintingOf(view),
      );
      if (hit) hits.push(hit);
      if (step === steps) this.#brush.ring(hit);
    }
    this.#dab(hits);
  }

  end(): void {
    const changed = new Map<PartView, Paint>();
    for (const [view, touched] of this.#touched) {
      // A part may have gone, or been made anew under the same id, while the stroke went on.
      if (this.#stage.parts.get(view.id) !== view) continue;
      const paint = paintOf(touched);
      this.#stage.paint(view, paint);
      // Compared with the copy from before the stroke, since the part's shape already holds the
      // new lists. If nothing changed, the edits get an empty map and just put the parts back.
      if (!same(paint.added, touched.was.added) || !same(paint.removed, touched.was.removed))
        changed.set(view, paint);
    }
    this.#edits.paint(changed);
  }

  cancel(): void {
    for (const [view, { was }] of this.#touched)
      if (this.#stage.parts.get(view.id) === view) this.#stage.paint(view, was);
    this.#edits.putBack();
  }

  #dab(hits: Hit[]): void {
    // All hits are struck before anything is drawn, so a part hit at several steps is drawn once
    // per move.
    const dabbed = new Map<PartView, Touched>();
    for (const { view, point } of hits) {
      const { lying } = view;
      if (!lying) continue;
      const touched = this.#touch(view);
      strike(this.#tool, this.#brush.reached(view, point), view.marks.needs(lying), touched);
      dabbed.set(view, touched);
    }
    const now = performance.now();
    const isDue = now - this.#estimated > ESTIMATE_EVERY_MS;
    if (isDue) this.#estimated = now;
    for (const [view, touched] of dabbed) {
      if (isDue) this.#stage.paint(view, paintOf(touched));
      else view.marks.showPaint(view.part, paintOf(touched));
    }
    this.#stage.view.draw();
  }

  #touch(view: PartView): Touched {
    const known = this.#touched.get(view);
    if (known) return known;
    const { added, removed } = view.shape;
    const was = { added: [...added], removed: [...removed] };
    const touched = { added: new Set(added), removed: new Set(removed), was };
    this.#touched.set(view, touched);
    return touched;
  }
}

const paintOf = ({ added, removed }: Painting): Paint => ({
  added: ordered(added),
  removed: ordered(removed),
});

/**
 * Goes place by place: the same triangles in another order count as a change.
 */
const same = (a: readonly number[], b: readonly number[]) =>
  a.length === b.length && a.every((triangle, i) => triangle === b[i]);
