/** Where each step from coarse to fine detail lies in a block of eight by eight. */
const ORDER = [...Array(64).keys()].sort((a, b) => {
  const [down, other] = [a >> 3, b >> 3];
  const line = down + (a & 7);
  return line - other - (b & 7) || (line % 2 ? down - other : other - down);
});

/** How coarsely each detail is kept, the finest the most. */
const COARSENESS = ORDER.map((at) => 3 + 2 * ((at >> 3) + (at & 7)));

/** How many codes there are of each length, and what they stand for, the most frequent first. */
interface Codes {
  lengths: number[];
  values: number[];
}

const STEADY: Codes = {
  lengths: [0, 1, 5, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0],
  values: [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11],
};

/** The short ones; all others follow in their own order. */
const FREQUENT = [
  0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13, 0x51, 0x61, 0x07,
  0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xa1, 0x08, 0x23, 0x42, 0xb1, 0xc1, 0x15, 0x52, 0xd1, 0xf0,
  0x24, 0x33, 0x62, 0x72,
];
const DETAIL: Codes = {
  lengths: [0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125],
  values: [
    ...FREQUENT,
    ...[...Array(256).keys()].filter(
      (value) => value % 16 >= 1 && value % 16 <= 10 && !FREQUENT.includes(value),
    ),
  ],
};

type Code = readonly [bits: number, length: number];

/** The code for each value. */
function codesOf({ lengths, values }: Codes): Code[] {
  const codes: Code[] = [];
  let [code, at] = [0, 0];
  lengths.forEach((count, shorter) => {
    for (let i = 0; i < count; i++) codes[values[at++] as number] = [code++, shorter + 1];
    code <<= 1;
  });
  return codes;
}

const STEADY_CODES = codesOf(STEADY);
const DETAIL_CODES = codesOf(DETAIL);

/** How much of each wave there is at the first four of eight places; the others mirror them. */
const WAVES = Float32Array.from({ length: 32 }, (_, at) => {
  const [u, x] = [at >> 2, at & 3];
  return Math.cos(((2 * x + 1) * u * Math.PI) / 16) * (u ? 0.5 : Math.SQRT1_2 / 2);
});

const PAIRS = new Float32Array(8);

/** The block as waves in place of dots. */
function transform(block: Float32Array, half: Float32Array): void {
  for (const [from, to] of [
    [block, half],
    [half, block],
  ] as const) {
    // Each pass turns the block over, so that the second one works on the columns.
    for (let row = 0; row < 64; row += 8) {
      for (let x = 0; x < 4; x++) {
        const [near, far] = [from[row + x] as number, from[row + 7 - x] as number];
        PAIRS[x] = near + far;
        PAIRS[x + 4] = near - far;
      }
      for (let u = 0; u < 8; u++) {
        // Every other wave is the same from both ends, the rest are turned over.
        const at = (u & 1) * 4;
        to[u * 8 + row / 8] =
          (PAIRS[at] as number) * (WAVES[u * 4] as number) +
          (PAIRS[at + 1] as number) * (WAVES[u * 4 + 1] as number) +
          (PAIRS[at + 2] as number) * (WAVES[u * 4 + 2] as number) +
          (PAIRS[at + 3] as number) * (WAVES[u * 4 + 3] as number);
      }
    }
  }
}

/** Lightness, how blue and how red, from red, green and blue, all around zero. */
const MIX = [
  [0.299, 0.587, 0.114, 128],
  [-0.1687, -0.3313, 0.5, 0],
  [0.5, -0.4187, -0.0813, 0],
] as const;

/** What each square of sixteen dots is made of: its lightness in full, its colours half as fine. */
const BLOCKS = [
  [0, 0, 0, 1],
  [0, 8, 0, 1],
  [0, 0, 8, 1],
  [0, 8, 8, 1],
  [1, 0, 0, 2],
  [2, 0, 0, 2],
] as const;

const part = (marker: number, body: readonly number[]) => [
  0xff,
  marker,
  (body.length + 2) >> 8,
  (body.length + 2) & 255,
  ...body,
];

const two = (value: number) => [value >> 8, value & 255];

function headOf(width: number, height: number): number[] {
  return [
    ...[0xff, 0xd8],
    ...part(0xe0, [...Buffer.from("JFIF\0"), 1, 1, 0, 0, 1, 0, 1, 0, 0]),
    ...part(0xdb, [0, ...COARSENESS]),
    ...part(0xc0, [8, ...two(height), ...two(width), 3, 1, 0x22, 0, 2, 0x11, 0, 3, 0x11, 0]),
    ...part(0xc4, [0x00, ...STEADY.lengths, ...STEADY.values]),
    ...part(0xc4, [0x10, ...DETAIL.lengths, ...DETAIL.values]),
    ...part(0xda, [3, 1, 0, 2, 0, 3, 0, 0, 63, 0]),
  ];
}

/** A JPEG of red, green, blue and opacity, a byte each; nothing of it is seen through. */
export function jpeg(width: number, height: number, pixels: Uint8Array): Uint8Array {
  const out = headOf(width, height);
  let [bits, filled] = [0, 0];
  const write = ([code, length]: Code) => {
    bits = (bits << length) | code;
    filled += length;
    while (filled >= 8) {
      filled -= 8;
      const byte = (bits >> filled) & 255;
      out.push(byte);
      // A plain 255 would begin a marker.
      if (byte === 255) out.push(0);
    }
    bits &= (1 << filled) - 1;
  };
  const writeCode = (codes: readonly Code[], value: number) => write(codes[value] as Code);

  const block = new Float32Array(64);
  const half = new Float32Array(64);
  const before = [0, 0, 0];
  const encode = (color: 0 | 1 | 2) => {
    transform(block, half);
    let zeros = 0;
    for (let step = 0; step < 64; step++) {
      const whole = (block[ORDER[step] as number] as number) / (COARSENESS[step] as number);
      let value = Math.round(whole);
      if (step === 0) {
        value -= before[color] as number;
        before[color] = Math.round(whole);
      } else if (value === 0) {
        zeros++;
        continue;
      }
      for (; zeros > 15; zeros -= 16) writeCode(DETAIL_CODES, 0xf0);
      const size = 32 - Math.clz32(Math.abs(value));
      writeCode(step ? DETAIL_CODES : STEADY_CODES, zeros * 16 + size);
      write([value < 0 ? value + (1 << size) - 1 : value, size]);
      zeros = 0;
    }
    if (zeros) writeCode(DETAIL_CODES, 0);
  };

  for (let top = 0; top < height; top += 16) {
    for (let left = 0; left < width; left += 16) {
      for (const [color, right, down, apart] of BLOCKS) {
        const [red, green, blue, middle] = MIX[color];
        for (let at = 0; at < 64; at++) {
          // The last blocks repeat the picture's edge.
          const y = Math.min(height - 1, top + down + (at >> 3) * apart);
          const x = Math.min(width - 1, left + right + (at & 7) * apart);
          const from = (y * width + x) * 4;
          block[at] =
            red * (pixels[from] as number) +
            green * (pixels[from + 1] as number) +
            blue * (pixels[from + 2] as number) -
            middle;
        }
        encode(color);
      }
    }
  }
  write([127, 7]);
  out.push(0xff, 0xd9);
  return Uint8Array.from(out);
}
