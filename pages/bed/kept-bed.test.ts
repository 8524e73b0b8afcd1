/*
 * Pins down which routes change what the bed page is told, and which bed it gets before any visit.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedSchema, JobSchema } from "../../protocol";
import { arrived, likely } from "./kept-bed";

test("the bed page follows the routes that lead to a bed", () => {
  // The empty name between the commas is dropped, and only the value "queue" arranges.
  const first = arrived(undefined, ["bed", "a"], new URLSearchParams("view=x,,y&arrange=queue"));
  expect(first).toEqual({ id: "a", view: ["x", "y"], opening: 1, arranging: true });
  const away = arrived(first, ["queue"], new URLSearchParams());
  expect(away).toBe(first);
  expect(arrived(away, ["bed", "a"], new URLSearchParams("arrange=1"))).toEqual({
    id: "a",
    view: [],
    opening: 2,
    arranging: false,
  });
});

test("it is made ready with the bed that prints next, else with one that holds something", () => {
  const bed = (id: string, parts = 0) =>
    create(BedSchema, { id, items: Array.from({ length: parts }, () => ({})) });
  // The first job's bed is not among the beds, so "b" is next, though it holds nothing.
  const queue = ["gone", "b"].map((bedId) => create(JobSchema, { bedId }));
  const beds = [bed("a"), bed("b"), bed("c", 2)];
  expect(likely(queue, beds)).toMatchObject({ id: "b", opening: 0 });
  expect(likely([], beds)?.id).toBe("c");
  expect(likely([], beds.slice(0, 2))).toBeUndefined();
});
