import { hashOf } from "./first-alike";
import { isInside, type Shell, shellsOf } from "./shells";

/**
 * Turns triangles over, in place, until each looks out of the solid that they enclose. Many programs
 * write some or all of them the wrong way round: drawn and printed so, the solid is inside out. A
 * surface that is not closed, such as a terrain, has no inside and stays. Each keeps its number. A
 * mesh that is right, as nearly all are, costs one look at its corners.
 */
export function outwards(corners: Float32Array): Float32Array {
  if (looksOut(corners)) return corners;
  const { shells, odd } = shellsOf(corners);
  const seen: { shell: Shell; sign: number; turned: boolean }[] = [];
  let isAnyTurned = false;
  // Those around others come first.
  shells.sort((a, b) => Math.abs(b.volume) - Math.abs(a.volume));
  for (const shell of shells) {
    if (shell.volume === 0) continue;
    const own = Math.sign(shell.volume);
    const corner = 9 * (shell.triangles[0] as number);
    const around: typeof seen =
      own < 0 || isAnyTurned ? seen.filter((other) => isInside(corners, other.shell, corner)) : [];
    // What was turned over took all that lies in it along.
    const sign = around.reduce((sign, { turned }) => (turned ? -sign : sign), own);
    // Looking inwards, it is the wall of a hollow if there is a solid around it.
    const turned = sign < 0 && around.reduce((sum, other) => sum + other.sign, 0) <= 0;
    isAnyTurned ||= turned;
    const now = turned ? 1 : sign;
    seen.push({ shell, sign: now, turned });
    for (const triangle of shell.triangles)
      if ((odd[triangle] === 1) !== (now !== own)) turnOver(corners, triangle);
  }
  return corners;
}

function turnOver(corners: Float32Array, triangle: number): void {
  for (let i = 9 * triangle + 3; i < 9 * triangle + 6; i++) {
    const second = corners[i] as number;
    corners[i] = corners[i + 3] as number;
    corners[i + 3] = second;
  }
}

/**
 * Whether the triangles make closed surfaces, one after another, that look outwards. Each edge of such
 * a surface is run along once in each direction: numbers for the two directions that cancel out tell.
 */
function looksOut(corners: Float32Array): boolean {
  const bits = new Int32Array(corners.buffer, corners.byteOffset, corners.length);
  let open = 0;
  let sixfold = 0;
  let [ox, oy, oz] = [0, 0, 0];
  for (let i = 0; i < corners.length; i += 9) {
    if (open === 0 && sixfold === 0) {
      ox = corners[i] as number;
      oy = corners[i + 1] as number;
      oz = corners[i + 2] as number;
    }
    const a = numberOf(bits, i);
    const b = numberOf(bits, i + 3);
    const c = numberOf(bits, i + 6);
    open = (open + along(a, b) + along(b, c) + along(c, a)) | 0;
    const ax = (corners[i] as number) - ox;
    const ay = (corners[i + 1] as number) - oy;
    const az = (corners[i + 2] as number) - oz;
    const bx = (corners[i + 3] as number) - ox;
    const by = (corners[i + 4] as number) - oy;
    const bz = (corners[i + 5] as number) - oz;
    const cx = (corners[i + 6] as number) - ox;
    const cy = (corners[i + 7] as number) - oy;
    const cz = (corners[i + 8] as number) - oz;
    sixfold += ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
    if (open !== 0) continue;
    if (sixfold < 0) return false;
    sixfold = 0;
  }
  return open === 0;
}

/** A number for the place of a corner. Zero has two ways to be written. */
function numberOf(bits: Int32Array, i: number): number {
  const x = bits[i] as number;
  const y = bits[i + 1] as number;
  const z = bits[i + 2] as number;
  return hashOf(x << 1 ? x : 0, y << 1 ? y : 0, z << 1 ? z : 0);
}

/** A number for the way from one place to another, the negative of that for the way back. */
function along(from: number, to: number): number {
  return (Math.imul(from, to ^ (to >>> 15)) - Math.imul(to, from ^ (from >>> 15))) | 0;
}
