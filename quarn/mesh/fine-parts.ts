import type { DemoPart } from "./demo-parts";
import { bent, part, spun } from "./shapes";
import type { Soup } from "./soup";

/** In mm: a strip of mountains, and how far apart its points are. */
const SIDE = 160;
const STEP = 0.48;
const FLOOR = 3;

function heightAt(x: number, y: number): number {
  const river = Math.abs(y - 80 - 22 * Math.sin(x / 26)) / 34;
  const ridges =
    Math.abs(Math.sin(x / 17 + y / 29)) * 9 +
    Math.abs(Math.sin(x / 7.1 - y / 5.3)) * 3 +
    Math.abs(Math.cos(x / 2.9 + Math.sin(y / 3.7))) * 0.8;
  return FLOOR + 1 + Math.min(1, river * river) * (6 + ridges);
}

/** A valley as surveyors have it: a point each half millimetre. */
function valley(): Soup {
  const count = Math.round(SIDE / STEP);
  const at = (i: number, j: number, z?: number) => {
    const [x, y] = [i * STEP, j * STEP];
    return [x, y, z ?? heightAt(x, y)];
  };
  const corners: number[] = [];
  for (let i = 0; i < count; i++) {
    for (let j = 0; j < count; j++) {
      const [a, b, c, d] = [at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1)];
      corners.push(...a, ...b, ...c, ...a, ...c, ...d);
    }
  }
  // Once around: the walls, and the ground from its middle out.
  const rim = [0, 1, 2, 3].flatMap((side) =>
    Array.from(
      { length: count },
      (_, k) =>
        [
          [k, 0] as const,
          [count, k] as const,
          [count - k, count] as const,
          [0, count - k] as const,
        ][side],
    ),
  ) as (readonly [number, number])[];
  const middle = [SIDE / 2, SIDE / 2, 0];
  rim.forEach(([i, j], k) => {
    const [m, n] = rim[(k + 1) % rim.length] as readonly [number, number];
    const [a, b, c, d] = [at(i, j, 0), at(m, n, 0), at(m, n), at(i, j)];
    corners.push(...a, ...b, ...c, ...a, ...c, ...d, ...b, ...a, ...middle);
  });
  return new Float32Array(corners);
}

/** A bowl with ripples all over. */
function bowl(): Soup {
  const outside = Array.from({ length: 121 }, (_, i) => {
    const t = i / 120;
    return [22 + 38 * Math.sin(t * 1.35), t * 46] as const;
  });
  const inside = outside
    .map(([r, z]) => [r - 2.4, z] as const)
    .filter(([, z]) => z > 2.6)
    .reverse();
  const whole = spun([[0, 0], ...outside, ...inside, [0, 2.4]], 640);
  return part(
    bent(whole, (x, y, z) => {
      const ripple = 1 + 0.012 * Math.sin(48 * Math.atan2(y, x)) * Math.sin(z * 1.1);
      return [x * ripple, y * ripple];
    }),
  );
}

/** Parts of hundreds of thousands of triangles. */
export const FINE_PARTS: readonly DemoPart[] = [
  { key: "valley", name: "Valley relief.stl", shape: valley },
  { key: "bowl", name: "Rippled bowl.stl", shape: bowl },
];
