// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { Router } from "./router.svelte";

test("going back and elsewhere forgets what lay ahead", () => {
  const router = new Router();
  for (const path of ["/queue", "/queue", "/history", "/library"]) router.go(path);
  router.back();
  router.back();
  expect([router.path, router.canBack, router.canForward]).toEqual(["/queue", true, true]);
  router.go("/settings");
  router.forward();
  expect([router.path, router.canForward]).toEqual(["/settings", false]);
  for (let i = 0; i < 5; i++) router.back();
  expect([router.path, router.canBack]).toEqual(["/printers", false]);
});

test("a route is read as parts and a query", () => {
  const router = new Router();
  router.go("/library/parts/7?a=1&b=x?y");
  expect(router.parts).toEqual(["library", "parts", "7"]);
  expect([...router.query]).toEqual([
    ["a", "1"],
    ["b", "x?y"],
  ]);
  router.replace("/");
  expect([router.parts, [...router.query]]).toEqual([[], []]);
});

test("a route comes back scrolled to where it was left", () => {
  vi.stubGlobal("requestAnimationFrame", (draw: () => void) => draw());
  const router = new Router();
  const page = document.createElement("div");
  router.restore(page);
  page.scrollTop = 500;
  router.go("/queue");
  router.restore(page);
  expect(page.scrollTop).toBe(0);
  router.back();
  router.replace("/printers?add=1");
  router.restore(page);
  expect(page.scrollTop).toBe(500);
});
