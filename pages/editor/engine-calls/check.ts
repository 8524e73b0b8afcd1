import { type CheckPlate, checkedBed } from "../../../engine/bed-records";
import type { Checked, Rectangle } from "../../../engine/records";
import { live } from "../../server/live.svelte";
import { run } from "./run";

/** Why a part cannot print as it lies. */
export interface PartProblem {
  /** Follows the part's name, as "is off the plate" does. */
  reason: string;
  /** What would help; "file" where neither place nor supports do, and "quarn" while that is away. */
  needs: "place" | "supports" | "file" | "quarn";
}

/** By part. */
export type Problems = ReadonlyMap<string, PartProblem>;

export interface CheckAnswer {
  problems: Problems;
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

/** A part whose mesh is not to be had counts as a cube of so many mm: others are checked all the same. */
const STAND_IN = { x: 10, y: 10, z: 10 };
const UNREAD = "cannot be drawn while quarn is out of reach";

async function ask(plates: CheckPlate[]): Promise<CheckAnswer> {
  const items = plates.flatMap(({ items }) => items);
  const { checked, unread } = await run(
    { op: "check", set: { beds: plates.map(checkedBed) } },
    items.map(({ mesh: key, name }) => ({ key, name, size: STAND_IN })),
  );
  const { problems = {}, unfit = [], loose = {}, towers = {} }: Checked = checked;
  const found = new Map<string, PartProblem>();
  for (const { id, mesh, supported } of items) {
    const why = unread.get(mesh);
    const reason = problems[id];
    const bare = supported ? undefined : loose[id];
    if (why && !live.connected) found.set(id, { reason: UNREAD, needs: "quarn" });
    else if (why) found.set(id, { reason: `is missing its file: ${why}`, needs: "file" });
    else if (reason) found.set(id, { reason, needs: unfit.includes(id) ? "file" : "place" });
    else if (bare) found.set(id, { reason: bare, needs: "supports" });
  }
  return { problems: found, towers: new Map(Object.entries(towers)) };
}
