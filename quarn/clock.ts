/**
 * Work takes its time here: a print its hours, a slice its seconds. At speed 60 an hour's work is
 * done in a minute. The time of day is never moved, since people's computers compare with it.
 */
export class Clock {
  speed: number;

  constructor(speed = 1) {
    this.speed = speed;
  }

  now(): number {
    return Date.now();
  }

  /** Comes back once work of this length is done. */
  async takes(ms: number): Promise<void> {
    let left = ms;
    // In short steps, so that a new speed holds for work already begun.
    while (left > 0) {
      const step = Math.min(250, left / this.speed);
      const began = performance.now();
      await new Promise((resolve) => setTimeout(resolve, step));
      left -= Math.max(step, performance.now() - began) * this.speed;
    }
  }
}
