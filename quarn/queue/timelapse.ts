/** An uncompressed AVI film: the plainest form that every player shows. Frames are RGBA. */
export function film(
  width: number,
  height: number,
  frames: readonly Uint8Array[],
  perSecond = 10,
): Uint8Array {
  // Rows are padded to a multiple of four bytes: 161 pixels take 483, stored as 484.
  const row = Math.ceil((width * 3) / 4) * 4;
  const size = row * height;

  // The length written leaves out the zero byte that pads an odd body to an even size, as RIFF
  // wants it.
  const chunk = (name: string, ...parts: Uint8Array[]) => {
    const body = Buffer.concat(parts);
    const head = Buffer.alloc(8);
    head.write(name, "latin1");
    head.writeUInt32LE(body.length, 4);
    return Buffer.concat([head, body, Buffer.alloc(body.length % 2)]);
  };
  const list = (name: string, ...parts: Uint8Array[]) =>
    chunk("LIST", Buffer.from(name, "latin1"), ...parts);
  const numbers = (...values: number[]) => {
    const bytes = Buffer.alloc(values.length * 4);
    values.forEach((value, at) => {
      bytes.writeUInt32LE(value, at * 4);
    });
    return bytes;
  };

  const pictures = frames.map((pixels) => {
    const body = Buffer.alloc(size);
    for (let y = 0; y < height; y++) {
      for (let x = 0; x < width; x++) {
        // From the bottom row up, and blue first.
        const from = ((height - 1 - y) * width + x) * 4;
        // At `i` 0 this takes byte 2 of the RGBA pixel, its blue. Alpha is dropped, and pixels
        // missing from a short frame turn black.
        for (const i of [0, 1, 2]) body[y * row + x * 3 + i] = pixels[from + 2 - i] ?? 0;
      }
    }
    return chunk("00db", body);
  });

  const count = frames.length;
  const HAS_INDEX = 0x10;
  const main = numbers(
    Math.round(1_000_000 / perSecond),
    size * perSecond,
    0,
    HAS_INDEX,
    count,
    0,
    1,
    size,
    width,
    height,
    0,
    0,
    0,
    0,
  );
  const stream = Buffer.concat([
    Buffer.from("vidsDIB ", "latin1"),
    numbers(0, 0, 0, 1, perSecond, 0, count, size, 0xffffffff, 0),
    Buffer.from(new Uint16Array([0, 0, width, height]).buffer),
  ]);
  // The positive height tells players that rows run from the bottom up, as `pictures` lays them
  // out.
  const format = Buffer.concat([
    numbers(40, width, height),
    Buffer.from(new Uint16Array([1, 24]).buffer),
    numbers(0, size, 0, 0, 0, 0),
  ]);
  const KEY_FRAME = 0x10;
  // Offsets count from the letters "movi", hence the 4, and each picture adds its 8-byte head.
  // `size` is a multiple of four, so no padding shifts them: at 160 by 90 the second picture is at
  // 4 + 43,208 = 43,212.
  const index = pictures.map((_, at) =>
    Buffer.concat([Buffer.from("00db", "latin1"), numbers(KEY_FRAME, 4 + at * (size + 8), size)]),
  );
  return chunk(
    "RIFF",
    Buffer.from("AVI ", "latin1"),
    list("hdrl", chunk("avih", main), list("strl", chunk("strh", stream), chunk("strf", format))),
    list("movi", ...pictures),
    chunk("idx1", ...index),
  );
}
