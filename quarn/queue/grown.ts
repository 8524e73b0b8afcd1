// What cameras saw of the prints that the demonstration tells of.
import type { SliceSummary } from "../../protocol";
import { drawn } from "../drawings";
import { jpeg } from "../mesh/jpeg";
import { growing } from "../printers/camera";
import type { Quarn } from "../quarn";
import { filmOf } from "./watching";

const COUNT = 4;
/** Of a long print that was looked at all the time. */
export const MANY = 50;
const WIDTH = 320;
const HEIGHT = 180;

/** The bed whose prints have a film. */
export const FILMED = "Little rockets";

/** A picture after each quarter of the print, or after smaller steps, as far as it came; at least one. */
export async function grown(quarn: Quarn, slice: SliceSummary, percent: number, count = COUNT) {
  const pictures = await drawn(quarn, `growth of ${slice.meshSha256} ${count}`, async () => {
    const frames = await growing(quarn, slice, { count, width: WIDTH, height: HEIGHT });
    return Promise.all(frames.map((pixels) => quarn.blobs.put(jpeg(WIDTH, HEIGHT, pixels))));
  });
  return pictures
    .map((sha256, at) => ({ sha256, percent: (100 * (at + 1)) / count }))
    .filter((frame, at) => at === 0 || frame.percent <= percent)
    .map((frame) => ({ ...frame, percent: Math.min(frame.percent, percent) }));
}

export const filmed = (quarn: Quarn, slice: SliceSummary, name: string) =>
  drawn(quarn, `film of ${slice.meshSha256}`, () => filmOf(quarn, slice, name, 100));
