// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import type { FolderListing } from "../../../bridge/records";
import { ComputerFolder } from "./computer-folder.svelte";
import { drawThumb } from "./draw-thumb";
import { JustAdded } from "./just-added.svelte";
import { thumb } from "./thumbs";

vi.mock("./draw-thumb", () => ({ drawThumb: vi.fn((bytes: string) => `picture of ${bytes}`) }));

test("only the newest files of the folder that is still open get pictures", async () => {
  const listings = new Map<string, (listing: FolderListing) => void>();
  const asked: string[] = [];
  vi.stubGlobal("quarn", {
    listFolder: (path: string) => new Promise((resolve) => listings.set(path, resolve)),
    partBytes: async (path: string) => asked.push(path),
  });
  const listing = (path: string, files: number) => ({
    path,
    parent: "/",
    error: "",
    entries: Array.from({ length: files }, (_, i) => {
      const name = `${i}.${i % 2 ? "stl" : "obj"}`;
      return { name, path: `${path}/${name}`, folder: false, size: 5, modified: i };
    }),
  });
  const computer = new ComputerFolder();
  computer.shown.folder = "/a";
  const left = computer.read("/a");
  computer.shown.folder = "/b";
  const open = computer.read("/b");
  expect(computer.loading).toBe(true);
  listings.get("/b")?.(listing("/b", 200));
  listings.get("/a")?.(listing("/a", 2));
  await Promise.all([left, open]);
  expect([computer.loading, computer.items.length]).toEqual([false, 201]);
  // Half of the 80 newest files can be drawn.
  await vi.waitFor(() => expect(asked).toHaveLength(40));
  expect([asked[0], asked.at(-1)]).toEqual(["/b/199.stl", "/b/121.stl"]);
});

test("pictures are drawn one after another, each once, and none of what is too large", async () => {
  const drawn: string[] = [];
  let drawing = 0;
  vi.stubGlobal("quarn", {
    async partBytes(path: string) {
      expect(drawing++).toBe(0);
      await new Promise((resolve) => setTimeout(resolve));
      drawing--;
      drawn.push(path);
      if (path === "/bad.stl") throw new Error("It is gone");
      return path;
    },
  });
  const most = 40 * 1024 * 1024;
  const pictures = await Promise.all([
    thumb("/A.STL", most, 1),
    thumb("/bad.stl", 5, 1),
    thumb("/large.stl", most + 1, 1),
    thumb("/A.STL", most, 1),
    thumb("/a.obj", 5, 1),
  ]);
  expect(pictures).toEqual(["picture of /A.STL", "", "", "picture of /A.STL", ""]);
  expect(await thumb("/bad.stl", 5, 1)).toBe("");
  expect(drawn).toEqual(["/A.STL", "/bad.stl"]);
  expect(await thumb("/A.STL", most, 2)).toBe("picture of /A.STL");
  expect(vi.mocked(drawThumb)).toHaveBeenCalled();
});

test("what was added twice says so until a moment after the second time", () => {
  vi.useFakeTimers();
  const added = new JustAdded();
  added.mark(["a", "b"]);
  vi.advanceTimersByTime(2000);
  added.mark(["a"]);
  vi.advanceTimersByTime(600);
  expect([added.has("a"), added.has("b")]).toEqual([true, false]);
  vi.advanceTimersByTime(2000);
  expect(added.has("a")).toBe(false);
  vi.useRealTimers();
});
