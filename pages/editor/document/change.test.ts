/*
 * Checks what `withChange` makes of plates that differ from those a change was made on. Plates are
 * written as short text, "A:ab B:" being plate A with parts a and b and an empty B, and results
 * are turned back into such text to compare. Fixed cases and the merging of single fields come
 * first, then 500 rounds of pseudo-random plates that are held to general rules.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { type Bed, type BedItem, BedItemSchema, BedSchema } from "../../../protocol";
import { type Change, undoing, withChange } from "./change";

const part = (id: string, more = {}): BedItem => create(BedItemSchema, { id, ...more });
const bed = (id: string, ...items: (BedItem | string)[]): Bed => ({
  ...create(BedSchema, { id }),
  items: items.map((item) => (typeof item === "string" ? part(item) : item)),
});
const shape = (plates: Bed[]) =>
  plates.map(({ id, items }) => `${id}:${items.map((item) => item.id).join("")}`).join(" ");

/** The lists take over the very records of the first where nothing is different. */
function plates(...lists: Bed[][]): Bed[][] {
  const records = new Map<string, Bed | BedItem>();
  const one = <T extends Bed | BedItem>(thing: T): T => {
    // `JSON.stringify` throws on a bigint, so such values go into the key as text.
    const key = JSON.stringify(thing, (_, value) =>
      typeof value === "bigint" ? `${value}` : value,
    );
    if (!records.has(key)) records.set(key, thing);
    return records.get(key) as T;
  };
  // `withChange` takes shortcuts where two records are the very same, so equal parts and plates
  // must share one record for those paths to be tried.
  return lists.map((list) =>
    list.map((plate) => one({ ...plate, items: plate.items.map(one) }) as Bed),
  );
}

// The texts are the plates before the change, after it, as they are now, and as they must become.
// In the second case b follows a in "A:abc", so it goes in behind a in "A:xac", which gives
// "A:xabc".
test.each([
  ["a part put on since stays", "A:ab", "A:a", "A:abx", "A:ax"],
  ["a part comes back in its place", "A:ac", "A:abc", "A:xac", "A:xabc"],
  ["what is there already does not come twice", "A:a", "A:ab", "A:a B:b", "A:a B:b"],
  ["what was taken off since stays off", "A:ab B:", "A:b B:a", "A:b B:", "A:b B:"],
  [
    "a part goes to its plate from wherever it is",
    "A:a B: C:",
    "A: B:a C:",
    "A: B: C:a",
    "A: B:a C:",
  ],
  ["a part stays where no plate awaits it", "A:a B:", "A: B:a", "A:a", "A:a"],
  ["a plate goes with its parts", "A:a B:b", "A:a", "A:ax B:b", "A:ax"],
  ["a plate with unknown parts stays", "A:a B:b", "A:a", "A:a B:bx", "A:a B:x"],
  ["a plate comes back between its neighbours", "A: C:", "A: B:b C:", "X: A: C:", "X: A: B:b C:"],
  ["a plate that was deleted since stays so", "A:a B:b", "A:ab B:", "A:a", "A:a"],
  ["a part whose plate was deleted since comes to another", "A:a B:b", "A:a B:bc", "A:a", "A:ac"],
  ["or brings its own, where there is none", "A:a B:b", "A:a B:bc", "", "B:c"],
])("%s", (_, before, after, now, then) => {
  const list = (text: string) =>
    text
      .split(" ")
      .filter(Boolean)
      .map((one) => {
        const [id = "", items = ""] = one.split(":");
        return bed(id, ...items);
      });
  expect(shape(withChange({ before: list(before), after: list(after) }, list(now)))).toBe(then);
});

test("only the fields that were changed are changed, with those that hold together", () => {
  const item = part("a", { name: "a", color: "#111111", colorCode: "1", overrides: { x: "1" } });
  const settings = { infillPercent: 10, overrides: { x: "1", y: "1" } };
  const plate: Bed = { ...create(BedSchema, { id: "A", settings }), items: [item] };
  const changed = structuredClone(plate);
  Object.assign(changed.items[0] as BedItem, { color: "#222222", overrides: { x: "2" } });
  Object.assign(changed.settings ?? {}, { infillPercent: 20, overrides: { y: "1", z: "1" } });
  const since = structuredClone(plate);
  const lately = { name: "b", color: "#333333", colorCode: "3", overrides: { x: "1", w: "1" } };
  Object.assign(since.items[0] as BedItem, lately);
  Object.assign(since.settings ?? {}, { walls: 3, overrides: { x: "1", y: "5" } });

  // The change touched color alone, yet colorCode goes from the others' "3" back to "1", as the
  // two hold together. The name and w, which it did not touch, stay as the others set them.
  const [now] = withChange({ before: [plate], after: [changed] }, [since]);
  expect(now?.items[0]).toMatchObject({
    name: "b",
    color: "#222222",
    colorCode: "1",
    overrides: { x: "2", w: "1" },
  });
  expect(now?.settings).toMatchObject({ infillPercent: 20, walls: 3 });
  // `toMatchObject` would overlook an x left behind, which the change removed. It left y alone, so
  // the others' "5" stays.
  expect(now?.settings?.overrides).toEqual({ y: "5", z: "1" });
});

test("any change on any plates loses, doubles and redraws nothing it need not", () => {
  let seed = 7;
  const random = (below: number) => {
    // The start is fixed, so a failing round fails again in the next run. The product stays below
    // 2^53, where whole numbers are exact.
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const any = (): Bed[] => {
    const list = ["A", "B", "C", "D"].filter(() => random(5) > 0).map((id) => bed(id));
    for (const id of "abcdef") {
      // Each letter goes on one plate at most, so no list starts with a doubled part. Without
      // plates `random(0)` gives NaN, no plate is found and the part is left out.
      if (random(4) > 0) list[random(list.length)]?.items.push(part(id, { name: `${random(3)}` }));
    }
    return list;
  };
  for (let round = 0; round < 500; round++) {
    const [before = [], after = [], now = []] = plates(any(), any(), any());
    const change: Change = { before, after };
    expect(withChange(change, before)).toBe(after);
    expect(withChange(undoing(change), after)).toBe(before);
    const then = withChange(change, now);
    const ids = then.flatMap(({ items }) => items.map(({ id }) => id));
    expect(new Set(ids).size).toBe(ids.length);
    const on = (list: Bed[]) => new Set(list.flatMap(({ items }) => items.map(({ id }) => id)));
    const [was, will, is] = [on(before), on(after), on(now)];
    // A part that is there now may vanish only when the change took it away, that is, when it was
    // there before and not after.
    for (const id of is) expect(ids.includes(id), id).toBe(!was.has(id) || will.has(id));
    // The same list once more, made anew, gives the very records.
    const again = withChange(change, [...before]);
    // The copied list misses the shortcut for an identical one, so the whole merge runs. Sorting
    // leaves the order of plates out of the comparison, but not that of parts.
    expect(shape(again).split(" ").sort()).toEqual(shape(after).split(" ").sort());
  }
});
