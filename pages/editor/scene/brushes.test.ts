import { expect, test } from "vitest";
import { ordered, strike, type Tool } from "./brushes";

test.each<[Tool, string, string]>([
  ["add", "1 2 3", "4"],
  ["remove", "1", "2 3 4"],
  ["erase", "1", ""],
])("%s leaves no triangle painted both ways, and walls alone", (tool, added, removed) => {
  const painting = { added: new Set([1, 2]), removed: new Set([3, 4]) };
  const facingDown = new Set([1, 2, 3, 4]);
  // The brush does not reach 1, and 9 is a wall; only what faces down takes paint.
  strike(tool, tool === "add" ? [2, 3, 9] : [2, 3, 4, 9], facingDown, painting);
  const lists = [painting.added, painting.removed].map((set) => ordered(set).join(" "));
  expect(lists).toEqual([added, removed]);
});
