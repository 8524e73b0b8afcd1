/*
 * Checks that trimming the mesh store forgets the longest unused meshes by count, yet spares the
 * keys it is given.
 */
import { expect, test } from "vitest";
import { boxCorners } from "../geometry/box";
import { stlFile } from "../geometry/stl";
import { Meshes } from "./meshes";

test("of many small parts the last used are kept, and all that are used together", () => {
  const meshes = new Meshes();
  const keys = Array.from({ length: 200 }, (_, i) => `part ${i}`);
  for (const key of keys) meshes.take(key, stlFile(boxCorners(1, 1, 1)));
  meshes.trim(keys);
  expect(meshes.missing(keys)).toEqual([]);
  // With the cube that each store starts with, 201 meshes are held: parts 1 to 137 go, 64 stay.
  meshes.trim(["part 0"]);
  const missing = meshes.missing(keys);
  expect(missing.length).toBeGreaterThan(100);
  expect(missing).not.toContain("part 0");
  expect(missing).not.toContain("part 199");
});
