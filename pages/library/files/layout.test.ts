import { expect, test } from "vitest";
import { between, layOut, lineStep } from "./layout";

const group = (title: string, ids: string) => ({
  title,
  items: [...ids].map((id) => ({ id, name: id, changed: 0, added: 0 })),
});
// Three to a line:  a b / c d e / f / g
const { boxes, headings, height } = layOut(
  [group("", "ab"), group("Today", "cdef"), group("", "g")],
  320,
  { width: 100, height: 50, side: 10 },
);

test("groups stand under each other, with room for a heading or a gap", () => {
  expect(boxes.map(({ id, x, y }) => `${id} ${x} ${y}`)).toEqual([
    "a 10 10",
    "b 110 10",
    "c 10 92",
    "d 110 92",
    "e 210 92",
    "f 10 142",
    "g 10 204",
  ]);
  expect([headings, height]).toEqual([[{ title: "Today", y: 60 }], 264]);
});

test("only what reaches into sight is drawn", () => {
  expect([between(boxes, 0, 91), between(boxes, 60, 141), between(boxes, 142, 9999)]).toEqual([
    [0, 2],
    [2, 5],
    [5, 7],
  ]);
});

test("up and down lead to the tile in the next line, or to its last one", () => {
  const steps = (down: boolean) => [..."abcdefg"].map((_, at) => lineStep(boxes, at, down));
  expect(steps(true)).toEqual([2, 2, 3, 2, 1, 1, 7]);
  expect(steps(false)).toEqual([7, 7, 2, 2, 3, 3, 1]);
});
