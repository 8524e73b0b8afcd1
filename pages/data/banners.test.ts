// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { type Banner, banners, dismissBanner, hideBanner, showBanner } from "./banners.svelte";

/**
 * Has to match the key that the banners are stored under, or the writes below go unheard.
 */
const KEY = "quarn.banners.dismissed";
const banner = (id: string, more: Partial<Banner> = {}): Banner => ({
  id,
  tone: "info",
  title: id,
  dismissible: true,
  ...more,
});
const shown = () => banners.shown.map(({ title }) => title);

/** Another page of the application changes what is dismissed. */
function elsewhere(stored: string) {
  // Stored before the event, as the listener reads storage afresh. Browsers send this event only
  // to other documents, hence the dispatch by hand.
  localStorage.setItem(KEY, stored);
  dispatchEvent(new StorageEvent("storage", { key: KEY }));
}

// The banners outlive each test, so both lists are reset.
beforeEach(() => {
  elsewhere("[]");
  banners.all = [];
  for (const one of [banner("a", { order: 10 }), banner("b"), banner("c")]) showBanner(one);
});

test("banners stand in their order, each once", () => {
  // The new "b" takes the old one's place, ahead of "c"; "a" comes last with order 10.
  showBanner(banner("b", { title: "b again" }));
  expect(shown()).toEqual(["b again", "c", "a"]);
});

test("a dismissed banner stays away on every page until it is taken down", () => {
  dismissBanner("c");
  expect([shown(), localStorage.getItem(KEY)]).toEqual([["b", "a"], '["c"]']);
  // The number is dropped, and "c" returns because the stored list replaces the old one.
  elsewhere('["a", 1]');
  expect(shown()).toEqual(["b", "c"]);
  showBanner(banner("a", { dismissible: false }));
  expect(shown()).toContain("a");
  hideBanner("a");
  showBanner(banner("a"));
  expect([shown(), localStorage.getItem(KEY)]).toEqual([["b", "c", "a"], "[]"]);
  // Broken JSON counts as nothing dismissed.
  elsewhere("{");
  expect(banners.dismissed).toEqual([]);
});
