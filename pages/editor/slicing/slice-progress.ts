import { type Bed, SliceState, type Task, TaskKind, TaskState } from "../../../protocol";
import { isEmpty } from "../../beds/bed-words";

/** How far one slice is. */
export interface SliceFill {
  /** From 0 to 1; none when it cannot be told. */
  fraction: number | undefined;
  /** So far, in ms. */
  took: number;
  /** As such slices take, in ms; 0 when that is not known. */
  usual: number;
}

export interface SliceBarState {
  /** The printer models that are sliced for; may be empty. */
  models: string;
  now: SliceFill | undefined;
  /** The slice of the bed as it was before its last change. */
  finishing: SliceFill | undefined;
  /** The bed as it is now is yet to be sliced. */
  next: boolean;
}

/** So much longer than usual, as a share of it, a slice may take before time tells nothing. */
const PAST = 1;
/** As far as time alone fills the bar. */
const NEARLY = 0.95;

/** `late` is how long ago the task was read, in ms. */
function fillOf({ progress, elapsedMs, expectedMs }: Task, late: number): SliceFill {
  const took = Number(elapsedMs) + Math.max(0, late);
  const usual = Number(expectedMs);
  let fraction: number | undefined;
  if (progress !== undefined) fraction = Math.min(Math.max(progress, 0), 1);
  else if (took < usual * (1 + PAST)) fraction = Math.min(took / usual, NEARLY);
  return { fraction, took, usual };
}

/** What there is to say of a bed's slicing, if anything. */
export function barFor(bed: Bed, tasks: readonly Task[], late: number): SliceBarState | undefined {
  if (isEmpty(bed)) return undefined;
  const slices = tasks.filter(
    ({ kind, bedId, state }) =>
      kind === TaskKind.SLICE && bedId === bed.id && state !== TaskState.FAILED,
  );
  const models = [...new Set(slices.map(({ model }) => model))].filter(Boolean).join(", ");
  const fill = (task: Task | undefined) => task && fillOf(task, late);
  const runs = ({ state }: Task) => state === TaskState.RUNNING;
  if (bed.stale) {
    const going = slices.find((task) => runs(task) && task.id !== bed.sliceId);
    const finishing = slices.find((task) => runs(task) && task.id === bed.sliceId);
    return { models, now: fill(going), finishing: fill(finishing), next: !going };
  }
  const bar = { models, finishing: undefined, next: false };
  if (slices.length > 0) return { ...bar, now: fill(slices.find(runs) ?? slices[0]) };
  const isDue = bed.sliceState === SliceState.PENDING || bed.sliceState === SliceState.SLICING;
  return isDue ? { ...bar, now: { fraction: undefined, took: 0, usual: 0 } } : undefined;
}

/** What the bar says at its left and at its right. */
export function barWords({ models, now, finishing, next }: SliceBarState): [string, string] {
  const forModels = models && ` for ${models}`;
  if (finishing) return [`Finishing the last slice${forModels}`, "Your change: slicing again next"];
  if (next) return [`Your change: slicing${forModels} next`, ""];
  return [`Slicing${forModels}`, now ? timeWords(now) : ""];
}

function timeWords({ fraction, took, usual }: SliceFill): string {
  if (usual <= 0) return seconds(took);
  if (fraction === undefined) return `${seconds(took)}, longer than usual`;
  return `${seconds(took)} of about ${seconds(usual)}`;
}

const seconds = (ms: number) => `${Math.max(1, Math.round(ms / 1000))} s`;
