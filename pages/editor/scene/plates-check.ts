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
  readonly #askEngine: BedSceneEvents["check"];
  readonly #show: (problems?: Problems) => void;
  /** The newest that the engine was asked about; none once that has failed. */
  #newest: CheckPlate[] | undefined;
  #towers: CheckAnswer["towers"] = new Map();
  #isFirst = true;

  /** `show` is called with every answer: with the problems when they are others than before, or the first. */
  constructor(
    stage: Stage,
    askEngine: BedSceneEvents["check"],
    show: (problems?: Problems) => void,
  ) {
    this.#stage = stage;
    this.#askEngine = askEngine;
    this.#show = show;
  }

  /** Asks again where anything that it goes by is different. Only the newest answer counts. */
  async renew(): Promise<void> {
    const plates = this.#plates();
    if (same(plates, this.#newest)) return;
    this.#newest = plates;
    let answer: CheckAnswer;
    try {
      answer = await this.#askEngine(plates);
    } catch {
      // What was last known stays.
      if (plates === this.#newest) this.#newest = undefined;
      return;
    }
    if (plates !== this.#newest) return;
    const { problems, towers } = answer;
    const isNew =
      this.#isFirst ||
      problems.size !== this.bad.size ||
      [...problems].some(([id, { reason }]) => this.bad.get(id)?.reason !== reason);
    this.#isFirst = false;
    this.bad = problems;
    this.#towers = towers;
    this.showTowers();
    this.#show(isNew ? problems : undefined);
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
    this.#newest = undefined;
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
