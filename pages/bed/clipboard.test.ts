/*
 * Checks that parts survive the way through a clipboard, that foreign or damaged content is turned
 * away, and that a person's own id travels with a cut. A Map stands in for the browser's
 * clipboard, and a small object with plates and two promises for the document that was cut from.
 * The last cut is remembered between calls and used up by the next paste, so the order of the
 * steps in the last test matters.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import { type Bed, type BedItem, BedItemSchema } from "../../protocol";
import { checkNumbers, KIND, putOn, takeFrom, withOwnIds } from "./clipboard";

/**
 * 64 lowercase hex digits, the one form that is taken for a hash.
 */
const MESH = "0a".repeat(32);

const item = (init: MessageInitShape<typeof BedItemSchema>) => create(BedItemSchema, init);
const copied = (...items: BedItem[]) => items.map((item) => ({ item, mesh: MESH }));

function clipboard(written: Record<string, string> = {}): DataTransfer {
  const kept = new Map(Object.entries(written));
  return {
    setData: (kind: string, text: string) => kept.set(kind, text),
    getData: (kind: string) => kept.get(kind) ?? "",
  } as unknown as DataTransfer;
}

const plates = (...items: BedItem[]) => ({
  plates: [{ items } as Bed],
  // Both resolve at once; the last test swaps one or the other to see what a paste waits for.
  allDone: async () => {},
  allSaved: async () => {},
});

test("parts come back from the clipboard as they were, and other programs see their names", () => {
  const data = clipboard();
  const parts = copied(
    item({ id: "a", name: "hinge.left.stl", placement: { x: 3 }, overrides: { walls: "4" } }),
    item({ id: "b", name: "plate", previewSha256: MESH }),
  );
  putOn(data, parts);
  expect(takeFrom(data)).toEqual(parts);
  expect(data.getData("text/plain")).toBe("hinge.left\nplate");
});

test("what is no list of parts brings none, and what is no hash is no address", () => {
  // Broken JSON, a value without map, and entries that do not parse as a part all end in the same
  // catch; the empty text is read as an empty list.
  for (const text of ["", "{", "{}", "[1]", '[{"item":{"placement":7}}]', '[{"mesh":"a"}]'])
    expect(takeFrom(clipboard({ [KIND]: text }))).toEqual([]);
  const foreign = {
    item: {
      name: "Lid",
      later: 1,
      previewSha256: "../x",
      thumbnailSha256: `${MESH}?`,
      volumes: [{ meshSha256: MESH.toUpperCase() }],
    },
    mesh: "../../config",
  };
  const [part] = takeFrom(clipboard({ [KIND]: JSON.stringify([foreign]) }));
  // The unknown field is ignored and the volume stays, but each hash that fails the pattern, be it
  // by a path, a trailing character or capitals, becomes empty.
  expect(part).toEqual({ item: item({ name: "Lid", volumes: [{}] }), mesh: "" });
});

test("parts with numbers that are none are refused by name", () => {
  const paste = (json: object) => {
    const parts = takeFrom(clipboard({ [KIND]: JSON.stringify([{ item: json }]) }));
    expect(parts).toHaveLength(1);
    checkNumbers(parts);
  };
  paste({ name: "Lid.stl", mesh: { x: 20 }, rotation: { w: 1 } });
  // Protobuf's JSON allows these strings for numbers, so takeFrom lets them through; the second
  // one is found only by walking into lists.
  for (const broken of [{ mesh: { x: "Infinity" } }, { textMarks: [{ place: { x: "NaN" } }] }])
    expect(() => paste({ name: "Lid.stl", ...broken })).toThrow("Lid is damaged");
});

test("an id of the person's own goes with the part that is cut, once, and never to two parts", async () => {
  const mine = item({ id: "a", uid: "mine", uidCustom: true });
  const parts = copied(mine, item({ id: "b", uid: "reserved" }));
  const here = plates();
  const own = async (to = plates()) => (await withOwnIds(parts, to)).map(({ ownId }) => ownId);

  putOn(clipboard(), parts, here);
  // The first paste uses up the id of "a"; "b" never had one to bring, as its uid is not marked as
  // custom.
  expect([await own(), await own()]).toEqual([
    [true, false],
    [false, false],
  ]);
  putOn(clipboard(), parts);
  expect(await own()).toEqual([false, false]);

  // The part is back on its plate, as after an undo, so its uid is taken there.
  const undone = plates(mine);
  putOn(clipboard(), parts, undone);
  expect(await own()).toEqual([false, false]);

  const busy = plates(mine);
  // Pasting onto the plates of the cut waits for allDone and looks at them only afterwards, when
  // the part has left.
  busy.allDone = async () => {
    busy.plates = [];
  };
  putOn(clipboard(), parts, busy);
  expect(await own(busy)).toEqual([true, false]);

  // The plates it was cut from cannot be saved: whoever tries again later still gets the id.
  putOn(clipboard(), parts, here);
  // A failed save puts the ids back, so the second try asks for the save again and succeeds.
  const save = vi.spyOn(here, "allSaved").mockRejectedValueOnce(new Error("quarn is away"));
  await expect(own()).rejects.toThrow("quarn is away");
  expect(await own()).toEqual([true, false]);
  expect(save).toHaveBeenCalledTimes(2);
});
