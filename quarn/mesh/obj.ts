import type { Soup } from "./soup";
import { Unreadable } from "./unreadable";

/** Faces of more than three corners are cut into a fan. */
export function readObj(bytes: Uint8Array): Soup {
  const points: number[] = [];
  let lastUsed = -1;
  const out: number[] = [];
  let words: string[] = [];
  for (const line of new TextDecoder().decode(bytes).split(/\r?\n/)) {
    words = line.trim().split(/\s+/);
    if (words[0] === "v") {
      points.push(Number(words[1]), Number(words[2]), Number(words[3]));
    } else if (words[0] === "f") {
      const corners = words.slice(1).map((word) => {
        const number = Number.parseInt(word, 10);
        // Numbers count from 1; negative ones count back from the last point read.
        return (number < 0 ? points.length / 3 + number : number - 1) * 3;
      });
      lastUsed = Math.max(lastUsed, ...corners);
      for (let i = 2; i < corners.length; i++) {
        for (const at of [corners[0], corners[i - 1], corners[i]] as number[]) {
          out.push(points[at] ?? NaN, points[at + 1] ?? NaN, points[at + 2] ?? NaN);
        }
      }
    }
  }
  // Nothing marks its end. One that ends within a line, and whose last point no face has, was cut off.
  const isWithinLine = words[0] !== "";
  if (isWithinLine && out.length > 0 && lastUsed + 3 < points.length)
    throw new Unreadable("the file is cut short");
  return new Float32Array(out);
}
