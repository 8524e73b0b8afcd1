// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { recall, recallJson, remember, whenKept } from "./page-storage";

test("a store that refuses keeps nothing and fails nobody", () => {
  remember("a", '{"b":1}');
  expect([recall("a"), recallJson("a")]).toEqual(['{"b":1}', { b: 1 }]);
  expect([recall("none"), recallJson("none")]).toEqual([undefined, undefined]);
  // Without a store each access throws; the error is caught, so writing does nothing and reading
  // gives undefined.
  vi.stubGlobal("localStorage", undefined);
  remember("a", "2");
  expect(recall("a")).toBeUndefined();
});

test("other pages' changes are told by key", () => {
  const changed = vi.fn();
  const stop = whenKept("a", changed);
  // Two of the three events count: the key itself, and null, which stands for a store that was
  // cleared. The change to "b" is passed over.
  for (const key of ["a", "b", null]) dispatchEvent(new StorageEvent("storage", { key }));
  expect(changed).toHaveBeenCalledTimes(2);
  stop();
  dispatchEvent(new StorageEvent("storage", { key: "a" }));
  expect(changed).toHaveBeenCalledTimes(2);
});
