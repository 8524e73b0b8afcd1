import type { ChildProcess } from "node:child_process";
import { clock, surroundings, type Timer } from "./surroundings";

const FIRST_WAIT = 1000;
const LONGEST_WAIT = 60_000;
/** A program that ran this long did not fail at its start, so the waits begin anew. */
const LONG_RUN = 60_000;
/** How long a program may take to end when told to. */
const PATIENCE = 5000;

/**
 * Keeps one program running: whenever it ends by itself it is started again, after a wait that
 * doubles as long as it ends quickly. There is never a second one beside it: after a stop, the next
 * starts only when the one before has really ended.
 */
export class KeptProgram {
  #child: ChildProcess | undefined;
  #end = Promise.resolve();
  #wanted = false;
  #stopping = false;
  #next: Timer | undefined;
  #wait = FIRST_WAIT;

  /**
   * @param launch gives none when there is nothing to start
   * @param failed told when the program could not be started
   */
  constructor(
    private readonly launch: () => ChildProcess | undefined,
    private readonly failed: (error: unknown) => void,
  ) {}

  /** Whether this is the child that runs, and not one that was told to end. */
  runs(child = this.#child): boolean {
    return child !== undefined && child === this.#child && !this.#stopping;
  }

  start(after = 0) {
    clock.clear(this.#next);
    this.#next = undefined;
    this.#wanted = true;
    if (after > 0) this.#next = clock.setTimeout(() => this.start(), after);
    else if (!this.#child) this.#launch();
  }

  /** Settles once the program has ended, by force if need be. */
  stop(): Promise<void> {
    clock.clear(this.#next);
    this.#next = undefined;
    this.#wanted = false;
    const child = this.#child;
    if (!child || this.#stopping) return this.#end;
    this.#stopping = true;
    child.stdin?.end();
    // Windows knows no asking: it would be cut off in the middle of its work.
    if (surroundings.platform !== "win32") child.kill();
    this.#end = new Promise((done) => {
      const force = clock.setTimeout(() => {
        child.kill("SIGKILL");
        done();
      }, PATIENCE);
      force.unref();
      child.once("exit", () => {
        clock.clear(force);
        done();
      });
    });
    return this.#end;
  }

  #launch() {
    const since = clock.elapsed();
    let child: ChildProcess | undefined;
    try {
      child = this.launch();
    } catch (error) {
      this.failed(error);
      this.#again(since);
      return;
    }
    if (!child) return;
    const started = child;
    this.#child = started;
    this.#stopping = false;
    started.stdin?.on("error", () => {}); // It may end before its input does.
    started.on("error", (error) => {
      // Without a process there is no exit to wait for.
      if (started.pid !== undefined) return;
      this.failed(error);
      this.#ended(since);
    });
    started.once("exit", () => this.#ended(since));
  }

  #ended(since: number) {
    const stopped = this.#stopping;
    this.#child = undefined;
    this.#stopping = false;
    if (!stopped) this.#again(since);
    else if (this.#wanted && !this.#next) this.#launch();
  }

  #again(since: number) {
    if (clock.elapsed() - since > LONG_RUN) this.#wait = FIRST_WAIT;
    this.start(this.#wait);
    this.#wait = Math.min(2 * this.#wait, LONGEST_WAIT);
  }
}
