/** Outlines of the movement pad's keys, as SVG paths. Angles are clockwise from straight up. */

const num = (n: number) => n.toFixed(2);
export const at = (x: number, y: number) => `${num(x)} ${num(y)}`;
const rad = (degrees: number) => (degrees * Math.PI) / 180;

function polar(cx: number, cy: number, r: number, degrees: number): [number, number] {
  return [cx + r * Math.sin(rad(degrees)), cy - r * Math.cos(rad(degrees))];
}

const arc = (r: number, sweep: 0 | 1, x: number, y: number) =>
  `A${at(r, r)} 0 0 ${sweep} ${at(x, y)}`;

/** An open caret that points up. */
export function chevron(x: number, y: number, arm = 5, rise = 2.75): string {
  return `M${at(x - arm, y + rise)}L${at(x, y - rise)}L${at(x + arm, y + rise)}`;
}

export function disc(cx: number, cy: number, r: number): string {
  return `M${at(cx - r, cy)}${arc(r, 1, cx + r, cy)}${arc(r, 1, cx - r, cy)}Z`;
}

export function rounded(x: number, y: number, w: number, h: number, r: number): string {
  return [
    `M${at(x + r, y)}L${at(x + w - r, y)}${arc(r, 1, x + w, y + r)}`,
    `L${at(x + w, y + h - r)}${arc(r, 1, x + w - r, y + h)}`,
    `L${at(x + r, y + h)}${arc(r, 1, x, y + h - r)}`,
    `L${at(x, y + r)}${arc(r, 1, x + r, y)}Z`,
  ].join("");
}

interface SectorShape {
  /** Half the angle it covers. */
  half?: number;
  /** The width of the channel between neighbours. */
  gap: number;
  /** The corners' radius. */
  round: number;
}

/**
 * One key of a ring between the radii `r0` and `r1`, at its top. Its sides run parallel to the rays
 * that part it from its neighbours, half a gap inside them.
 */
export function sector(
  cx: number,
  cy: number,
  r0: number,
  r1: number,
  { half = 45, gap, round }: SectorShape,
): string {
  const inset = gap / 2;
  // Where the circle that rounds a corner touches the arc and the side, right of the middle.
  const corner = (r: number, toCentre: number) => {
    const turn = (Math.asin((inset + round) / toCentre) * 180) / Math.PI;
    const along = Math.sqrt(toCentre ** 2 - (inset + round) ** 2);
    const [x, y] = polar(cx, cy, along, half);
    const [dx, dy] = polar(0, 0, inset, half - 90);
    return { onArc: polar(cx, cy, r, half - turn), onSide: [x + dx, y + dy] as const };
  };
  const outer = corner(r1, r1 - round);
  const inner = corner(r0, r0 + round);
  const left = ([x, y]: readonly [number, number]) => [2 * cx - x, y] as const;
  return [
    `M${at(...left(outer.onArc))}`,
    arc(r1, 1, ...outer.onArc),
    arc(round, 1, ...outer.onSide),
    `L${at(...inner.onSide)}`,
    arc(round, 1, ...inner.onArc),
    arc(r0, 0, ...left(inner.onArc)),
    arc(round, 1, ...left(inner.onSide)),
    `L${at(...left(outer.onSide))}`,
    arc(round, 1, ...left(outer.onArc)),
    "Z",
  ].join("");
}
