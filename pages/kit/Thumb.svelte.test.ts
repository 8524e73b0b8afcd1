// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { expect, test } from "vitest";
import { knowShop, shop } from "./shop";
import Thumb from "./Thumb.svelte";

test("a picture that failed is asked for again at a new connection, and once when quarn is heard", () => {
  let connected = $state(false);
  let heardAt = $state(0);
  // Getters let the picture follow the two states as they change; plain values would be fixed at
  // this call.
  knowShop({
    ...shop(),
    get connected() {
      return connected;
    },
    get heardAt() {
      return heardAt;
    },
  });
  const thumb = mount(Thumb, { target: document.body, props: { src: "api://quarn/blobs/a" } });
  const picture = () => document.querySelector("img");
  const fail = () => {
    picture()?.dispatchEvent(new Event("error"));
    flushSync();
    expect(picture()).toBeNull();
  };
  fail();
  heardAt = 5000;
  flushSync();
  fail();
  // Hearing quarn once more at the same connection gives no further try, so the picture stays
  // away.
  heardAt = 10_000;
  flushSync();
  expect(picture()).toBeNull();
  // A new connection allows a try again, even after the earlier ones failed.
  connected = true;
  flushSync();
  expect(picture()).not.toBeNull();
  unmount(thumb);
});
