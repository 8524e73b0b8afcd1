// @vitest-environment jsdom
import { mount, unmount } from "svelte";
import { expect, test, vi } from "vitest";
import { OnshapeService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import OnshapePicture from "./OnshapePicture.svelte";
import { isCurrent, picture, pictureNow } from "./pictures";

const HOUR = 3_600_000;
const id = "0123456789abcdef01234567";

test("the picture of a document is asked for again after an hour, that of a version never", async () => {
  const asked: string[] = [];
  serve(({ service }) =>
    service(OnshapeService, {
      thumbnail: ({ href }) => {
        asked.push(href);
        // The length of the list is read after the push, so the byte is 1 for the first request
        // and the png is never empty.
        return { png: new Uint8Array([asked.length]) };
      },
    }),
  );
  let made = 0;
  vi.spyOn(URL, "createObjectURL").mockImplementation(() => `blob:${++made}`);
  // Recorded so that the test can tell whether the replaced address was released.
  const gone = vi.spyOn(URL, "revokeObjectURL").mockImplementation(() => {});
  const clock = vi.spyOn(Date, "now").mockReturnValue(0);
  const [document, version] = [`/d/${id}/w/${id}/`, `/d/${id}/v/${id}/`];
  await Promise.all([document, version].map(picture));
  const before = pictureNow(document);

  clock.mockReturnValue(2 * HOUR);
  expect([document, version].map(isCurrent)).toEqual([false, true]);
  // Reports everything observed as visible straight away, since jsdom does no layout that could
  // decide it.
  class InSight {
    disconnect = () => {};
    observe = () => this.tell([{ isIntersecting: true }]);
    constructor(private tell: (changes: object[]) => void) {}
  }
  vi.stubGlobal("IntersectionObserver", InSight);
  // The local const named document hides the global one in this whole test, so the page is reached
  // through window.
  const target = window.document.body;
  const shown = mount(OnshapePicture, { target, props: { href: document, alt: "" } });
  const address = () => target.querySelector("img")?.getAttribute("src");
  expect(address()).toBe(before);
  // However many want it, and the old one is shown until then.
  const again = Promise.all([document, document, version].map(picture));
  // A renewed request leaves the stored address alone until its image has arrived, so there is no
  // gap without a picture.
  expect(pictureNow(document)).toBe(before);
  const [now] = await again;
  expect(now).toBe(pictureNow(document));
  expect(now).not.toBe(before);
  await vi.waitFor(() => expect(address()).toBe(now));
  await unmount(shown);
  expect(gone).toHaveBeenCalledWith(before);
  // Sorted on both sides because the first two requests run side by side and their order doesn't
  // matter. The document counts twice, before and after it went out of date, and the version once.
  expect(asked.sort()).toEqual([version, document, document].sort());
});
