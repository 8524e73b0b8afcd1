// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { OnshapeService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { isCurrent, picture, pictureNow } from "./pictures";

const HOUR = 3_600_000;
const id = "0123456789abcdef01234567";

test("the picture of a document is asked for again after an hour, that of a version never", async () => {
  const asked: string[] = [];
  serve(({ service }) =>
    service(OnshapeService, {
      thumbnail: ({ href }) => {
        asked.push(href);
        return { png: new Uint8Array([asked.length]) };
      },
    }),
  );
  let made = 0;
  vi.spyOn(URL, "createObjectURL").mockImplementation(() => `blob:${++made}`);
  const gone = vi.spyOn(URL, "revokeObjectURL").mockImplementation(() => {});
  const clock = vi.spyOn(Date, "now").mockReturnValue(0);
  const [document, version] = [`/d/${id}/w/${id}/`, `/d/${id}/v/${id}/`];
  await Promise.all([document, version].map(picture));
  const before = pictureNow(document);

  clock.mockReturnValue(2 * HOUR);
  expect([document, version].map(isCurrent)).toEqual([false, true]);
  // However many want it, and the old one is shown until then.
  const again = Promise.all([document, document, version].map(picture));
  expect(pictureNow(document)).toBe(before);
  const [now] = await again;
  expect(now).toBe(pictureNow(document));
  expect(now).not.toBe(before);
  expect(gone).toHaveBeenCalledWith(before);
  expect(asked.sort()).toEqual([version, document, document].sort());
});
