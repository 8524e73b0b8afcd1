import type { PartView } from "./part-view";
import type { PlatesCheck } from "./plates-check";
import type { BedSceneEvents, Paint, PlaceChange } from "./records";
import type { Stage } from "./stage";

/**
 * What a person does to parts. It shows at once, and stays as it is until the page has followed: that
 * may take a while, and something else of the page may change meanwhile.
 */
export class SceneEdits {
  /** Has the parts stand as the page has them, which may be where they were before. */
  readonly putBack: () => void;
  readonly check: PlatesCheck;
  readonly #stage: Stage;
  readonly #events: BedSceneEvents;
  /** By part: so many of its edits the page has not followed yet. */
  readonly #ahead = new Map<string, number>();

  constructor(stage: Stage, check: PlatesCheck, events: BedSceneEvents, putBack: () => void) {
    this.#stage = stage;
    this.check = check;
    this.#events = events;
    this.putBack = putBack;
  }

  isAhead(part: string): boolean {
    return this.#ahead.has(part);
  }

  move(places: PlaceChange[]): void {
    if (places.length === 0) return;
    for (const { id, plate: _, ...place } of places) {
      const view = this.#stage.parts.get(id);
      if (view) this.#stage.put(view, place);
    }
    void this.check.renew();
    void this.#keep(
      places.map(({ id }) => id),
      this.#events.change(places),
    );
  }

  paint(paint: ReadonlyMap<PartView, Paint>): void {
    if (paint.size === 0) {
      this.putBack();
      return;
    }
    for (const [view, lists] of paint) this.#stage.paint(view, lists);
    const parts = new Map(
      [...paint].map(([view, lists]) => [view.id, { ...lists, mesh: view.worn }]),
    );
    void this.#keep([...parts.keys()], this.#events.paint(parts));
  }

  /** Keeps parts as they are until the page has done the edit. */
  async #keep(parts: string[], edit: unknown): Promise<void> {
    for (const id of parts) this.#count(id, 1);
    try {
      await edit;
    } finally {
      for (const id of parts) this.#count(id, -1);
      this.putBack();
    }
  }

  #count(part: string, by: number): void {
    const edits = (this.#ahead.get(part) ?? 0) + by;
    if (edits > 0) this.#ahead.set(part, edits);
    else this.#ahead.delete(part);
  }
}
