/**
 * What the shell takes from the computer it runs on and a test may want to choose: the platform,
 * whether this is an installed build, and the clock behind every wait of a minute, an hour or a day.
 */
export interface Clock {
  /** The time of day, which the person and the network may set. */
  now(): number;
  /** For how long something takes, in milliseconds: it goes on evenly, but not while the computer sleeps. */
  elapsed(): number;
  setTimeout(run: () => void, ms: number): Timer;
  setInterval(run: () => void, ms: number): Timer;
  clear(timer: Timer | undefined): void;
}

export interface Timer {
  /** Lets the process end although the timer still waits. */
  unref(): void;
}

export interface Surroundings {
  platform: NodeJS.Platform;
  /** None: what the framework says. */
  packaged: boolean | undefined;
  clock: Clock;
}

const systemClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  setTimeout: (run, ms) => setTimeout(run, ms),
  setInterval: (run, ms) => setInterval(run, ms),
  clear: (timer) => clearTimeout(timer as NodeJS.Timeout | undefined),
};

/** A program that starts the shell may put its own surroundings here before the shell is loaded. */
const SURROUNDINGS = Symbol.for("quarn.surroundings");

const given = (globalThis as { [SURROUNDINGS]?: Partial<Surroundings> })[SURROUNDINGS];

/** Read at the moment of need, never copied: a driven start changes it while the shell runs. */
export const surroundings: Surroundings = Object.assign(given ?? {}, {
  platform: given?.platform ?? process.platform,
  packaged: given?.packaged,
  clock: given?.clock ?? systemClock,
});

export const clock: Clock = surroundings.clock;
