/** Why a file cannot be read, in words that follow "it could not be read: ". */
export class Unreadable extends Error {}

/** More triangles than these can neither be drawn nor printed here. */
const MOST_TRIANGLES = 10_000_000;

/** To be asked before room is made for so many. */
export function checkTriangles(count: number): void {
  if (count > MOST_TRIANGLES) throw new Unreadable("it holds too many triangles");
}
