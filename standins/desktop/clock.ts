import type { Clock, Timer } from "../../shell/surroundings";

interface Waiting extends Timer {
  due: number;
  every: number | undefined;
  run: () => void;
  real: NodeJS.Timeout | undefined;
  held: boolean;
}

/** The system's clock, which can be moved on: what became due on the way runs in its order. */
export class MovableClock implements Clock {
  private ahead = 0;
  private readonly waiting = new Set<Waiting>();

  now = (): number => Date.now() + this.ahead;
  /** Waits go by this, as the system's own do. */
  elapsed = (): number => performance.now() + this.ahead;

  setTimeout = (run: () => void, ms: number): Timer => this.wait(run, ms, undefined);
  setInterval = (run: () => void, ms: number): Timer => this.wait(run, ms, Math.max(ms, 1));

  clear = (timer: Timer | undefined): void => {
    const waiting = timer as Waiting | undefined;
    if (!waiting) return;
    clearTimeout(waiting.real);
    this.waiting.delete(waiting);
  };

  private wait(run: () => void, ms: number, every: number | undefined): Timer {
    const timer: Waiting = {
      due: this.elapsed() + ms,
      every,
      run,
      real: undefined,
      held: true,
      unref() {
        this.held = false;
        this.real?.unref();
      },
    };
    this.waiting.add(timer);
    this.arm(timer);
    return timer;
  }

  private arm(timer: Waiting): void {
    clearTimeout(timer.real);
    // Node's timers hold 31 bits; a longer wait is looked at again then.
    const ms = Math.min(Math.max(timer.due - this.elapsed(), 0), 2 ** 31 - 1);
    timer.real = setTimeout(() => {
      if (timer.due > this.elapsed()) this.arm(timer);
      else this.fire(timer);
    }, ms);
    if (!timer.held) timer.real.unref();
  }

  private fire(timer: Waiting): void {
    clearTimeout(timer.real);
    if (timer.every === undefined) {
      this.waiting.delete(timer);
    } else {
      timer.due += timer.every;
      this.arm(timer);
    }
    timer.run();
  }

  async advance(ms: number): Promise<void> {
    const until = this.elapsed() + ms;
    for (;;) {
      const [next] = [...this.waiting].sort((a, b) => a.due - b.due);
      if (!next || next.due > until) break;
      this.ahead += Math.max(next.due - this.elapsed(), 0);
      this.fire(next);
      // What the timer set going may set timers of its own.
      await new Promise((done) => setImmediate(done));
    }
    this.ahead += Math.max(until - this.elapsed(), 0);
    for (const timer of this.waiting) this.arm(timer);
  }
}
