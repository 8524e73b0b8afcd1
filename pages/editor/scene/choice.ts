import type { PartView } from "./part-view";
import type { PlatesCheck } from "./plates-check";
import type { BedSceneEvents } from "./records";
import type { Stage } from "./stage";

/** Which parts are chosen and which one is under the pointer, and how all of them look for it. */
export class Choice {
  readonly #stage: Stage;
  readonly #check: PlatesCheck;
  readonly #events: BedSceneEvents;
  /** Drawn or not yet. */
  #wanted: readonly string[] = [];
  #hovered: PartView | undefined;

  constructor(stage: Stage, check: PlatesCheck, events: BedSceneEvents) {
    this.#stage = stage;
    this.#check = check;
    this.#events = events;
  }

  get parts(): string[] {
    return this.views.map(({ id }) => id);
  }

  get views(): PartView[] {
    return this.#wanted.flatMap((id) => this.#stage.parts.get(id) ?? []);
  }

  /** As the page has it. */
  set(parts: readonly string[]): void {
    this.#wanted = parts;
    this.restyle();
  }

  /** As the person chooses them here. */
  choose(parts: string[]): void {
    this.set(parts);
    this.#events.select(parts);
  }

  hover(view: PartView | undefined): void {
    if (view === this.#hovered) return;
    this.#hovered = view;
    this.restyle();
  }

  restyle(): void {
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
    if (changed.length > 0) this.#stage.view.draw();
  }
}
