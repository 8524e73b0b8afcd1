/** More ticks than this are a grey line, not a scale. */
const MOST_TICKS = 41;

/** Where the limits cross, the lower one wins. */
export function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(value, max));
}

/** How far along its range a value lies, in percent. */
export function percentOf(value: number, min: number, max: number): number {
  return max <= min ? 0 : ((clamp(value, min, max) - min) / (max - min)) * 100;
}

/** How many ticks to draw for a range: one for each step, or none when they would not help. */
export function tickCount(min: number, max: number, step: number): number {
  if (step <= 0) return 0;
  const count = Math.round((max - min) / step) + 1;
  return count >= 2 && count <= MOST_TICKS ? count : 0;
}
