// @vitest-environment jsdom
import { flushSync } from "svelte";
import { afterEach, expect, test, vi } from "vitest";
import type { FolderListing } from "../../../bridge/records";
import { found, tree } from "../files/items";
import { ComputerFolder } from "./computer-folder.svelte";
import { pathOf } from "./computer-items";
import { drawThumb } from "./draw-stl-picture";
import { JustAdded } from "./just-added.svelte";
import { thumb } from "./stl-pictures";

// Stands in for the real drawing, so a picture tells which file's bytes it was made from.
vi.mock("./draw-stl-picture", () => ({
  drawThumb: vi.fn((bytes: string) => `picture of ${bytes}`),
}));

/** A computer with these files, each named by its path. */
function files(...paths: string[]) {
  // The bytes of a file are its own path here, which lets pictures and reads be checked by name.
  const read = vi.fn(async (path: string) => path);
  const listFolder = async (id: string): Promise<FolderListing> => {
    const path = pathOf(id);
    // Takes the next step of every path below this folder: in "/home/a", the file
    // "/home/a/in/x.stl" gives "in". The set below drops repeats.
    const names = paths.flatMap((file) =>
      file.startsWith(`${path}/`) ? (file.slice(path.length + 1).split("/")[0] ?? "") : [],
    );
    // The index serves as the time of change, so files given later are newer. A path that is not
    // among the given files must be a folder.
    const entries = [...new Set(names)].map((name, modified) => {
      const file = `${path}/${name}`;
      return { name, path: file, folder: !paths.includes(file), size: 5, modified };
    });
    return { path, real: path, parent: "", entries, error: "" };
  };
  const places = async () =>
    ["/home/Downloads", "/home"].map((path) => ({ name: path, path, icon: "folder" }));
  vi.stubGlobal("quarn", { places, listFolder, partBytes: read });
  return read;
}

let leave = () => {};
afterEach(() => leave());

/** The folders as their page follows them. */
async function open(folder: string) {
  const computer = new ComputerFolder();
  const { shown } = computer;
  shown.folder = folder;
  shown.view = "list";
  // Pictures are drawn only while the page has a width; at zero it counts as hidden.
  shown.sight.width = 400;
  await computer.findPlaces();
  // Effects need an owner outside a component; the function kept here ends them after the test.
  leave = $effect.root(() => computer.follow());
  const names = () => {
    const { byId } = tree(computer.items);
    // Items without a parent are the places at the top, which are left out.
    return [...byId.values()].filter(({ parent }) => parent).map(({ id }) => id);
  };
  return { computer, shown, names };
}

test("only the newest files of a folder get pictures, and none once it is left", async () => {
  // Odd numbers are STL files and even ones are not. The newest 80 are 120 to 199, so 40 of them
  // can be drawn, beginning with 199.
  const parts = Array.from({ length: 200 }, (_, i) => `/home/a/${i}.${i % 2 ? "stl" : "obj"}`);
  const read = files(...parts, "/home/b/c.stl");
  let draw = () => {};
  const { shown } = await open("/home/a");
  // Keeps the first read open until `draw` is called, so the folder can be left in the middle of
  // it.
  read.mockImplementation((path) => new Promise((resolve) => (draw = () => resolve(path))));
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(1));
  read.mockImplementation(async (path) => path);
  shown.folder = "/home/b";
  // Runs the effects now, so the pictures still waiting for the old folder are called off before
  // the held read ends.
  flushSync();
  draw();
  await vi.waitFor(() => expect(read).toHaveBeenLastCalledWith("/home/b/c.stl"));
  // Just the held file and the one in the new folder were read; the other 39 were skipped.
  expect(read).toHaveBeenCalledTimes(2);
  shown.folder = "/home/a";
  // Half of the 80 newest files can be drawn, and one has been.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(41));
  // One read before, one in the other folder and the 39 left over make 41, ending with the oldest
  // STL file among the newest 80.
  expect(read).toHaveBeenLastCalledWith("/home/a/121.stl");
});

test("a folder unfolded in the tree shows what is in it", async () => {
  files("/home/a/in/x.stl", "/home/y.stl");
  const { shown, names } = await open("/home");
  shown.view = "tree";
  // The inner folder is read only because the one around it is unfolded too.
  for (const folder of ["/home/a", "/home/a/in"]) shown.toggle(folder);
  await vi.waitFor(() => expect(names()).toContain("/home/a/in/x.stl"));
  // Folding the outer folder hides the inner one as well, although that is still marked as open.
  shown.toggle("/home/a");
  await vi.waitFor(() => expect(names().sort()).toEqual(["/home/a", "/home/y.stl"]));
});

test("a search finds what lies anywhere below the open folder, each once", async () => {
  // The second file lies below both usual places, so a search from the top comes upon it twice.
  files("/home/a/b/Bracket.stl", "/home/Downloads/cad/old bracket.stl", "/home/clip.stl");
  const { computer, shown } = await open("");
  const search = async (text: string) => {
    shown.search = text;
    // Starts the search at once, so that `loading` can be checked before any folder has answered.
    flushSync();
    expect(computer.loading).toBe(true);
    await vi.waitFor(() => expect(computer.loading).toBe(false));
    return found(tree(computer.items), shown.folder, text).map(({ id }) => id);
  };
  const both = ["/home/Downloads/cad/old bracket.stl", "/home/a/b/Bracket.stl"];
  expect((await search("bracket")).sort()).toEqual(both);
  // Every word has to occur, in any order, which only "old bracket.stl" meets.
  expect(await search("brack old")).toEqual([both[0]]);
});

test("pictures are drawn one after another, each once, and none of what is too large", async () => {
  const drawn: string[] = [];
  let drawing = 0;
  vi.stubGlobal("quarn", {
    async partBytes(path: string) {
      // Fails if a read begins before the one ahead of it has ended.
      expect(drawing++).toBe(0);
      await new Promise((resolve) => setTimeout(resolve));
      drawing--;
      drawn.push(path);
      // Thrown after the count went down, so a failed read does not hold up the next.
      if (path === "/bad.stl") throw new Error("It is gone");
      return path;
    },
  });
  // The limit itself is still allowed: a file of exactly this size is drawn, and one byte more is
  // not.
  const most = 40 * 1024 * 1024;
  const ask = (path: string, size: number, modified = 1) => thumb(path, size, modified, () => true);
  const pictures = await Promise.all([
    ask("/A.STL", most),
    ask("/bad.stl", 5),
    ask("/large.stl", most + 1),
    ask("/A.STL", most),
    ask("/a.obj", 5),
  ]);
  expect(pictures).toEqual(["picture of /A.STL", "", "", "picture of /A.STL", ""]);
  expect(await ask("/bad.stl", 5)).toBe("");
  // The file asked for twice was read once, and the failed one was not tried again.
  expect(drawn).toEqual(["/A.STL", "/bad.stl"]);
  expect(await ask("/A.STL", most, 2)).toBe("picture of /A.STL");
  expect(vi.mocked(drawThumb)).toHaveBeenCalled();
});

test("what was added twice says so until a moment after the second time", () => {
  vi.useFakeTimers();
  const added = new JustAdded();
  added.mark(["a", "b"]);
  vi.advanceTimersByTime(2000);
  added.mark(["a"]);
  // Now 2.6 seconds in: "b" has run out, while "a" was marked again 0.6 seconds ago.
  vi.advanceTimersByTime(600);
  expect([added.has("a"), added.has("b")]).toEqual([true, false]);
  vi.advanceTimersByTime(2000);
  expect(added.has("a")).toBe(false);
  vi.useRealTimers();
});

test("a drive that is plugged in meanwhile is there when one comes back", async () => {
  files();
  const { computer } = await open("");
  const drive = { name: "Stick", path: "/Volumes/Stick", icon: "externaldrive" };
  const places = vi.fn(async () => [drive]);
  Object.assign(window.quarn, { places });
  // The second request comes while the first is still looking, and shares its answer.
  computer.readAgain();
  computer.readAgain();
  await vi.waitFor(() => expect(computer.items.map(({ name }) => name)).toEqual(["Stick"]));
  expect(places).toHaveBeenCalledTimes(1);
});
