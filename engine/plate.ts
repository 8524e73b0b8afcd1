import type { Place, Rectangle } from "./records";
import { CELL, type Grown, type Stance } from "./stance";
import { Ground } from "./taken-cells";

/** In mm: so little sticking into a further cell does not count. */
const GRAIN = 1e-3;

const down = (mm: number) => Math.floor(mm / CELL + GRAIN);
const up = (mm: number) => Math.ceil(mm / CELL - GRAIN);

/** A plate's ground from `edge` mm inside its edge on, with what stands on it. */
export class Plate {
  readonly ground: Ground;
  /** Parts stand on it. */
  used = false;

  constructor(
    readonly width: number,
    readonly depth: number,
    readonly edge = 0,
    ground?: Ground,
  ) {
    const cells = (side: number) => Math.max(1, down(side - 2 * edge));
    this.ground = ground ?? new Ground(cells(width), cells(depth));
  }

  copy(): Plate {
    return new Plate(this.width, this.depth, this.edge, this.ground.copy());
  }

  /** Keeps a rectangle clear, and what is less than `by` mm from it. */
  clear({ x0, y0, x1, y1 }: Rectangle, by: number): void {
    const { taken } = this.ground;
    const from = Math.max(0, down(x0 - by - this.edge));
    const to = Math.min(taken.width, up(x1 + by - this.edge));
    const last = Math.min(taken.height, up(y1 + by - this.edge));
    for (let y = Math.max(0, down(y0 - by - this.edge)); y < last; y++) taken.fill(y, from, to);
    this.ground.changed();
  }

  /** Has a part stand where it does, with `by` mm around it. */
  stand(stance: Stance, { x, y }: Pick<Place, "x" | "y">, by: number): void {
    this.used = true;
    this.take(stance.grown(by), x, y);
  }

  /** Between two cells, it takes what either would. */
  take({ cells, margin }: Grown, x: number, y: number): void {
    const [left, right] = [down(x - this.edge), up(x - this.edge)];
    const [front, back] = [down(y - this.edge), up(y - this.edge)];
    this.ground.take(cells, left - margin, front - margin);
    if (right > left) this.ground.take(cells, right - margin, front - margin);
    if (back === front) return;
    this.ground.take(cells, left - margin, back - margin);
    if (right > left) this.ground.take(cells, right - margin, back - margin);
  }
}
