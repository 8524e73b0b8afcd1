import type { SupportEstimate } from "../../../geometry/held-triangles";
import type { Grid, Spans } from "./grid";

/** In mm. Turned faces are never quite flat; steps as low as this are none. */
const STEP = 1e-3;

/** A column in each cell from the surface below up to what it holds, drawn as one block with its neighbours. */
export function columns(grid: Grid, spans: readonly Spans[]): SupportEstimate {
  const { x0, y0, side, nx } = grid;
  const body: number[] = [];
  const lines: number[] = [];
  const wall = (px: number, py: number, qx: number, qy: number, low: number, high: number) => {
    body.push(px, py, low, qx, qy, low, qx, qy, high, px, py, low, qx, qy, high, px, py, high);
    lines.push(px, py, low, qx, qy, low, px, py, high, qx, qy, high);
  };
  spans.forEach((mine, cell) => {
    const i = cell % nx;
    const j = Math.floor(cell / nx);
    const xa = x0 + i * side;
    const ya = y0 + j * side;
    const xb = xa + side;
    const yb = ya + side;
    const left = i > 0 ? spans[cell - 1] : undefined;
    const right = i < nx - 1 ? spans[cell + 1] : undefined;
    const front = spans[cell - nx];
    const back = spans[cell + nx];
    for (let k = 0; k < mine.length; k += 2) {
      const low = mine[k] as number;
      const high = mine[k + 1] as number;
      for (const z of [low, high]) {
        body.push(xa, ya, z, xb, ya, z, xb, yb, z, xa, ya, z, xb, yb, z, xa, yb, z);
      }
      uncovered(low, high, left, (a, b) => wall(xa, ya, xa, yb, a, b));
      uncovered(low, high, right, (a, b) => wall(xb, ya, xb, yb, a, b));
      uncovered(low, high, front, (a, b) => wall(xa, ya, xb, ya, a, b));
      uncovered(low, high, back, (a, b) => wall(xa, yb, xb, yb, a, b));
    }
  });
  return { body: new Float32Array(body), lines: new Float32Array(lines) };
}

/** Tells each piece of a span that others, the lowest first, leave open. */
function uncovered(
  low: number,
  high: number,
  others: Spans = [],
  piece: (low: number, high: number) => void,
): void {
  let from = low;
  for (let k = 0; k < others.length && from < high; k += 2) {
    const next = Math.min(others[k] as number, high);
    if (next - from > STEP) piece(from, next);
    from = Math.max(from, others[k + 1] as number);
  }
  if (high - from > STEP) piece(from, high);
}
