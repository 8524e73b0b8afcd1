import { vi } from "vitest";

const SEED = Number(process.env.SEED ?? 1);

let state = SEED + 1;
export const random = (below: number) => {
  state = (state * 48271) % 2147483647;
  return state % below;
};
export const oneOf = <T>(list: readonly T[]): T | undefined => list[random(list.length)];

/** As long after a change the pages have read it. */
export const HEARD_MS = 200;

export async function pass(ms: number) {
  for (let left = ms; left > 0; left -= 50) {
    await vi.advanceTimersByTimeAsync(Math.min(left, 50));
    // The server answers in real time.
    await new Promise(setImmediate);
  }
}

/** Lets time pass until the work is done. */
export async function until(work: Promise<unknown>) {
  let isDone = false;
  const done = () => {
    isDone = true;
  };
  work.then(done, done);
  while (!isDone) await pass(100);
}

export const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
