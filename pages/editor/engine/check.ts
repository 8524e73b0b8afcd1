import { type CheckPlate, checkedBed } from "../../../engine/bed-records";
import type { Checked, Rectangle } from "../../../engine/records";
import { run } from "./run";

export interface CheckAnswer {
  /** By part: why it cannot print where it is, such as "is off the plate". */
  problems: Map<string, string>;
  /** By plate: where its prime tower goes. */
  towers: Map<string, Rectangle>;
}

interface Asked {
  plates: CheckPlate[];
  answer: Promise<CheckAnswer>;
}

/** By the plates a view shows: its newest check that has not gone out. */
const next = new Map<string, Asked>();
let last: Promise<unknown> = Promise.resolve();

/**
 * Says what cannot print where it now is. A drag asks at every move of the pointer: only one check
 * is out at a time and the newest waits, so that a layout after the drag need not. A call that was
 * overtaken while it waited gets the newest answer.
 */
export function check(plates: CheckPlate[]): Promise<CheckAnswer> {
  const view = plates.map(({ id }) => id).join();
  const waiting = next.get(view);
  if (waiting) {
    waiting.plates = plates;
    return waiting.answer;
  }
  const asked: Asked = {
    plates,
    answer: last.then(() => {
      next.delete(view);
      return ask(asked.plates);
    }),
  };
  next.set(view, asked);
  last = asked.answer.catch(() => {});
  return asked.answer;
}

async function ask(plates: CheckPlate[]): Promise<CheckAnswer> {
  const keys = plates.flatMap(({ items }) => items.map(({ mesh }) => mesh));
  const { checked } = await run({ op: "check", set: { beds: plates.map(checkedBed) } }, keys);
  const { problems = {}, towers = {} }: Checked = checked;
  return {
    problems: new Map(Object.entries(problems)),
    towers: new Map(Object.entries(towers)),
  };
}
