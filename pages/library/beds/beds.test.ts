// @vitest-environment jsdom
import type { MessageInitShape } from "@bufbuild/protobuf";
import { ConnectError } from "@connectrpc/connect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type BedSchema,
  BedService,
  BedState,
  type EnqueueRequest,
  FolderService,
  type MoveRequest,
  QueueService,
  SliceState,
} from "../../../protocol";
import { noFilter } from "../../data/tags";
import { shownRefusal } from "../../kit/floating/shown-refusal.svelte";
import { serve } from "../../server/fake-server";
import { live } from "../../server/live.svelte";
import { bedFilter } from "../tags/chosen.svelte";
import { BedDeeds } from "./bed-deeds.svelte";
import { folderItem } from "./bed-items";
import { BedList } from "./bed-list.svelte";
import { bedMenu } from "./bed-menu";

/**
 * Can be queued as it stands: held, with something on it and a slice that is ready. Each exception
 * below overrides just one of these.
 */
const bed = (title: string, folderId = "", more: MessageInitShape<typeof BedSchema> = {}) => ({
  id: title.toLowerCase(),
  groupId: folderId || title.toLowerCase(),
  title,
  folderId,
  state: BedState.HELD,
  items: [{ id: "part" }],
  sliceId: "slice",
  sliceState: SliceState.READY,
  ...more,
});
// shop > (deep > (B10, B2), Broken, Empty), Loose, Queued
const BEDS = [
  bed("Loose", "", { tags: ["gift"] }),
  bed("Queued", "shop", { state: BedState.QUEUED }),
  bed("B10", "deep"),
  bed("B2", "deep"),
  bed("Broken", "shop", { sliceState: SliceState.FAILED }),
  bed("Empty", "shop", { items: [] }),
];
const FOLDERS = [
  { id: "shop", name: "Shop" },
  { id: "deep", name: "Deep", parentId: "shop" },
];

const enqueued: EnqueueRequest[] = [];
const calls: string[] = [];
/**
 * What the fake queue waits for after it has noted a request. A test replaces it to hold a call
 * open or to make it fail.
 */
let answer: () => Promise<unknown>;
let list: BedList;
let deeds: BedDeeds;

beforeEach(async () => {
  vi.stubGlobal("quarn", { track: () => {}, unsaved: () => {} });
  enqueued.length = 0;
  calls.length = 0;
  answer = async () => {};
  // Sorted, so that the order in which beds and folders were picked does not matter to the
  // comparison.
  const moved = ({ bedIds, folderIds, toFolderId }: MoveRequest) =>
    `${[...bedIds, ...folderIds].sort()} to "${toFolderId}"`;
  serve((router) => {
    router.service(BedService, { listBeds: () => ({ beds: BEDS }) });
    router.service(FolderService, {
      listFolders: () => ({ folders: FOLDERS }),
      createFolder: ({ name }) => ({ folder: { id: "made", name } }),
      move(request) {
        calls.push(moved(request));
        return {};
      },
      deleteFolder({ id }) {
        calls.push(`delete ${id}`);
        return {};
      },
    });
    router.service(QueueService, {
      async enqueue(request) {
        enqueued.push(request);
        await answer();
        return {};
      },
    });
  });
  // The services must be served before this, as it fetches the beds and folders that the list is
  // derived from.
  await live.refreshBeds();
  list = new BedList();
  deeds = new BedDeeds(list);
});
// The filter belongs to a module and not to the list, so a new `BedList` alone would still be
// narrowed by the test before.
afterEach(() => {
  bedFilter.filter = noFilter;
});

/**
 * Looks items up in the tree as it is now; an id that is filtered out is dropped without an error.
 */
const items = (...ids: string[]) => ids.flatMap((id) => list.tree.byId.get(id) ?? []);
const shown = () => [...list.tree.byId.keys()].sort().join(" ");

test("a folder is queued with all that waits in it, by name, each bed once and in one call", async () => {
  // B10 and B2 count through the folder between. Queued is past waiting, Broken has no usable
  // slice and Empty has nothing on it.
  expect(list.sumOf("folder/shop").waiting).toBe(2);
  let done = () => {};
  // Keeps the call under way until `done` is called, so that the presses below fall into that
  // time.
  answer = () =>
    new Promise<void>((resolve) => {
      done = resolve;
    });
  // B10 is picked by itself and also lies in the shop, two folders down; it must be sent once.
  const queued = deeds.queue(items("b10", "folder/shop", "loose"), false);
  await vi.waitFor(() => expect(enqueued).toHaveLength(1));
  // A second press meanwhile, from wherever it comes, queues nothing twice.
  await deeds.queue(items("loose"), true);
  // Nor does one who has left the page and is back.
  const back = new BedDeeds(list);
  // Passes only if what is being queued is shared by all `BedDeeds`, not kept in each one.
  await back.queue(items("loose"), true);
  const lines = bedMenu(items("loose"), list, back, () => {});
  expect(lines.filter(({ label }) => label.startsWith("Queue")).every((it) => it.disabled)).toBe(
    true,
  );
  done();
  await queued;
  expect(enqueued.map(({ bedIds, later }) => [bedIds.join(" "), later])).toEqual([
    ["b10 b2 loose", true],
  ]);
  // Empty gets no line: a bed with nothing on it does not count as waiting, so it is passed over
  // in silence.
  expect(deeds.note).toBe("Broken: its slice failed");

  answer = () => Promise.reject(new ConnectError("The queue is closed"));
  const refused = deeds.queue(items("loose"), true);
  // Only the beds of the call under way are blocked: Loose is, B2 is not. A refusal must free them
  // too, or they could not be tried again.
  const areQueuing = () => ["loose", "b2"].map((id) => deeds.isQueuing(items(id)));
  expect(areQueuing()).toEqual([true, false]);
  await expect(refused).rejects.toThrow("The queue is closed");
  expect(areQueuing()).toEqual([false, false]);
});

test("folders narrowed to tags stay while one is in them, is made in them or they are open", async () => {
  list.filter({ tags: ["gift"], by: "" });
  expect(shown()).toBe("loose");
  list.shown.folder = folderItem("deep");
  // The open folder is kept although it holds no gift, and so is the shop around it, without which
  // it would hang loose in the tree.
  expect(shown()).toBe("folder/deep folder/shop loose");
  list.shown.folder = "";
  // The fake server lists from this array, so the folder has to be in it while it is made. It is
  // taken out again because the tests share the array.
  FOLDERS.push({ id: "made", name: "New" });
  await deeds.newFolder("", "New");
  FOLDERS.pop();
  expect(shown()).toBe("folder/made loose");
});

test("an empty folder is told from one whose beds are only not shown", () => {
  const kept = (folder: string) => {
    list.shown.folder = folder && folderItem(folder);
    return list.keepsBack;
  };
  expect(kept("shop")).toBe(false);
  list.show.value = "printed";
  // No bed is printed, so each place looks empty while beds lie in it or below it. With the tag,
  // only Loose at the top is left to be kept back, and none in the deep folder.
  expect([kept(""), kept("shop"), kept("deep")]).toEqual([true, true, true]);
  list.filter({ tags: ["gift"], by: "" });
  expect([kept(""), kept("deep")]).toEqual([true, false]);
  list.show.value = "all";
});

test("what is moved goes in one call, and each folder in one of its own", async () => {
  await deeds.move(["loose", "folder/deep"], folderItem("shop"));
  await deeds.deleteFolders(items("folder/shop", "folder/deep"));
  // Items carry the prefix "folder/", which must be gone from the ids the server gets. Deep lies
  // in the shop and still gets a call of its own, in the order given.
  expect(calls).toEqual([`deep,loose to "shop"`, "delete shop", "delete deep"]);
});

test("an import tells of every project that failed, and holds quitting", async () => {
  const unsaved = vi.fn();
  let go = () => {};
  // Never succeeds; it waits until `go` makes it fail. Each call puts its own failure into `go`,
  // in place of the one before.
  const sendPart = (path: string) =>
    new Promise((_, fail) => (go = () => fail(new Error(`${path} is no project`))));
  const pickFiles = async () => ["/a.3mf", "/b.3mf"];
  vi.stubGlobal("quarn", { unsaved, sendPart, pickFiles });
  const failEach = async () => {
    const importing = deeds.importProjects();
    for (const file of ["a.3mf", "b.3mf"]) {
      await vi.waitFor(() => expect(new BedDeeds(list).importing).toBe(file));
      // Gives `sendPart` a turn to renew `go` once the file's name shows. Failing the promise of
      // the file before a second time would do nothing, and the import would hang.
      await Promise.resolve();
      go();
    }
    await importing;
  };
  const both = "/a.3mf is no project; /b.3mf is no project";
  await failEach();
  expect([deeds.last.refusal, deeds.importing]).toEqual([both, ""]);
  // Quitting is held once for the whole import and released once at its end, not for each file,
  // and also when every file failed.
  expect(unsaved.mock.calls.flat()).toEqual(["parts", ""]);
  await vi.waitFor(() => expect(shownRefusal.current?.text).toContain(both));
});
