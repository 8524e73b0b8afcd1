import { randomBytes } from "node:crypto";
import { clone, create, equals, type MessageInitShape } from "@bufbuild/protobuf";
import { type Task, TaskSchema, TaskState, Topic } from "../../protocol";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { sentenceOf } from "../refusals";

/** How often a running task tells how far it is. */
const TELL_MS = 1000;

const FAILED_KEPT = 20;

/** One task under way. */
export interface Work {
  /** Comes back once work of this length is done, which moves the task's progress on. */
  takes(ms: number): Promise<void>;
}

/**
 * The work in the background. What is answered changes only when it is told, so that pages that
 * read again on each change come to rest.
 */
class Tasks {
  readonly #quarn: Quarn;
  #tasks = new Map<string, Task>();
  #finished = 0;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
  }

  list(): Task[] {
    return [...this.#tasks.values()];
  }

  /** How many finished since there was last nothing to do. */
  get finished(): number {
    return this.#finished;
  }

  put(init: MessageInitShape<typeof TaskSchema>): Task {
    const task = create(TaskSchema, init);
    task.id ||= randomBytes(6).toString("hex");
    task.state ||= TaskState.RUNNING;
    const was = this.#tasks.get(task.id);
    if (was && equals(TaskSchema, was, task)) return was;
    this.#tasks.set(task.id, task);
    this.#tell();
    return task;
  }

  drop(which: (task: Task) => boolean): void {
    const before = this.#tasks.size;
    for (const task of this.list()) if (which(task)) this.#tasks.delete(task.id);
    if (this.#tasks.size !== before) this.#tell();
  }

  /** Runs `work` as a task. A task that failed stays in the list when `keep` says so. */
  async run<T>(
    init: MessageInitShape<typeof TaskSchema>,
    work: (task: Work) => Promise<T>,
    keep = false,
  ): Promise<T> {
    const { id } = this.put({ ...init, state: TaskState.RUNNING });
    const expected = Number(init.expectedMs ?? 0);
    // By a clock that nobody sets.
    const began = performance.now();
    const tell = () => {
      const task = this.#tasks.get(id);
      if (!task) return;
      const elapsed = Math.round(performance.now() - began);
      const now = clone(TaskSchema, task);
      now.elapsedMs = BigInt(elapsed);
      if (expected > 0) now.progress = Math.min(0.95, elapsed / expected);
      this.put(now);
    };
    const timer = setInterval(tell, TELL_MS);
    try {
      const result = await work({ takes: (ms) => this.#quarn.clock.takes(ms) });
      this.#finished += 1;
      this.#end(id);
      return result;
    } catch (error) {
      const task = this.#tasks.get(id);
      if (keep && task) {
        const detail = sentenceOf(error);
        this.put({ ...task, state: TaskState.FAILED, progress: undefined, detail });
        this.#forgetOldFailures();
      } else this.#end(id);
      throw error;
    } finally {
      clearInterval(timer);
    }
  }

  #end(id: string): void {
    this.#tasks.delete(id);
    if (this.list().every(({ state }) => state === TaskState.FAILED)) this.#finished = 0;
    this.#tell();
  }

  #forgetOldFailures(): void {
    const failed = this.list().filter(({ state }) => state === TaskState.FAILED);
    for (const { id } of failed.slice(0, -FAILED_KEPT)) this.#tasks.delete(id);
  }

  #tell(): void {
    this.#quarn.changes.tell(Topic.TASKS);
    this.#quarn.changes.send();
  }
}

export const tasksOf = once((quarn) => new Tasks(quarn));
