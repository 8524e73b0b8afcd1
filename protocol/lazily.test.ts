/*
 * Checks that an object from `lazily` is made at the first look and not before, and that messages
 * described that way come back unchanged from their bytes.
 */
import { create, fromBinary, toBinary } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import { BedSchema, BedState } from ".";
import { lazily } from "./lazily";

test("what is made lazily is made once, at the first look, and is then as if it had been there", () => {
  class Counter {
    count = 3;
    next = () => ++this.count;
    get twice() {
      return this.count * 2;
    }
  }
  const make = vi.fn(() => new Counter());
  const looks: [string, (it: Counter) => unknown, unknown][] = [
    ["a value", (it) => it.count, 3],
    ["a getter", (it) => it.twice, 6],
    ["whether it has one", (it) => "count" in it, true],
    ["whether it has none", (it) => "other" in it, false],
  ];
  // Every look gets an object of its own, as the first look fills it for good.
  for (const [what, look, found] of looks) {
    make.mockClear();
    const it = lazily(make);
    expect(make, what).not.toHaveBeenCalled();
    // The second look must not reach the proxy again, which a name that is not there would do if
    // the proxy were still in the prototype chain.
    expect([look(it), look(it)], what).toEqual([found, found]);
    expect(make, what).toHaveBeenCalledTimes(1);
  }
});

test("a message described lazily is written and read", () => {
  const bed = create(BedSchema, { id: "a", state: BedState.HELD, items: [{ name: "lamp" }] });
  expect(fromBinary(BedSchema, toBinary(BedSchema, bed))).toEqual(bed);
});
