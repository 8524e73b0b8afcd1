/** Two numbers in millimetres from the plate's front left corner, as "10x20" or "10,20". */
const CORNER = /^\s*(-?\d+(?:\.\d+)?)\s*[x,]\s*(-?\d+(?:\.\d+)?)\s*$/;

export type Point = [x: number, y: number];

/** Reads typed corners, written "XxY" or as bare numbers, X then Y. */
export function parseCorners(text: string): { corners: string[]; error: string } {
  const refused = (error: string) => ({ corners: [], error });
  let pieces = text
    .toLowerCase()
    .split(/[\s;,]+/)
    .filter(Boolean);
  if (pieces.length > 0 && !pieces.some((piece) => piece.includes("x"))) {
    if (pieces.length % 2 === 1) return refused("Corners come in pairs: X then Y.");
    pieces = pieces.flatMap((x, i) => (i % 2 === 0 ? `${x}x${pieces[i + 1]}` : []));
  }
  const wrong = pieces.find((piece) => !CORNER.test(piece));
  if (wrong) return refused(`"${wrong}" is not a corner: write it XxY, in mm.`);
  if (pieces.length === 1 || pieces.length === 2)
    return refused("An area needs at least three corners.");
  return { corners: pieces, error: "" };
}

/** The areas that stored corners enclose: four corners each, or one area of any other number. */
export function areas(corners: readonly string[]): Point[][] {
  const points = corners.flatMap((corner): Point[] => {
    const [, x, y] = CORNER.exec(corner) ?? [];
    return x && y ? [[Number(x), Number(y)]] : [];
  });
  if (points.length < 3) return [];
  if (points.length % 4 !== 0) return [points];
  return Array.from({ length: points.length / 4 }, (_, i) => points.slice(i * 4, i * 4 + 4));
}
