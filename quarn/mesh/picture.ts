import { setImmediate as turn } from "node:timers/promises";
import { promisify } from "node:util";
import { crc32, deflate } from "node:zlib";
import { crossOf, joined, type Soup } from "./soup";

export type Drawn = { soup: Soup; color: string };

/** Each pixel is drawn this many times across and down, which smooths the edges. */
const FINE = 2;

/** Faces meeting at less than this are drawn as one round surface. */
const ROUND = Math.cos((35 * Math.PI) / 180);

/** More triangles than this are drawn flat: they are too small to tell apart. */
const MOST_ROUNDED = 150_000;

/** Where the eye stands: to the right, in front and above. */
const EYE = unit([0.62, -1, 0.78]);
const RIGHT = unit([-EYE[1], EYE[0], 0]);
const UP = cross(EYE, RIGHT);

const KEY = unit([0.25, -0.75, 1.1]);
const FILL = unit([1, 0.2, 0.35]);

type Vector = [number, number, number];

function unit([x, y, z]: Vector): Vector {
  const length = Math.hypot(x, y, z) || 1;
  return [x / length, y / length, z / length];
}

function cross(a: Vector, b: Vector): Vector {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
}

const dot = (a: Vector, x: number, y: number, z: number) => a[0] * x + a[1] * y + a[2] * z;

/** A picture of the parts on a clear ground, as a PNG. */
export const picture = async (
  parts: readonly Drawn[],
  width = 320,
  height = 240,
): Promise<Uint8Array> => png(width, height, (await view(parts, width, height)).pixels);

export interface View {
  /** Red, green, blue and opacity, a byte each. */
  pixels: Uint8Array;
  place: Place;
}

/** The parts as `frame` fills the view. Others get their turn between the steps. */
export async function view(
  parts: readonly Drawn[],
  width: number,
  height: number,
  frame?: Soup,
): Promise<View> {
  const soup = joined(parts.map((part) => part.soup));
  const canvas = canvasOf(width * FINE, height * FINE);
  const place = fitted(frame ?? soup, canvas.w, canvas.h);
  await turn();
  project(soup, place, canvas);
  await turn();
  const normals = normalsOf(soup, canvas);
  await turn();
  shade(normals, colorsOf(parts), canvas);
  await turn();
  outline(canvas, place.scale);
  await turn();
  return { pixels: shrink(canvas), place };
}

/** Where a point of the room is in a view. */
export const pointIn = (
  { place }: Pick<View, "place">,
  ...[x, y, z]: Vector
): [x: number, y: number] => [
  (place.x + place.scale * dot(RIGHT, x, y, z)) / FINE,
  (place.y - place.scale * dot(UP, x, y, z)) / FINE,
];

/** What each fine pixel shows: the triangle, where on it, how near, its colour and its normal. */
type Canvas = {
  w: number;
  h: number;
  triangle: Int32Array;
  first: Float32Array;
  second: Float32Array;
  depth: Float32Array;
  light: Float32Array;
  facing: Float32Array;
};

const canvasOf = (w: number, h: number): Canvas => ({
  w,
  h,
  triangle: new Int32Array(w * h).fill(-1),
  first: new Float32Array(w * h),
  second: new Float32Array(w * h),
  depth: new Float32Array(w * h).fill(-Infinity),
  light: new Float32Array(w * h * 3),
  facing: new Float32Array(w * h * 3),
});

type Place = { scale: number; x: number; y: number };

function fitted(soup: Soup, w: number, h: number): Place {
  let [left, right, low, high] = [Infinity, -Infinity, Infinity, -Infinity];
  for (let i = 0; i < soup.length; i += 3) {
    const x = soup[i] as number;
    const y = soup[i + 1] as number;
    const z = soup[i + 2] as number;
    const across = dot(RIGHT, x, y, z);
    const up = dot(UP, x, y, z);
    if (across < left) left = across;
    if (across > right) right = across;
    if (up < low) low = up;
    if (up > high) high = up;
  }
  if (soup.length === 0) [left, right, low, high] = [0, 0, 0, 0];
  const scale = 0.92 * Math.min(w / (right - left || 1), h / (high - low || 1));
  return { scale, x: w / 2 - (scale * (left + right)) / 2, y: h / 2 + (scale * (low + high)) / 2 };
}

/** Finds the nearest triangle behind every pixel. */
function project(soup: Soup, place: Place, { w, h, triangle, first, second, depth }: Canvas) {
  const px = [0, 0, 0];
  const py = [0, 0, 0];
  const pz = [0, 0, 0];
  for (let t = 0; t < soup.length; t += 9) {
    for (let c = 0; c < 3; c++) {
      const at = t + c * 3;
      const x = soup[at] as number;
      const y = soup[at + 1] as number;
      const z = soup[at + 2] as number;
      px[c] = place.x + place.scale * dot(RIGHT, x, y, z);
      py[c] = place.y - place.scale * dot(UP, x, y, z);
      pz[c] = dot(EYE, x, y, z);
    }
    const [x0, x1, x2] = px as Vector;
    const [y0, y1, y2] = py as Vector;
    const [z0, z1, z2] = pz as Vector;
    const area = (x1 - x0) * (y2 - y0) - (x2 - x0) * (y1 - y0);
    // On the page y grows downward, so a face turned to the eye runs the other way round.
    if (area >= 0) continue;
    const left = Math.max(0, Math.floor(Math.min(x0, x1, x2)));
    const right = Math.min(w - 1, Math.ceil(Math.max(x0, x1, x2)));
    const bottom = Math.min(h - 1, Math.ceil(Math.max(y0, y1, y2)));
    const aStep = (y1 - y2) / area;
    const bStep = (y2 - y0) / area;
    for (let y = Math.max(0, Math.floor(Math.min(y0, y1, y2))); y <= bottom; y++) {
      let a = ((x1 - left) * (y2 - y) - (x2 - left) * (y1 - y)) / area;
      let b = ((x2 - left) * (y0 - y) - (x0 - left) * (y2 - y)) / area;
      for (let at = y * w + left; at <= y * w + right; at++, a += aStep, b += bStep) {
        if (a < -1e-6 || b < -1e-6 || a + b > 1 + 1e-6) continue;
        const z = a * z0 + b * z1 + (1 - a - b) * z2;
        if (z <= (depth[at] as number)) continue;
        depth[at] = z;
        triangle[at] = t;
        first[at] = a;
        second[at] = b;
      }
    }
  }
}

const HALFWAY = unit([KEY[0] + EYE[0], KEY[1] + EYE[1], KEY[2] + EYE[2]]);

/** The colour of each triangle, by where it begins among the parts' triangles. */
function colorsOf(parts: readonly Drawn[]): (triangle: number) => Vector {
  const colors = parts.map(({ color }) => linear(color));
  const owners = new Uint32Array(parts.reduce((sum, { soup }) => sum + soup.length / 9, 0));
  let from = 0;
  for (const [part, { soup }] of parts.entries()) {
    const to = from + soup.length / 9;
    owners.fill(part, from, to);
    from = to;
  }
  return (triangle) => colors[owners[triangle / 9] as number] as Vector;
}

function shade(normals: Float32Array, colorOf: (triangle: number) => Vector, canvas: Canvas) {
  const { triangle, first, second, light, facing } = canvas;
  for (let at = 0; at < triangle.length; at++) {
    const t = triangle[at] as number;
    if (t < 0) continue;
    const a = first[at] as number;
    const b = second[at] as number;
    const c = 1 - a - b;
    let length = 0;
    for (let i = 0; i < 3; i++) {
      const mixed =
        a * (normals[t + i] as number) +
        b * (normals[t + 3 + i] as number) +
        c * (normals[t + 6 + i] as number);
      facing[at * 3 + i] = mixed;
      length += mixed * mixed;
    }
    length = Math.sqrt(length) || 1;
    for (let i = 0; i < 3; i++) facing[at * 3 + i] = (facing[at * 3 + i] as number) / length;
    const x = facing[at * 3] as number;
    const y = facing[at * 3 + 1] as number;
    const z = facing[at * 3 + 2] as number;
    // Together a little under 1, so that white parts keep their form.
    const lit =
      0.24 +
      0.13 * z +
      0.52 * Math.max(0, dot(KEY, x, y, z)) +
      0.16 * Math.max(0, dot(FILL, x, y, z));
    const glance = Math.max(0, dot(HALFWAY, x, y, z)) ** 2;
    // To the 40th power, by multiplying: this runs for every pixel.
    const narrow = glance * glance * glance * glance * glance;
    const shine = 0.08 * narrow * narrow * narrow * narrow;
    const base = colorOf(t);
    for (let i = 0; i < 3; i++) light[at * 3 + i] = (base[i] as number) * lit + shine;
  }
}

/** One normal for each corner: that of its face, rounded with the faces that meet it gently. */
function normalsOf(soup: Soup, { triangle }: Canvas): Float32Array {
  const flat = new Float32Array(soup.length);
  const n = new Float64Array(3);
  const flatten = (t: number) => {
    crossOf(soup, t, n);
    for (let c = 0; c < 9; c++) flat[t + c] = n[c % 3] as number;
  };
  if (soup.length / 9 > MOST_ROUNDED) {
    // Most of so many are seen nowhere.
    for (const t of triangle) if (t >= 0) flatten(t);
    return flat;
  }
  for (let t = 0; t < soup.length; t += 9) flatten(t);
  // The corners at one place form a chain: `last` knows its end, `before` leads back.
  const last = new Map<number, number>();
  const before = new Int32Array(soup.length / 3);
  const keys = new Float64Array(soup.length / 3);
  for (let i = 0; i < soup.length; i += 3) {
    // Corners of different places that share a number seldom face the same way.
    const key =
      (Math.round((soup[i] as number) * 500) * 73_856_093) ^
      (Math.round((soup[i + 1] as number) * 500) * 19_349_663) ^
      (Math.round((soup[i + 2] as number) * 500) * 83_492_791);
    keys[i / 3] = key;
    before[i / 3] = last.get(key) ?? -1;
    last.set(key, i / 3);
  }
  const round = new Float32Array(soup.length);
  for (let i = 0; i < soup.length; i += 3) {
    const x = flat[i] as number;
    const y = flat[i + 1] as number;
    const z = flat[i + 2] as number;
    const length = Math.hypot(x, y, z) || 1;
    for (let other = last.get(keys[i / 3] as number) ?? -1; other >= 0; ) {
      const u = flat[other * 3] as number;
      const v = flat[other * 3 + 1] as number;
      const w = flat[other * 3 + 2] as number;
      if (x * u + y * v + z * w >= ROUND * length * Math.sqrt(u * u + v * v + w * w)) {
        round[i] = (round[i] as number) + u;
        round[i + 1] = (round[i + 1] as number) + v;
        round[i + 2] = (round[i + 2] as number) + w;
      }
      other = before[other] as number;
    }
  }
  return round;
}

/** Darkens where the surface folds or one thing stands before another. */
function outline({ w, h, depth, light, facing }: Canvas, scale: number) {
  const step = 12 / scale;
  const dark = new Uint8Array(w * h);
  for (let y = 0; y < h - 1; y++) {
    for (let x = 0; x < w - 1; x++) {
      const at = y * w + x;
      for (const next of [at + 1, at + w]) {
        const here = depth[at] as number;
        const there = depth[next] as number;
        if (here === -Infinity && there === -Infinity) continue;
        const folded =
          (facing[at * 3] as number) * (facing[next * 3] as number) +
            (facing[at * 3 + 1] as number) * (facing[next * 3 + 1] as number) +
            (facing[at * 3 + 2] as number) * (facing[next * 3 + 2] as number) <
          0.75;
        if (folded || Math.abs(here - there) > step) dark[here > there ? at : next] = 1;
      }
    }
  }
  for (let at = 0; at < dark.length; at++) {
    if (!dark[at]) continue;
    for (let i = 0; i < 3; i++) light[at * 3 + i] = (light[at * 3 + i] as number) * 0.62;
  }
}

function shrink({ w, h, depth, light }: Canvas): Uint8Array {
  const width = w / FINE;
  const height = h / FINE;
  const out = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const sum = [0, 0, 0];
      let covered = 0;
      for (let i = 0; i < FINE * FINE; i++) {
        const at = (y * FINE + Math.floor(i / FINE)) * w + x * FINE + (i % FINE);
        if (depth[at] === -Infinity) continue;
        covered += 1;
        for (let c = 0; c < 3; c++) sum[c] = (sum[c] as number) + (light[at * 3 + c] as number);
      }
      if (covered === 0) continue;
      const to = (y * width + x) * 4;
      for (let c = 0; c < 3; c++) out[to + c] = encoded((sum[c] as number) / covered);
      out[to + 3] = Math.round((255 * covered) / (FINE * FINE));
    }
  }
  return out;
}

function linear(color: string): Vector {
  const hex = /^#[\da-f]{6}/i.test(color) ? color : "#b4b9c0";
  return [1, 3, 5].map((at) => {
    const value = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    // Pure black would show no form at all.
    return 0.02 + 0.98 * (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4);
  }) as Vector;
}

const STEPS = 4096;

/** How bright a pixel's number makes it, for every step of light. */
const ENCODED = Uint8Array.from({ length: STEPS + 1 }, (_, step) => {
  const v = step / STEPS;
  return Math.round(255 * (v <= 0.0031308 ? v * 12.92 : 1.055 * v ** (1 / 2.4) - 0.055));
});

const encoded = (value: number) =>
  ENCODED[Math.round(Math.min(1, Math.max(0, value)) * STEPS)] as number;

/** A PNG of red, green, blue and opacity, a byte each. */
async function png(width: number, height: number, pixels: Uint8Array): Promise<Uint8Array> {
  const rows = new Uint8Array(height * (width * 4 + 1));
  for (let y = 0; y < height; y++) {
    rows.set(pixels.subarray(y * width * 4, (y + 1) * width * 4), y * (width * 4 + 1) + 1);
  }
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(height, 4);
  head.set([8, 6, 0, 0, 0], 8);
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    chunk("IHDR", head),
    chunk("IDAT", await promisify(deflate)(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

function chunk(name: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(name, "latin1"), data]);
  const out = Buffer.alloc(body.length + 8);
  out.writeUInt32BE(data.length, 0);
  out.set(body, 4);
  out.writeUInt32BE(crc32(body), body.length + 4);
  return out;
}
