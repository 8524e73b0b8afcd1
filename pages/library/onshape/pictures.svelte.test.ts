// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { beforeEach, expect, test, vi } from "vitest";
import { OnshapeService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import OnshapePicture from "./OnshapePicture.svelte";
import { isCurrent, picture, pictureNow } from "./pictures";

/**
 * Equal to CURRENT_MS in pictures.ts, so moving the clock by two of these puts a picture that is
 * not lasting out of date.
 */
const HOUR = 3_600_000;
const id = "0123456789abcdef01234567";
const target = document.body;
const address = () => target.querySelector("img")?.getAttribute("src");

/**
 * jsdom has no IntersectionObserver. This one calls back inside observe itself, so whatever is
 * observed counts as in view at once, without layout or scrolling.
 */
class InSight {
  disconnect = () => {};
  observe = () => this.tell([{ isIntersecting: true }]);
  constructor(private tell: (changes: object[]) => void) {}
}

// The count starts again at 0 for each test, so the first picture made in a test is blob:1 and the
// next blob:2, whatever ran before.
beforeEach(() => {
  let made = 0;
  vi.spyOn(URL, "createObjectURL").mockImplementation(() => `blob:${++made}`);
  vi.stubGlobal("IntersectionObserver", InSight);
});

test("the picture of a document is asked for again after an hour, that of a version never", async () => {
  const asked: string[] = [];
  serve(({ service }) =>
    service(OnshapeService, {
      thumbnail: ({ href }) => {
        asked.push(href);
        // One byte is enough, but it can't be none: imageAt takes an empty png to mean that there
        // is no picture.
        return { png: new Uint8Array([asked.length]) };
      },
    }),
  );
  const gone = vi.spyOn(URL, "revokeObjectURL").mockImplementation(() => {});
  const clock = vi.spyOn(Date, "now").mockReturnValue(0);
  const [document, version] = [`/d/${id}/w/${id}/`, `/d/${id}/v/${id}/`];
  await Promise.all([document, version].map(picture));
  const before = pictureNow(document);

  // Both pictures were stored at 0. Now 7,200,000 ms have passed, more than the 3,600,000 allowed,
  // while the age of a lasting link is not looked at.
  clock.mockReturnValue(2 * HOUR);
  expect([document, version].map(isCurrent)).toEqual([false, true]);
  const shown = mount(OnshapePicture, { target, props: { href: document, alt: "" } });
  expect(address()).toBe(before);
  // However many want it, and the old one is shown until then.
  const again = Promise.all([document, document, version].map(picture));
  expect(pictureNow(document)).toBe(before);
  // The first call for an outdated link drops the old promise and renews its time, so later calls
  // share the one request under way.
  const [now] = await again;
  expect(now).toBe(pictureNow(document));
  expect(now).not.toBe(before);
  await vi.waitFor(() => expect(address()).toBe(now));
  await unmount(shown);
  expect(gone).toHaveBeenCalledWith(before);
  expect(asked.sort()).toEqual([version, document, document].sort());
});

test("a picture stays until the next is here, or it is known that there is none", async () => {
  // Each request hangs until the test resolves it by its link, which makes the time between asking
  // and answering observable.
  const answers = new Map<string, (png: Uint8Array<ArrayBuffer>) => void>();
  serve(({ service }) =>
    service(OnshapeService, {
      thumbnail: async ({ href }) => ({
        png: await new Promise<Uint8Array<ArrayBuffer>>((answer) => answers.set(href, answer)),
      }),
    }),
  );
  const answer = async (href: string, ...png: number[]) =>
    (await vi.waitUntil(() => answers.get(href)))(new Uint8Array(png));
  const props = $state({ href: "first", alt: "" });
  const shown = mount(OnshapePicture, { target, props });
  const show = (href: string) => {
    props.href = href;
    // Without this the DOM would still show the state before the new href when the address is
    // read.
    flushSync();
    return address();
  };
  await answer("first", 1);
  await vi.waitFor(() => expect(address()).toBe("blob:1"));
  expect(show("second")).toBe("blob:1");
  await answer("second", 1);
  await vi.waitFor(() => expect(address()).toBe("blob:2"));
  // The first picture is already here, so it shows at once. The bare link has no answer yet, so
  // blob:1 stays.
  expect([show("first"), show("bare")]).toEqual(["blob:1", "blob:1"]);
  // No bytes are sent, so picture resolves to an empty address and the old image goes.
  await answer("bare");
  await vi.waitFor(() => expect(address()).toBeUndefined());
  // After the empty href nothing is left to hold on to, so the unanswered third link shows no
  // image.
  expect([show("second"), show(""), show("third")]).toEqual(["blob:2", undefined, undefined]);
  await unmount(shown);
});
