/*
 * Checks that equality goes by content and that a refreshed value reuses old objects where nothing
 * changed. `toBe` asks for the very same object, `toEqual` only for equal content.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema } from "../../protocol";
import { keep, same } from "./compare";

// Empty bytes and `{}` both have no keys, so only the check of their kind tells them apart; the
// two undefined fields differ only by name.
test.each([
  [Number.NaN, Number.NaN, true],
  [1n, 1, false],
  [0, "", false],
  [null, {}, false],
  [[], {}, false],
  [[1, 2], [1], false],
  [Uint8Array.of(1, 2), Uint8Array.of(1, 2), true],
  [Uint8Array.of(1, 2), Uint8Array.of(1, 3), false],
  [Uint8Array.of(), {}, false],
  [{ a: undefined }, { b: undefined }, false],
  [{ a: [{ b: 1n }] }, { a: [{ b: 1n }] }, true],
])("%o and %o are equal: %s", (a, b, equal) => {
  expect(same(a, b)).toBe(equal);
});

const bed = (id: string, title = id) =>
  create(BedSchema, { id, title, items: [{ id: `${id}1` }, { id: `${id}2` }] });

test("what did not change stays the very object it was", () => {
  const was = [bed("a"), bed("b"), bed("c")];
  expect(keep(was, [bed("a"), bed("b"), bed("c")])).toBe(was);

  // The new bed shifts the others by one, so they can be matched only by id. The renamed bed
  // becomes a new object but keeps its old items.
  const now = [bed("new"), bed("a"), bed("b", "other"), bed("c")];
  const kept = keep(was, now);
  expect(kept).toEqual(now);
  expect(kept[1]).toBe(was[0]);
  expect(kept[2]).not.toBe(was[1]);
  expect(kept[2]?.items).toBe(was[1]?.items);
  expect(kept[3]).toBe(was[2]);
  // Keeping an already kept value returns its own objects, not fresh copies.
  expect(keep(was, kept)[2]).toBe(kept[2]);
  // Nor do its things change with a record that gets a field it did not have.
  const sliced = { ...bed("a"), summary: {} };
  expect(keep<object>(was[0], sliced)).toEqual(sliced);
  expect(keep(was, [sliced])[0]?.items).toBe(was[0]?.items);
});

test("a kept value equals the new one whatever its shape", () => {
  const pairs: [unknown, unknown][] = [
    [{ a: 1, b: 2 }, { a: 1 }],
    [{ a: 1 }, { b: 1 }],
    [
      { a: { b: 1 }, c: Number.NaN },
      { a: { b: 2 }, c: Number.NaN },
    ],
    [
      [1, 2, 3],
      [1, 3],
    ],
    [undefined, [1]],
    [{ a: 1 }, [1]],
    [Uint8Array.of(1), Uint8Array.of(2)],
  ];
  // Bare numbers have no id and are met by index, so 3 is held against the old 2.
  for (const [was, now] of pairs) expect(keep(was, now)).toEqual(now);
});
