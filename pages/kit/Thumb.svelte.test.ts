// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { expect, test } from "vitest";
import { knowShop, shop } from "./shop";
import Thumb from "./Thumb.svelte";

test("a picture that failed while quarn was away is asked for again once it is back", () => {
  let connected = $state(false);
  knowShop({
    ...shop(),
    get connected() {
      return connected;
    },
  });
  const thumb = mount(Thumb, { target: document.body, props: { src: "api://quarn/blobs/a" } });
  const picture = () => document.querySelector("img");
  picture()?.dispatchEvent(new Event("error"));
  flushSync();
  expect(picture()).toBeNull();
  connected = true;
  flushSync();
  expect(picture()).not.toBeNull();
  unmount(thumb);
});
