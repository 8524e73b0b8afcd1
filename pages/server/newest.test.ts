/*
 * Checks `newest` against a fake server that gives at most two numbers a call: three take two
 * calls, 9 and 7, then 6 alone, which leaves `next` at 6n.
 */
import { expect, test } from "vitest";
import { newest } from "./newest";

test("a list is read as far as it is asked for, however little a server gives at once", async () => {
  const all = [9, 7, 6, 4, 3, 1];
  const page = async (before: bigint, limit: number) => {
    const older = all.filter((n) => !before || n < before);
    const items = older.slice(0, Math.min(limit, 2));
    return { items, next: BigInt(older.length > items.length ? (items.at(-1) ?? 0) : 0) };
  };
  expect(await newest(3, page)).toEqual({ items: [9, 7, 6], next: 6n });
  expect(await newest(50, page)).toEqual({ items: all, next: 0n });
});
