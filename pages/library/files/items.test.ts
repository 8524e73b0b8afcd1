import { expect, test } from "vitest";
import {
  canMove,
  changedOf,
  type FileItem,
  filesUnder,
  found,
  freeName,
  inFolder,
  path,
  tree,
} from "./items";
import { BY_CHANGED, grouped, type Sort, sorted } from "./order";

const item = (id: string, parent = "", more: Partial<FileItem> = {}): FileItem => ({
  id,
  parent,
  name: id,
  changed: 0,
  added: 0,
  ...more,
});
const folder = (id: string, parent = "", more: Partial<FileItem> = {}) =>
  item(id, parent, { folder: true, ...more });
const ids = (items: readonly FileItem[]) => items.map(({ id }) => id).join(" ");

test("what has lost its folder lies at the top, also where folders go round in a circle", () => {
  const all = tree([
    folder("a", "b"),
    folder("b", "a"),
    item("inside", "a"),
    item("lost", "gone"),
    item("in a file", "lost"),
    item("twice"),
    item("twice", "", { name: "the later one" }),
  ]);
  expect(inFolder(all, "").map(({ name }) => name)).toEqual([
    "a",
    "b",
    "inside",
    "lost",
    "in a file",
    "the later one",
  ]);
});

const shop = tree([
  folder("Top", "", { changed: 5 }),
  folder("Deep", "Top"),
  folder("Empty"),
  item("Clip 10", "Deep", { changed: 90 }),
  item("Clip 2", "Deep", { note: "Für Café" }),
  item("Café", "Top"),
  item("Loose"),
]);

test("a folder is as new as what is in it, and counts its files at any depth", () => {
  const top = shop.byId.get("Top") as FileItem;
  expect([changedOf(shop, top), shop.files.get("Top"), shop.files.get("Empty")]).toEqual([
    90, 3, 0,
  ]);
  expect([ids(path(shop, "Deep")), ids(path(shop, "Loose"))]).toEqual(["Top Deep", ""]);
  expect(ids(filesUnder(shop, "Top"))).toBe("Café Clip 2 Clip 10");
});

test("what may be moved where", () => {
  const cases: [ids: string[], to: string, allowed: boolean][] = [
    [["Top"], "Deep", false],
    [["Top"], "Top", false],
    [["Loose"], "Café", false],
    [["Loose", "gone"], "Top", false],
    [["Café"], "Top", false],
    [[], "Top", false],
    [["Café", "Loose"], "Top", true],
    [["Deep"], "", true],
  ];
  for (const [moved, to, allowed] of cases) expect(canMove(shop, moved, to)).toBe(allowed);
});

test("a search below a folder reads names and notes without accents", () => {
  expect(ids(found(shop, "", "cafe"))).toBe("Clip 2 Café");
  // A file system may keep an accent apart from its letter.
  expect(ids(found(shop, "", "2 CAFE\u0301"))).toBe("Clip 2");
  expect([found(shop, "Deep", "deep"), found(shop, "", " ")]).toEqual([[], []]);
});

test("a new name is free whatever its case", () => {
  const taken = tree([
    item("1", "", { name: "new FOLDER" }),
    item("2", "", { name: "New folder 2" }),
  ]);
  expect([freeName(taken, ""), freeName(taken, "", "Gifts")]).toEqual(["New folder 3", "Gifts"]);
});

test("folders stay first when an order is turned round; ties go by name, then by id", () => {
  const all = tree([
    folder("many"),
    folder("none"),
    item("b", "many", { size: 9 }),
    item("x2", "", { name: "Plate 2", size: 5 }),
    item("x1", "", { name: "plate 2" }),
    item("x10", "", { name: "Plate 10", size: 5 }),
  ]);
  const order = (sort: Sort) => ids(sorted(all, inFolder(all, ""), sort));
  expect(order({ by: "name" })).toBe("many none x1 x2 x10");
  expect(order({ by: "name", reversed: true })).toBe("none many x10 x2 x1");
  expect(order({ by: "size" })).toBe("many none x2 x10 x1");
  expect(order({ by: "size", reversed: true })).toBe("none many x1 x10 x2");
});

test("files sorted by a time stand under a heading for each period", () => {
  const all = tree([
    folder("f"),
    ...[3, 41, 45, 48, 12].map((changed) => item(`${changed}`, "", { changed })),
  ]);
  const groups = (sort: Sort) =>
    grouped(all, inFolder(all, ""), sort, (ms) => `from ${Math.floor(ms / 10)}0`).map(
      ({ title, items }) => `${title}: ${ids(items)}`,
    );
  expect(groups(BY_CHANGED)).toEqual([": f", "from 40: 48 45 41", "from 10: 12", "from 00: 3"]);
  expect(groups({ by: "kind" })).toEqual([": f", ": 3 12 41 45 48"]);
});
