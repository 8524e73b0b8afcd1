/*
 * Checks how folder listings and usual places become one tree of items. A usual place can appear
 * twice, at the top and inside its parent folder, so the tests follow the doubled separator that
 * keeps the two ids apart and its way back to a plain path. Windows and Unix paths are both
 * covered.
 */
import { expect, test } from "vitest";
import { inFolder, path, tree } from "../files/items";
import { computerItems, pathOf, wayTo } from "./computer-items";

const place = (path: string) => ({ name: path.split(/[/\\]/).at(-1) ?? "", path, icon: "folder" });

test("the way to a folder hangs from the nearest place, else from the root", () => {
  const places = ["/home/ann", "/home/ann/Downloads", "C:\\Users\\Ann", "/"].map(place);
  // The root is left out of the places unless a case passes them all.
  const way = (to: string, among = places.slice(0, 3)) =>
    wayTo(to, among).map(({ id, parent }) => `${parent} > ${id}`);
  expect(way("/home/ann/Downloads/cad/brackets")).toEqual([
    "/home/ann/Downloads > /home/ann/Downloads/cad",
    "/home/ann/Downloads/cad > /home/ann/Downloads/cad/brackets",
  ]);
  // A name that only begins like a place's is another folder.
  expect(way("/home/anna")).toEqual([" > /home", "/home > /home/anna"]);
  expect(way("C:\\Users\\Ann\\x")).toEqual(["C:\\Users\\Ann > C:\\Users\\Ann\\x"]);
  // With no place above it, the way begins at the drive, which has no parent.
  expect(way("D:\\parts")).toEqual([" > D:", "D: > D:\\parts"]);
  // A place needs no way to itself, and with the root among the places "/opt" hangs from that.
  expect([way("/home/ann"), way("/opt", places)]).toEqual([[], ["/ > /opt"]]);
});

test("a usual place is also listed in the folder that holds it, with what lies in it", () => {
  const places = ["/home/ann/Downloads", "/home/ann"].map(place);
  const listing = (path: string, names: string[], error = "") => {
    const entries = names.map((name) => {
      const folder = !name.includes(".");
      return { name, path: `${path}/${name}`, folder, size: 5, modified: 7 };
    });
    return [path, { path, real: path, parent: "", entries, error }] as const;
  };
  // Listed under its plain path, then filed under the doubled id, as when the folder is opened
  // from within its parent.
  const [, inDownloads] = listing("/home/ann/Downloads", ["Clip.v2.stl"]);
  const items = computerItems(
    places,
    "/home/ann",
    [
      listing("/home/ann", ["Downloads", "shut"]),
      ["/home/ann//Downloads", inDownloads],
      listing("/home/ann/shut", [], "Not allowed"),
    ],
    (path) => `picture of ${path}`,
  );
  const all = tree(items);
  const names = (folder: string) => inFolder(all, folder).map(({ name }) => name);
  expect(["", "/home/ann", "/home/ann//Downloads"].map(names)).toEqual([
    ["Downloads", "ann"],
    ["Downloads", "shut"],
    ["Clip.v2.stl"],
  ]);
  // What lies inside takes over the doubled separator from its folder's id, while its picture is
  // looked up by the real path.
  const clip = "/home/ann//Downloads/Clip.v2.stl";
  expect(all.byId.get(clip)).toMatchObject({ kind: "STL file", size: 5, changed: 7 });
  expect(all.byId.get(clip)?.picture).toBe("picture of /home/ann/Downloads/Clip.v2.stl");
  expect(pathOf(clip)).toBe("/home/ann/Downloads/Clip.v2.stl");
  // The two backslashes that begin a network path stay, as only later pairs are joined.
  expect(pathOf("\\\\shop\\parts\\\\a.stl")).toBe("\\\\shop\\parts\\a.stl");
  expect(path(all, "/home/ann//Downloads").map(({ name }) => name)).toEqual(["ann", "Downloads"]);
  // The error of a listing becomes the note on its folder.
  expect(all.byId.get("/home/ann/shut")?.note).toBe("Not allowed");
});
