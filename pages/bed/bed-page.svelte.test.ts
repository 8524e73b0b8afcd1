// @vitest-environment jsdom
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { create } from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CheckPlate } from "../../engine/bed-records";
import { BedSchema, FolderService } from "../../protocol";
import { router } from "../data/router.svelte";
import { FakeBeds } from "../editor/document/fake-beds";
import type { Editor } from "../editor/editor";
import { plates } from "../editor/test-editor";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { BedPage, type BedRoute } from "./bed-page.svelte";
import { press } from "./tool-keys";

/**
 * Vitest lifts `vi.mock` above the imports, so the function that its factory hands out must be
 * lifted as well.
 */
const check = vi.hoisted(() => vi.fn());
vi.mock("../editor/engine-calls/check", () => ({ check }));

/**
 * Disposes of the current test's page; does nothing until `go` has made one.
 */
let end = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  // New spies for each test, so the calls of `unsaved` that the last test compares are its own.
  vi.stubGlobal("quarn", { track: vi.fn(), unsaved: vi.fn() });
  // Also replaces the implementation that an earlier test gave to `check`.
  check.mockResolvedValue({ problems: new Map() });
});
afterEach(() => {
  end();
  vi.useRealTimers();
});

/**
 * Promises settle along the way too, so `pass()` lets waiting answers through without moving the
 * clock.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** The page as the window keeps it, asked for a bed by `go`. */
function open(server: FakeBeds) {
  serve(server.routes);
  const route = $state<BedRoute>({ id: "", view: [], opening: 0, arranging: false, active: false });
  let page: BedPage | undefined;
  // By default each call counts as one more visit, even to the same id; an `opening` of 0 leaves
  // the route inactive.
  const go = async (id: string, opening = route.opening + 1) => {
    Object.assign(route, { id, opening, active: opening > 0 });
    // Only the first call makes the page, in an effect root because no component owns its effects.
    // Later calls just change the route that it watches.
    end = page
      ? end
      : $effect.root(() => {
          page = new BedPage(route);
        });
    flushSync();
    await pass(200);
    return page as BedPage;
  };
  return { route, go };
}

test("a bed is read once, and again only when the server tells of a change of it", async () => {
  const server = new FakeBeds(...plates("A1:a0 B1:b0"));
  const { go } = open(server);
  // Made ahead of any visit, the page reads the bed and opens nothing.
  const page = await go("A1", 0);
  expect([page.bed?.id, page.editor?.selection.look]).toEqual(["A1", undefined]);
  await go("A1");
  expect(page.editor?.selection.look).toMatchObject({ id: "A1" });

  await pass(1000);
  server.calls = [];
  await pass(10_000);
  expect(server.calls).toEqual([]);
  // Three ticks in a row, one for an id that is not among the plates, must end in a single
  // `listBeds`.
  for (const id of ["A1", "B1", "other"]) live.bedTicks.tick(id);
  await pass(1000);
  expect(server.calls).toEqual(["listBeds"]);
});

test("keys do what the page shows they do, and others go on", async () => {
  const { go } = open(new FakeBeds(...plates("A2:a0 b0")));
  const page = await go("A2");
  const keys = (text: string) => [...text].map((key) => press(page, { key, repeat: false }));
  // Array items are evaluated in order, so the mode is read after the key was pressed.
  expect([keys("f"), page.mode]).toEqual([[true], "lay"]);
  if (page.editor) page.editor.selection.chosen = ["a", "b"];
  flushSync();
  // The mode is read before and after the keys: with two parts chosen, all three are turned down
  // and change nothing.
  expect([page.mode, keys("fiz"), page.mode]).toEqual(["move", [false, false, false], "move"]);
  keys("PXh");
  expect([page.mode, page.overhangs]).toEqual(["remove", true]);
  // Only `l` is taken; `s`, `x` and `v` go on, and `supports` stays false.
  expect([keys("lsxv"), page.sliced, page.supports]).toEqual([
    [true, false, false, false],
    true,
    false,
  ]);
  // Another visit finds the plates as they are edited.
  await go("A2");
  // The id is the same, but the higher `opening` is enough to reset both.
  expect([page.mode, page.sliced]).toEqual(["move", false]);
});

test("the tool for the engraved id moves no other mark that was placed before", async () => {
  const { go } = open(new FakeBeds(...plates("A3:a0")));
  const page = await go("A3");
  const marks = page.editor?.marks ?? { markTarget: "" };
  // As "Pick a face" of the version does it.
  Object.assign(marks, { markTarget: "version" });
  page.mode = "mark";
  flushSync();
  expect(marks.markTarget).toBe("version");
  // Mark mode has to be left and flushed first, so that the key enters it anew and empties the
  // target.
  page.mode = "move";
  flushSync();
  press(page, { key: "i", repeat: false });
  expect([page.mode, marks.markTarget]).toEqual(["mark", ""]);
});

test("each arrival makes a bed, and leads to it only who still waits", async () => {
  const server = new FakeBeds();
  // Holds the release of each bed being made, so the test decides when the server answers. A
  // refusal is thrown before anything is added here.
  const made: (() => void)[] = [];
  let refusal = "";
  server.made = async (folderId) => {
    if (refusal) throw new ConnectError(refusal, Code.FailedPrecondition);
    await new Promise<void>((resolve) => made.push(resolve));
    const id = `new in ${folderId}`;
    return create(BedSchema, { id, groupId: id, folderId });
  };
  const { go } = open(server);
  serve((router) => {
    server.routes(router);
    // No folder exists here, which the last step relies on: after `live.refreshBeds`, F is still
    // asked for but the bed is made without a folder.
    router.service(FolderService, { listFolders: () => ({ folders: [] }) });
  });
  router.go("/bed/new?folder=F");
  const page = await go("new");
  await go("new");
  // The second arrival came while the first bed was still being made, so it asks for no other.
  expect(made).toHaveLength(1);
  made.pop()?.();
  await pass();
  expect(router.path).toBe("/bed/new in F");

  router.go("/bed/new");
  await go("new");
  // Leaves before the answer comes; the finished bed must not pull the window back from the queue.
  router.go("/queue");
  made.pop()?.();
  await pass();
  expect(router.path).toBe("/queue");

  // Also where nobody has touched the last one.
  router.go("/bed/new");
  await go("new");
  // Earlier entries were popped, so one entry means that this arrival asked again.
  expect(made).toHaveLength(1);
  made.pop()?.();
  await pass();

  refusal = "There is no room left";
  router.go("/bed/new?folder=G");
  await go("new");
  expect(page.newBed.making.refusal).toBe(refusal);
  refusal = "";
  // Arriving again clears the refusal and sends a new request, which has to be released below
  // before the next arrival can ask for its own.
  await go("new");
  expect(page.newBed.making.refusal).toBe("");

  made.pop()?.();
  await pass();

  // Its folder was deleted on another computer.
  await live.refreshBeds();
  router.go("/bed/new?folder=F");
  await go("new");
  made.pop()?.();
  await pass();
  expect(router.path).toBe("/bed/new in ");
});

test("a part that nothing can print is told of also while its plate is not drawn", async () => {
  const large = { reason: "is larger than the plate", needs: "file" };
  // Reports `b` only when B4 is among the plates asked about, so finding it while A4 is open
  // proves that the other plate was checked too.
  check.mockImplementation(async (asked: CheckPlate[]) => ({
    problems: new Map(asked.some(({ id }) => id === "B4") ? [["b", large]] : []),
  }));
  const { go } = open(new FakeBeds(...plates("A4:a0 B4:b0 c0")));
  const page = await go("A4");
  expect([...page.allProblems]).toEqual([["b", large]]);
  // Counted after the first checks; a move on the open plate must add none.
  const { length } = check.mock.calls;
  await page.editor?.edits.move(new Map([["a", { bed: "A4", x: 9, y: 0, yaw: 0 }]]));
  await pass(1000);
  expect(check.mock.calls).toHaveLength(length);
  // Files that could not be read may be there now.
  live.connected = true;
  await pass();
  expect(check.mock.calls).toHaveLength(length + 1);
  // `live` is shared by the tests of this file, so it is put back.
  live.connected = false;
  // The view tells of what it draws.
  page.openPlate("B4", false);
  await pass(1000);
  expect(page.allProblems.size).toBe(0);
});

test("of beds opened one after another only the last ones are kept", async () => {
  const ids = Array.from({ length: 40 }, (_, i) => `M${i}`);
  const { go } = open(new FakeBeds(...ids.flatMap((id) => plates(`${id}:`, { groupId: id }))));
  // Weak references, so that the test itself keeps no editor alive.
  const editors: WeakRef<Editor>[] = [];
  for (const id of ids) {
    const { editor } = await go(id);
    if (editor) editors.push(new WeakRef(editor));
  }
  setFlagsFromString("--expose-gc");
  // A target stays alive until the job that made or read its WeakRef ends, so collecting has to
  // wait for an await.
  await pass(10_000);
  // The flag gives `gc` only to contexts created after it was set, hence a new one.
  runInNewContext("gc")();
  const alive = editors.filter((editor) => editor.deref());
  expect(alive.length).toBeLessThan(14);
  // Those still hold up whoever quits.
  const editor = alive[0]?.deref();
  editor?.edits.createPlate(editor.document.id);
  await pass();
  // The edit is announced as unsaved, then withdrawn with an empty text, though it was made on the
  // oldest editor still alive.
  expect(vi.mocked(window.quarn.unsaved).mock.calls).toEqual([["edits"], [""]]);
});
