// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import { beforeEach, expect, test, vi } from "vitest";
import {
  BedSchema,
  BedService,
  FileKind,
  LibraryService,
  OpenedFileSchema,
} from "../../../protocol";
import { serve } from "../../server/fake-server";
import { importAsBeds, newBed } from "./actions";
import { FileTab, HOME, Look, Opened } from "./opened.svelte";
import { kindOf, lineOf, whyNoBed } from "./words";

const sent = { name: "a.stl", sha256: "a", size: 1500, path: "/a.stl", device: "here" };
const quarn = {
  sendFile: vi.fn(async (path: string) => ({ ...sent, path })),
  renderScad: vi.fn(),
  track: vi.fn(),
  unsaved: vi.fn(),
};
const file = (name: string, more = {}) =>
  create(OpenedFileSchema, {
    file: { name, sha256: name, size: 1500n },
    kind: FileKind.STL,
    ...more,
  });

// What one test makes sendFile answer, or queues for a single call, must not reach the next test.
beforeEach(() => {
  vi.stubGlobal("quarn", quarn);
  quarn.sendFile.mockReset();
});

test("tabs of opened files, and one that is opened again", () => {
  serve(() => {});
  const opened = new Opened();
  // The Windows path checks that a name is cut at backslashes too. The last path decides which tab
  // is in front.
  opened.open(["/a.stl", "C:\\parts\\b.zip", "/c.stl"]);
  const [a, b, c] = opened.tabs as [FileTab, FileTab, FileTab];
  expect([b.name, b.zip, opened.shown]).toEqual(["b.zip", true, c.id]);
  opened.open(["/a.stl"]);
  expect([opened.tabs.length, opened.shown]).toEqual([3, a.id]);
  // Closing a, which is in front, brings up b, the tab that moves into its place. Closing c leaves
  // b in front, as c was not shown. Closing b leaves no tab, so home is shown.
  const after = [a, c, b].map(({ id }) => {
    opened.close(id);
    return opened.shown;
  });
  expect(after).toEqual([b.id, b.id, HOME]);
});

test("of many files the one in front is read first, and only a few at a time", async () => {
  const read: string[] = [];
  const answers: (() => void)[] = [];
  // Each read hangs until its answer is called, which keeps its place taken. The path is noted
  // before the first await, so the order can be checked right after open without waiting.
  quarn.sendFile.mockImplementation(async (path) => {
    read.push(path);
    await new Promise<void>((done) => answers.push(done));
    return { ...sent, path };
  });
  serve((router) => {
    router.rpc(LibraryService.method.openFile, () => ({ files: [file("a.stl")] }));
    router.rpc(LibraryService.method.previewFile, () => ({}));
  });
  const opened = new Opened();
  opened.open([..."123456789"]);
  // All nine wait when the last comes to the front. It is taken first, then 1, 2 and 3 fill the
  // remaining places up to four.
  expect(read).toEqual(["9", "1", "2", "3"]);
  // The tab in front passes the limit: 8 starts as a fifth read while the other four still hang.
  opened.show(opened.tabs[7]?.id ?? "");
  expect(read.at(-1)).toBe("8");
  // Nothing in what was dropped could be opened.
  opened.open([]);
  expect(opened.shown).toBe(opened.tabs[7]?.id);
  // File 4 is still waiting, so closing its tab takes it out of the line and it is never read.
  // That is why the final order has eight digits and no 4.
  opened.close(opened.tabs[3]?.id ?? "");
  // Each answer lets a waiting file start, which adds a new answer to the list. The retries of
  // waitFor call those too, and calling an old one again does nothing.
  await vi.waitFor(() => {
    for (const answer of answers) answer();
    expect(opened.tabs.every(({ phase }) => phase === "ready")).toBe(true);
  });
  expect(read.join("")).toBe("91238567");
});

test("what a file holds, and what becomes of one that cannot be read", async () => {
  let found = [file("a.stl", { inside: "boxes/a.stl" }), file("b.stl")];
  const previewed: (string | undefined)[] = [];
  serve((router) => {
    router.rpc(LibraryService.method.openFile, () => ({ files: found }));
    // Noted before it throws, so that the list shows how often each preview was asked for, though
    // none succeeds.
    router.rpc(LibraryService.method.previewFile, ({ file }) => {
      previewed.push(file?.name);
      throw new ConnectError("no mesh", Code.InvalidArgument);
    });
  });
  const tab = new FileTab("/set.zip");
  await tab.load();
  await vi.waitFor(() => expect(tab.busy).toBe(false));
  // A failed preview marks only its look; the tab stays ready, as its list of files was read. The
  // path inside the zip is preferred to the file's own name.
  expect([tab.phase, tab.look?.name, tab.look?.error]).toEqual(["ready", "boxes/a.stl", "no mesh"]);
  // There is no look at 7, so the view stays where it is. The second show(1) finds that look
  // already reading and asks for no other preview.
  tab.show(7);
  tab.show(1);
  tab.show(1);
  await vi.waitFor(() => expect(previewed).toEqual(["a.stl", "b.stl"]));
  (tab.look as Look).ticked = false;
  expect(tab.chosen.map(({ name }) => name)).toEqual(["boxes/a.stl"]);
  // The line counts what the zip holds, ticked or not, so it still says 2 after one was unticked.
  expect(lineOf(tab)).toBe("2 3D files in the zip");

  found = [];
  const empty = new FileTab("/set.zip");
  await empty.load();
  expect([empty.phase, empty.error]).toEqual([
    "failed",
    "There are no 3D files in set.zip. quarn opens STL, 3MF, STEP, OBJ, AMF, glTF and FBX files, and zips of them.",
  ]);
  // The hash is kept only once the looks were read. After the failure it is still unset, so the
  // same file is asked about again instead of passing for unchanged.
  found = [file("c.stl")];
  await empty.load();
  expect(empty.phase).toBe("ready");
});

test("a file that is opened again is read as it is now, and keeps its ticks while it is as it was", async () => {
  const opened = new Opened();
  // Queues the answer to the next sendFile call only, so it has to come before the open that is to
  // use it.
  const exported = (sha256: string, ms = 0) =>
    quarn.sendFile.mockImplementationOnce(async (path) => {
      await new Promise((done) => setTimeout(done, ms));
      return { ...sent, path, sha256 };
    });
  serve((router) => {
    router.rpc(LibraryService.method.openFile, ({ file: opened }) => ({
      files: [file(`tab ${opened?.sha256}`), file("b.stl")],
    }));
    router.rpc(LibraryService.method.previewFile, () => ({}));
  });
  const open = async () => {
    opened.open(["/set.zip"]);
    // Opening sets the phase back to reading at once, so this cannot be met by the ready of an
    // earlier read.
    await vi.waitFor(() => expect(opened.tabs[0]?.phase).toBe("ready"));
    return opened.tabs[0]?.chosen.map(({ name }) => name);
  };
  exported("1");
  await open();
  (opened.tabs[0]?.looks[1] as Look).ticked = false;
  // The same hash keeps the same looks, and with them the tick taken off b.stl.
  exported("1");
  expect(await open()).toEqual(["tab 1"]);
  // The read of 2 answers after 50 ms and is not awaited, so the read of 3 overtakes it. The new
  // hash brings new looks, which start ticked, so b.stl is chosen again.
  exported("2", 50);
  opened.open(["/set.zip"]);
  exported("3");
  expect(await open()).toEqual(["tab 3", "b.stl"]);
  // Long enough for the late answer of 2 to arrive. Its load is no longer the latest, so it must
  // change nothing.
  await new Promise((done) => setTimeout(done, 60));
  expect(opened.tabs[0]?.look?.name).toBe("tab 3");
});

test("an OpenSCAD source becomes a mesh first", async () => {
  serve((router) =>
    router.rpc(LibraryService.method.openFile, () => ({ files: [file("gear.stl")] })),
  );
  // An answer with neither file nor error ends as missing, one with an error as failed. Neither
  // has a look, so their lines are empty.
  const answers = [{ missing: true }, { error: "line 3: syntax error" }, { file: sent }];
  const ends = [];
  for (const answer of answers) {
    quarn.renderScad.mockResolvedValueOnce(answer);
    const tab = new FileTab("/gear.scad");
    await tab.load();
    ends.push([tab.phase, tab.error, lineOf(tab)]);
  }
  expect(ends).toEqual([
    ["missing", "", ""],
    ["failed", "line 3: syntax error", ""],
    ["ready", "", "OpenSCAD, 1.5 KB"],
  ]);
});

test("files go on a new bed beside what its set holds, and a project becomes beds", async () => {
  const saved = vi.fn();
  const bed = (id: string) => create(BedSchema, { id, groupId: "g", version: 3 });
  serve((router) => {
    router.rpc(BedService.method.createBed, () => ({ bed: bed("new") }));
    router.rpc(BedService.method.getBed, () => ({ bed: bed("new") }));
    router.rpc(BedService.method.listBeds, () => ({ beds: [bed("other"), bed("new")] }));
    router.rpc(BedService.method.importProject, () => ({ beds: [] }));
    // Refuses a part by its name, so that one of three fails while the other two come through.
    router.rpc(LibraryService.method.bringParts, ({ parts }) => {
      const name = parts[0]?.source.case === "file" ? parts[0].source.value.name : "";
      if (name === "bad.stl") throw new ConnectError("too large", Code.InvalidArgument);
      return { parts: [{ entry: { name } }] };
    });
    router.rpc(BedService.method.saveSets, ({ sets }) => {
      saved(sets.map(({ version, beds }) => [version, beds.map(({ items }) => items.length)]));
      return {};
    });
  });
  const looks = ["a.stl", "b.stl"].map((name) => new Look(file(name)));
  expect(await newBed(looks)).toBe("/bed/new");
  // One set at version 3 is saved with both its beds: the other one with no items, the new one
  // with the two parts.
  expect(saved).toHaveBeenCalledWith([[3, [0, 2]]]);
  await expect(newBed([...looks, new Look(file("bad.stl"))])).rejects.toThrow(
    "1 part of 3 could not be brought in, the rest are on the plate. bad.stl: too large",
  );
  // The refused part does not hold up the rest: the good two were saved before the error was
  // thrown.
  expect(saved).toHaveBeenCalledTimes(2);

  // The server answers with no beds here, so the route falls back to the list of beds.
  const project = new Look(file("p.3mf", { kind: FileKind.PROJECT, plates: 4 }));
  expect([kindOf(project), await importAsBeds(project)]).toEqual([
    "3MF, 4 plates",
    "/library/beds",
  ]);
  const tab = new FileTab("/set.zip");
  tab.looks = [...looks, project];
  // In a zip the file with several plates is named, and as others are chosen beside it, the advice
  // to untick it is added.
  expect(whyNoBed(tab)).toMatch(/^p\.3mf has 4 plates, .* Untick it/);
  project.ticked = false;
  expect(whyNoBed(tab)).toBe("");
});
