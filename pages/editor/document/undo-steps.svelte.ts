import type { Bed } from "../../../protocol";
import { keep } from "../../server/compare";
import { type Change, undoing, withChange } from "./change";

const KEPT = 100;

/** Something that a person did, and can take back. */
export interface Step {
  did: Change;
}

/** Steps to take back lie in the past, those to do again in the future. */
export type Side = "past" | "future";

/** What can be taken back and done again. */
export class UndoSteps {
  past = $state.raw<Step[]>([]);
  future = $state.raw<Step[]>([]);
  /** The last one of which the server did not keep what that did. */
  #refused: { step: Step; from: Side } | undefined;

  /** The newest step took the last plate away. */
  get tookAll(): boolean {
    const did = this.past.at(-1)?.did;
    return did !== undefined && did.before.length > 0 && did.after.length === 0;
  }

  /** The next step takes the place of the oldest. */
  get isFull(): boolean {
    return this.past.length === KEPT;
  }

  add(step: Step): void {
    this.past = [...this.past, step].slice(-KEPT);
    this.future = [];
  }

  /**
   * Takes the newest step of one side to the other and gives what that does to the plates. Steps that
   * no longer change anything are passed by, and forgotten: there is nothing to do again.
   */
  travel(from: Side, plates: Bed[]): { run: (plates: Bed[]) => Bed[]; step: Step } | undefined {
    for (let step = this[from].at(-1); step; step = this[from].at(-1)) {
      const taken = step;
      const run = (now: Bed[]) => withChange(from === "past" ? undoing(taken.did) : taken.did, now);
      if (keep(plates, run(plates)) !== plates) {
        this.move(step, from);
        return { run, step };
      }
      this.drop(step);
    }
    return undefined;
  }

  /** Puts a step on top of the other side. */
  move(step: Step, from: Side): void {
    const to = from === "past" ? "future" : "past";
    this[from] = this[from].filter((other) => other !== step);
    this[to] = [...this[to].filter((other) => other !== step), step];
  }

  /**
   * The server did not keep what travelling with a step did. It is the next one still, unless it was
   * refused before: then it would stand in the way of all others. Tells whether it stays.
   */
  refused(step: Step, from: Side): boolean {
    const stays = this.#refused?.step !== step || this.#refused.from !== from;
    this.#refused = stays ? { step, from } : undefined;
    if (stays) this.move(step, from === "past" ? "future" : "past");
    else this.drop(step);
    return stays;
  }

  /** What the step did was not kept. */
  drop(step: Step): void {
    this.past = this.past.filter((other) => other !== step);
    this.future = this.future.filter((other) => other !== step);
  }
}
