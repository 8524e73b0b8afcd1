import { expect, test } from "vitest";
import { path, tree } from "../files/items";
import { computerItems, wayTo } from "./computer-items";

const place = (path: string) => ({ name: path.split(/[/\\]/).at(-1) ?? "", path, icon: "folder" });

test("the way to a folder hangs from the nearest place, else from the root", () => {
  const places = ["/home/ann", "/home/ann/Downloads", "C:\\Users\\Ann", "/"].map(place);
  const way = (to: string, among = places.slice(0, 3)) =>
    wayTo(to, among).map(({ id, parent }) => `${parent} > ${id}`);
  expect(way("/home/ann/Downloads/cad/brackets")).toEqual([
    "/home/ann/Downloads > /home/ann/Downloads/cad",
    "/home/ann/Downloads/cad > /home/ann/Downloads/cad/brackets",
  ]);
  // A name that only begins like a place's is another folder.
  expect(way("/home/anna")).toEqual([" > /home", "/home > /home/anna"]);
  expect(way("C:\\Users\\Ann\\x")).toEqual(["C:\\Users\\Ann > C:\\Users\\Ann\\x"]);
  expect(way("D:\\parts")).toEqual([" > D:", "D: > D:\\parts"]);
  expect([way("/home/ann"), way("/opt", places)]).toEqual([[], ["/ > /opt"]]);
});

test("a folder's files lie where its way leads; those of a folder left before do not show", () => {
  const places = [place("/home/ann")];
  const entry = { name: "Clip.v2.stl", path: "/home/ann/a/Clip.v2.stl", folder: false };
  const listing = {
    path: "/home/ann/a",
    parent: "/home/ann",
    entries: [{ ...entry, size: 5, modified: 7 }],
    error: "",
  };
  const items = computerItems(places, "/home/ann/a", listing, () => "picture");
  expect(items.at(-1)).toMatchObject({ kind: "STL file", size: 5, changed: 7, picture: "picture" });
  expect(path(tree(items), "/home/ann/a").map(({ name }) => name)).toEqual(["ann", "a"]);
  expect(computerItems(places, "/home/ann/b", listing, () => undefined)).toHaveLength(2);
});
