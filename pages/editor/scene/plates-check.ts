import type { CheckPlate } from "../../../engine/bed-records";
import { same } from "../../server/compare";
import type { CheckAnswer, Problems } from "../engine-calls/check";
import { plateToCheck } from "./plate-to-check";
import type { BedSceneEvents } from "./records";
import type { Stage } from "./stage";

/** The height of a tower that stands by itself, in mm. */
const LEAST_TOWER = 10;

/** What the engine says of the parts as they stand now: which cannot print, and where towers go. */
export class PlatesCheck {
  bad: Problems = new Map();
  readonly #stage: Stage;
  readonly #ask: BedSceneEvents["check"];
  /** Told of every answer; with the problems when they are others than before, or the first. */
  readonly #told: (problems?: Problems) => void;
  /** What it was last asked about; none once that has failed. */
  #asked: CheckPlate[] | undefined;
  #towers: CheckAnswer["towers"] = new Map();
  #isFirst = true;

  constructor(stage: Stage, ask: BedSceneEvents["check"], told: (problems?: Problems) => void) {
    this.#stage = stage;
    this.#ask = ask;
    this.#told = told;
  }

  /** Asks again where anything that it goes by is different. Only the newest answer counts. */
  async ask(): Promise<void> {
    const plates = this.#plates();
    if (same(plates, this.#asked)) return;
    this.#asked = plates;
    let answer: CheckAnswer;
    try {
      answer = await this.#ask(plates);
    } catch {
      // What was last known stays.
      if (plates === this.#asked) this.#asked = undefined;
      return;
    }
    if (plates !== this.#asked) return;
    const { problems, towers } = answer;
    const isNew =
      this.#isFirst ||
      problems.size !== this.bad.size ||
      [...problems].some(([id, { reason }]) => this.bad.get(id)?.reason !== reason);
    this.#isFirst = false;
    this.bad = problems;
    this.#towers = towers;
    this.showTowers();
    this.#told(isNew ? problems : undefined);
  }

  showTowers(): void {
    const { slots, view } = this.#stage;
    for (const slot of slots) {
      const heights = this.#stage.on(slot).map(({ footprint }) => footprint.height);
      const tall = Math.max(LEAST_TOWER, ...heights);
      if (slot.showTower(this.#towers.get(slot.id), tall)) view.draw();
    }
  }

  forget(): void {
    this.#asked = undefined;
  }

  #plates(): CheckPlate[] {
    // A part that is still being read is asked about once it has been, or does not come for long.
    return this.#stage.slots.map((slot) => {
      const there = this.#stage.on(slot).filter(({ part, lost }) => part || lost);
      return plateToCheck(
        slot.id,
        slot.shape,
        there.map(({ shape }) => shape),
      );
    });
  }
}
