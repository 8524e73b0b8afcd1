// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { Router } from "./router.svelte";

// The repeated "/queue" adds no entry because `go` returns early on the path already shown, so the
// stack is /printers, /queue, /history, /library.
test("going back and elsewhere forgets what lay ahead", () => {
  const router = new Router();
  for (const path of ["/queue", "/queue", "/history", "/library"]) router.go(path);
  router.back();
  router.back();
  expect([router.path, router.canBack, router.canForward]).toEqual(["/queue", true, true]);
  // With index 1 shown, `go` keeps the first two entries and appends, which drops /history and
  // /library and leaves `forward` nothing to reach.
  router.go("/settings");
  router.forward();
  expect([router.path, router.canForward]).toEqual(["/settings", false]);
  // Two of these five steps move; the others stop at `canBack`, so the index cannot fall below 0.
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

test("who asks for what the address named before it followed the page arrives there", () => {
  const router = new Router();
  router.go("/bed/a?view=x");
  const { place } = router;
  // `follow` changes only the path, so `place` stays the same array, which the identity checks
  // rely on. The next `go` compares with the new path and therefore adds a third entry.
  router.follow("/bed/b?view=x");
  expect([router.path, router.place === place]).toEqual(["/bed/b?view=x", true]);
  router.go("/bed/a?view=x");
  expect([router.stack.length, router.place === place]).toEqual([3, false]);
  router.back();
  expect([router.path, router.place === place]).toEqual(["/bed/b?view=x", true]);
});

test("the focus comes back to what had it, wherever that stands now", async () => {
  // Running the frame callback at once makes `restore` take effect before it returns.
  vi.stubGlobal("requestAnimationFrame", (draw: () => void) => draw());
  const router = new Router();
  const page = document.body.appendChild(document.createElement("main"));
  const draw = (...names: string[]) => {
    page.innerHTML = names.map((name) => `<button>${name}</button>`).join("");
  };
  draw("Gear, 5 min ago", "Lid, 1 min ago", "Lid, 9 min ago");
  router.restore(page);
  page.querySelectorAll("button")[1]?.focus();
  router.go("/job/lid");
  draw("Back");
  router.restore(page);
  expect(document.activeElement).toBe(document.body);
  router.back();
  // The page is empty when `restore` runs, so the focus has to wait for the buttons drawn
  // afterwards.
  draw();
  router.restore(page);
  // The list is read only now, and has a new print at its top.
  draw("Hook", "Gear, 6 min ago", "Lid, 2 min ago", "Lid, 10 min ago");
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe("Lid, 2 min ago"));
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
  // `replace` swaps path and place but carries the entry's other fields over, so the 500 that `go`
  // stored survives.
  router.replace("/printers?add=1");
  router.restore(page);
  expect(page.scrollTop).toBe(500);
});
