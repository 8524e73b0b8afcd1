/*
 * Tests what opening does with links, files and routes before the start is over, after it, and
 * when the page starts anew. Window functions are mocked, so the tests see what would be shown and
 * told.
 */
import { beforeEach, expect, test, vi } from "vitest";

/**
 * Hoisted because the mock factories below read it before ordinary constants exist.
 */
const shown = vi.hoisted(() => vi.fn());
const told = vi.hoisted(() => vi.fn());
const reloaded = vi.hoisted(() => ({ finish() {} }));

vi.mock("electron", () => ({ app: {} }));
vi.mock("./page-windows", () => ({ isLeaving: () => false, tell: told }));
vi.mock("./main-window", () => ({
  showWindow: shown,
  // Keeps the callback, so a test decides when the reload is done.
  reloadWindow(then: () => void) {
    reloaded.finish = then;
  },
}));

/** The module as a new start of the application finds it. */
async function start() {
  // The module holds its state in variables, which would otherwise carry over from the test
  // before.
  vi.resetModules();
  return import("./opening");
}

beforeEach(() => {
  shown.mockReset();
  told.mockReset();
});

test("what arrives while starting waits for its end", async () => {
  const { openFiles, openLink, showAtStart, takeOpened } = await start();
  // The later link replaces the earlier, and one without a route is ignored.
  openLink("quarn://queue");
  openLink("quarn://job/7");
  openLink("quarn://nowhere");
  expect(shown).not.toHaveBeenCalled();
  showAtStart("/printers");
  expect(shown).toHaveBeenCalledWith("/job/7", undefined);

  openFiles(["/a.stl", "/b.stl"]);
  expect(shown).toHaveBeenLastCalledWith(undefined, undefined);
  expect(told).toHaveBeenCalledWith("window", "opened");
  expect([takeOpened(), takeOpened()]).toEqual([["/a.stl", "/b.stl"], []]);
});

test("a page that starts anew gets its files and its route again", async () => {
  const { openFiles, openWindow, showAtStart, reloadWithGiven, takeOpened } = await start();
  openFiles(["/a.stl"]);
  showAtStart("/printers");
  openWindow("/queue");

  reloadWithGiven();
  // The old page takes its files while the reload is under way; they must still come back.
  takeOpened();
  expect(takeOpened()).toEqual([]);
  reloaded.finish();
  expect(told.mock.calls).toEqual([
    ["window", "navigate", "/queue"],
    ["window", "opened"],
  ]);
  expect(takeOpened()).toEqual(["/a.stl"]);
});
