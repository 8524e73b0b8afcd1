import {
  type Known,
  type ListTasksResponse,
  type Task,
  TaskKind,
  TaskState,
} from "../../../protocol";
import { plural } from "../../data/formats";

interface Summary {
  inHand: number;
  running: number;
  waiting: number;
  failed: number;
  finished: number;
  /** How far all of it is; absent while nothing tells. */
  percent: number | undefined;
}

export function summarize(list: ListTasksResponse | undefined): Summary {
  const tasks = list?.tasks ?? [];
  const finished = list?.finished ?? 0;
  const count = (wanted: TaskState) => tasks.filter(({ state }) => state === wanted).length;
  const running = count(TaskState.RUNNING);
  const waiting = count(TaskState.WAITING);
  const inHand = running + waiting;
  const begun = tasks.flatMap(({ state, progress }) =>
    state === TaskState.RUNNING && progress !== undefined ? [progress] : [],
  );
  const done = begun.reduce((sum, progress) => sum + progress, finished);
  const told = inHand > 0 && (finished > 0 || begun.length > 0);
  return {
    inHand,
    running,
    waiting,
    failed: count(TaskState.FAILED),
    finished,
    percent: told ? Math.round((100 * done) / (finished + inHand)) : undefined,
  };
}

export function inHandWords({ inHand }: Summary): string {
  return `${plural(inHand, "job")} in hand`;
}

export function jobsSaid(summary: Summary): string {
  const { inHand, failed, percent } = summary;
  const parts = [
    ...(inHand > 0 ? [inHandWords(summary)] : []),
    ...(inHand > 0 && percent !== undefined ? [`${percent}% done`] : []),
    ...(failed > 0 ? [`${failed} failed`] : []),
  ];
  return `Jobs: ${parts.join(", ") || "nothing is running"}`;
}

/** What a running task does, and what a failed one could not do. */
const WORDS: Partial<Record<TaskKind, { verb: string; did: string }>> = {
  [TaskKind.SLICE]: { verb: "Slicing", did: "slice" },
  [TaskKind.READ_PART]: { verb: "Reading", did: "read" },
  [TaskKind.IMPORT_PROJECT]: { verb: "Importing", did: "import" },
  [TaskKind.EXPORT_ONSHAPE]: { verb: "Exporting from Onshape", did: "export" },
  [TaskKind.PREVIEW_FILE]: { verb: "Opening", did: "open" },
} satisfies Record<Known<TaskKind>, { verb: string; did: string }>;

export function verb(kind: TaskKind): string {
  return WORDS[kind]?.verb ?? "Working";
}

/** The second line of a task that runs or waits. */
export function taskLine({ state, detail, model }: Task): string {
  const waits = detail ? `Waits: ${detail}` : "Not started";
  return [state === TaskState.WAITING && waits, model && `for ${model}`]
    .filter(Boolean)
    .join(" · ");
}

/** Why a task failed: in the title when that stays short enough. */
export function failurePoint(task: Task, longest = 100): { title: string; details: string[] } {
  const lead = `Could not ${WORDS[task.kind]?.did ?? "finish"} ${task.name}`;
  const detail = task.detail.trim();
  if (!detail) return { title: lead, details: [] };
  const whole = `${lead}: ${detail}`;
  return whole.length <= longest
    ? { title: whole, details: [] }
    : { title: lead, details: [detail] };
}

/** What can be done about a failed task: look at its bed, or read its part again. */
export function way({
  kind,
  bedId,
  entryId,
}: Task): { bed: string } | { part: string } | undefined {
  if (bedId) return { bed: bedId };
  return kind === TaskKind.READ_PART && entryId ? { part: entryId } : undefined;
}
