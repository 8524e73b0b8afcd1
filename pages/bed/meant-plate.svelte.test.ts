// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  BedItemSchema,
  FileRefSchema,
  LibraryService,
  QueueService,
  SliceSettingsSchema,
} from "../../protocol";
import { FakeBeds } from "../editor/document/fake-beds";
import type { Editor } from "../editor/editor";
import { pace } from "../editor/engine-calls/fake-layouts";
import { move, plates, wait } from "../editor/test-editor";
import { shownRefusal } from "../kit/floating/shown-refusal.svelte";
import { serve } from "../server/fake-server";
import { addToBed } from "../window/opened/actions";
import { Look } from "../window/opened/opened.svelte";
import { BedPage, type BedRoute } from "./bed-page.svelte";
import { putOn } from "./clipboard";
import { pasted } from "./copied-parts";
import { Queueing } from "./queueing/queueing.svelte";

vi.mock("../editor/engine-calls/layouts", () => import("../editor/engine-calls/fake-layouts"));

/**
 * Replaced by each open() with what tears down the page's effects.
 */
let end = () => {};
beforeEach(() => {
  // Time stands still unless a test lets it pass, so a plate can be switched at an exact point
  // within a delay.
  vi.useFakeTimers();
  vi.stubGlobal("quarn", { track: () => {}, unsaved: () => {} });
});
afterEach(() => {
  end();
  vi.useRealTimers();
});

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const late = () => wait(500);

const newPart = [{ id: "new", name: "new" }];
/**
 * Counted up so that tests share no ids: the first open gets plates A1 and B1 in folder 1.
 */
let folders = 0;

/** The page with the second of two plates of a folder open, where all that is done takes a while. */
async function open() {
  const set = `${++folders}`;
  const [first, second] = [`A${set}`, `B${set}`];
  const server = new FakeBeds(
    ...plates(`${first}:a0 ${second}:b0`, { groupId: set, settings: create(SliceSettingsSchema) }),
  );
  const told = { queued: [] as string[] };
  serve((router) => {
    server.routes(router);
    router.service(QueueService, {
      listQueue: () => ({}),
      enqueue: ({ bedIds }) => {
        told.queued.push(...bedIds);
        return {};
      },
    });
    router.service(LibraryService, {
      bringParts: async () => {
        await late();
        return { parts: [{ entry: newPart[0], revision: { id: "r" } }] };
      },
    });
  });
  // With an opening of 0 the page would open nothing.
  const props = { id: second, view: [], opening: 1, arranging: false, active: true };
  const route = $state<BedRoute>(props);
  let made: BedPage | undefined;
  // The page's constructor registers effects, which need an owner outside of a component;
  // flushSync then runs them at once.
  end = $effect.root(() => {
    made = new BedPage(route);
  });
  flushSync();
  // The bed loads first; the server and the layouts are slowed only afterwards, so that the delays
  // fall on the act under test.
  await pass(1000);
  server.before = late;
  pace.wait = late;
  const page = made as BedPage;
  const editor = page.editor as Editor;
  /** What has become of a plate since. */
  const onPlate = (id: string) => {
    const { items = [], settings } = server.beds.find((bed) => bed.id === id) ?? {};
    const names = items.map(({ name }) => name).filter(Boolean);
    // Empty names, an infill of 0 and a plate that was not queued drop out: an untouched plate
    // reads "", one set to 40 percent reads "40".
    return [...names, settings?.infillPercent, told.queued.includes(id) && "queued"]
      .filter(Boolean)
      .join();
  };
  return { first, second, set, server, told, page, editor, onPlate };
}

type Opened = Awaited<ReturnType<typeof open>>;

/** Queues the plate open once its last change is saved, as the footer does. */
function queueing({ editor, page }: Opened, problems = new Map()) {
  // Not awaited, so the change is still on its way when the print is asked for.
  void move(editor, "b", 5);
  return new Queueing({
    // Getters, so that each read gives the plate open at that moment, even after another one was
    // opened.
    get bed() {
      return page.bed;
    },
    get group() {
      return editor.queueView.shown;
    },
    get open() {
      return editor.document.id;
    },
    problems,
    oncheck: page.check,
    marks: editor.marks,
    onqueue: page.queue,
  });
}

/** What a person does to the plate open, and what comes of it there. */
const ACTS: Record<string, [act: (opened: Opened) => unknown, comes: string]> = {
  "a part of the library": [
    ({ editor, second }) => editor.incoming.onto(second).addEntries(newPart),
    "new",
  ],
  "a part from the clipboard": [
    ({ page }) => {
      const written = new Map<string, string>();
      const clipboardData = {
        setData: (kind: string, text: string) => written.set(kind, text),
        getData: (kind: string) => written.get(kind) ?? "",
      } as unknown as DataTransfer;
      putOn(clipboardData, [{ item: create(BedItemSchema, { id: "x", name: "new" }), mesh: "" }]);
      const event = { target: document.body, preventDefault: () => {}, clipboardData };
      // pasted hands back no promise: the paste finishes in the time that the test lets pass, and
      // a refusal is shown instead of thrown.
      pasted(page, event as unknown as ClipboardEvent);
    },
    "new",
  ],
  "an opened file": [
    ({ second }) => {
      const file = create(FileRefSchema, { name: "new" });
      return addToBed([new Look({ file } as Look["file"])], second);
    },
    "new",
  ],
  "a print": [(opened) => queueing(opened).press(false, true), "queued"],
  "a print that is asked about": [
    async (opened) => {
      // A problem with a part on the plate makes the press stop and ask.
      const way = queueing(opened, new Map([["b", { reason: "hangs over", needs: "place" }]]));
      await way.press(false, true);
      expect(way.asking).toBeDefined();
      // The answer comes 500 ms later, after the test has opened the other plate at 100 ms.
      await late();
      return way.anyway();
    },
    "queued",
  ],
  "another infill": [
    ({ editor, page }) => {
      // Edits are done one after the other.
      void editor.layouts.arrange(page.acting.map(({ id }) => id));
      // Read while the second plate is still open; the settings then wait behind the layout that
      // was just started.
      const ids = page.acting.map(({ id }) => id);
      return editor.edits.settings(ids, { chosen: { infillPercent: 40 } });
    },
    "40",
  ],
};

test.each(Object.entries(ACTS))("%s is for the plate that was open", async (_, [act, comes]) => {
  const opened = await open();
  const { editor, page, first, second, onPlate } = opened;
  const done = act(opened);
  // 100 ms is less than the 500 ms that a slowed call takes, so the other plate opens in the
  // middle of the act; the 10 seconds after it leave room for several such calls in a row.
  await pass(100);
  page.openPlate(first, false);
  await pass(10_000);
  await done;
  // The first plate stays untouched, the change lands on the second, and finishing it does not
  // lead the person back there.
  expect([onPlate(first), onPlate(second), editor.document.id]).toEqual(["", comes, first]);
});

test.each(Object.entries(ACTS))(
  "%s goes nowhere else once that plate is gone",
  async (_, [act]) => {
    const opened = await open();
    const { editor, first, set, server, onPlate } = opened;
    let why = "";
    // Caught from the start, as the act may fail while the clock is being moved on, before
    // anything awaits it.
    const done = Promise.resolve(act(opened)).catch((failure) => {
      why = failure.message;
    });
    await pass(100);
    // The server now knows only the first plate, and the load lets the editor find out while the
    // act is still under way.
    server.change(set, plates(`${first}:a0`));
    void editor.document.load();
    await pass(10_000);
    await done;
    expect(onPlate(first)).toBe("");
    // Acts refuse in different places: by rejecting, on the document, or in a message on the
    // screen. One of them has to say that the plate is gone.
    expect(why || editor.document.refused || shownRefusal.current?.text).toMatch(/gone|deleted/);
  },
);
