/** A larger file gets no picture, in bytes. */
const MAX_BYTES = 40 * 1024 * 1024;

/** Pictures drawn in this page's life, also those that could not be. */
const done = new Map<string, string>();
let last: Promise<unknown> = Promise.resolve();

/**
 * The address of a small picture of an STL file of this computer; empty for none. One is drawn
 * after the other, in the order asked, and none that nobody wants any more when its turn comes.
 */
export function thumb(
  path: string,
  size: number,
  modified: number,
  isWanted: () => boolean,
): Promise<string> {
  if (size > MAX_BYTES || !/\.stl$/i.test(path)) return Promise.resolve("");
  const key = [path, size, modified].join(":");
  const drawn = last.then(async () => {
    if (!done.has(key) && isWanted()) done.set(key, await draw(path).catch(() => ""));
    return done.get(key) ?? "";
  });
  last = drawn;
  return drawn;
}

async function draw(path: string): Promise<string> {
  const { drawThumb } = await import("./draw-stl-picture");
  return drawThumb(await window.quarn.partBytes(path));
}
