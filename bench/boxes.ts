/** A rectangle's sides in mm, or a free one with its corner. */
interface Box {
  w: number;
  h: number;
}
interface Free extends Box {
  x: number;
  y: number;
}

/** How many plates boxes take when each plate is filled with the largest that still fit, `gap` apart. */
export function platesOfBoxes(boxes: readonly Box[], side: number, gap: number): number {
  const orders: ((box: Box) => number)[] = [
    ({ w, h }) => w * h,
    ({ w, h }) => Math.max(w, h),
    ({ w, h }) => Math.min(w, h),
  ];
  // The last boxes of a row need no room beside them.
  const wide = boxes.map(({ w, h }) => ({ w: w + gap, h: h + gap }));
  const counts = orders.map((by) =>
    platesFor(
      wide.toSorted((a, b) => by(b) - by(a)),
      side + gap,
    ),
  );
  return Math.min(...counts);
}

function platesFor(boxes: readonly Box[], side: number): number {
  let left = boxes;
  let plates = 0;
  for (; left.length > 0; plates++) {
    let free: Free[] = [{ x: 0, y: 0, w: side, h: side }];
    const over: Box[] = [];
    for (const box of left) {
      const taken = bestSpot(free, box);
      if (taken) free = without(free, taken);
      else over.push(box);
    }
    if (over.length === left.length) throw new Error("A box is larger than the plate");
    left = over;
  }
  return plates;
}

/** In the corner of the free rectangle that it fills best along one side, either way round. */
function bestSpot(free: readonly Free[], { w, h }: Box): Free | undefined {
  let best: Free | undefined;
  let least = Infinity;
  for (const { x, y, w: across, h: back } of free) {
    for (const turned of [
      { w, h },
      { w: h, h: w },
    ]) {
      const spare = Math.min(across - turned.w, back - turned.h);
      if (spare < 0 || spare >= least) continue;
      least = spare;
      best = { x, y, ...turned };
    }
  }
  return best;
}

/** All the largest rectangles that stay free: they may overlap. */
function without(free: readonly Free[], { x, y, w, h }: Free): Free[] {
  const left = free.flatMap((one) => {
    const [right, back] = [one.x + one.w, one.y + one.h];
    if (x >= right || y >= back || x + w <= one.x || y + h <= one.y) return [one];
    return [
      { ...one, w: x - one.x },
      { ...one, h: y - one.y },
      { ...one, x: x + w, w: right - x - w },
      { ...one, y: y + h, h: back - y - h },
    ].filter(({ w, h }) => w > 0 && h > 0);
  });
  const isIn = (a: Free, b: Free) =>
    a.x >= b.x && a.y >= b.y && a.x + a.w <= b.x + b.w && a.y + a.h <= b.y + b.h;
  return left.filter(
    (one, i) =>
      !left.some((other, k) => k !== i && isIn(one, other) && !(isIn(other, one) && k > i)),
  );
}
