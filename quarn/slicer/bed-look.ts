import { part, raised, rounded } from "../mesh/shapes";
import { boundsOf, moved } from "../mesh/soup";
import { writeStl } from "../mesh/stl";

/** How far the metal reaches beyond the printable area, with room for a grip at the front. */
const RIM = 4;
const GRIP = 10;
const THICK = 2;

/** The build plate as an STL: the printable corner at the origin, its top at 0. */
export function bedModel(width: number, depth: number): Uint8Array {
  const plate = raised(rounded(-RIM, -RIM, width + 2 * RIM, depth + 2 * RIM, 6), THICK);
  const grip = raised(rounded(width / 2 - 45, -RIM - GRIP, 90, GRIP + 6, 5), THICK);
  const whole = part(plate, grip);
  const { min } = boundsOf(whole);
  return writeStl(moved(whole, -RIM - min[0], -RIM - GRIP - min[1], -THICK));
}

/** What is printed on the plate, over the model's whole footprint. */
export function bedPicture(width: number, depth: number): Uint8Array {
  const w = width + 2 * RIM;
  const h = depth + 2 * RIM + GRIP;
  const line = 'fill="none" stroke="#fff" stroke-opacity=".5"';
  const ticks = (length: number, mark: (at: number, size: number) => string) =>
    Array.from({ length: Math.floor(length / 10) + 1 }, (_, i) => mark(i * 10, i % 5 ? 2 : 4)).join(
      "",
    );
  const across = ticks(width, (at, size) => `M${RIM + at} ${RIM + depth}v-${size}`);
  const along = ticks(depth, (at, size) => `M${RIM} ${RIM + depth - at}h${size}`);
  return new TextEncoder().encode(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" viewBox="0 0 ${w} ${h}">` +
      `<rect x="${RIM}" y="${RIM}" width="${width}" height="${depth}" rx="3" ${line} stroke-width=".6"/>` +
      `<path d="${across}${along}" ${line} stroke-width=".4"/>` +
      `<text x="${w / 2}" y="${h - 4}" text-anchor="middle" font-family="sans-serif" font-size="7" fill="#fff" fill-opacity=".7">Front</text>` +
      `</svg>`,
  );
}
