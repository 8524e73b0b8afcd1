/*
 * Lays copies of one L-shaped part on a single bed and checks that `arrange` keeps them all there
 * and adds no note. The items share one mesh, found by its key.
 */
import { expect, test } from "vitest";
import type { EngineItem } from "../../pages/editor/engine/records";
import { polygon, raised } from "../quarn/mesh/shapes";
import { writeStl } from "../quarn/mesh/stl";
import { arrange } from "./layouts";
import { Meshes } from "./meshes";

const meshes = new Meshes();
const ell = [
  [0, 0],
  [60, 0],
  [60, 20],
  [20, 20],
  [20, 60],
  [0, 60],
] as const;
meshes.take("ell", writeStl(raised(polygon(ell), 10)));

const marks = { engrave: false, uid: "", text: "", choice: 0, depth: 0, textMarks: [] };
const item = (id: number): EngineItem => ({
  id: `${id}`,
  part: "ell",
  mesh: "ell",
  name: "",
  marks,
});

test("24 L shapes are nested on one plate", () => {
  const bed = {
    id: "bed",
    room: { w: 256, h: 256, several: false },
    held: true,
    items: Array.from({ length: 24 }, (_, i) => item(i)),
  };
  const asks = { set: { beds: [bed] }, bed: "bed", ids: [], byPart: false, every: false };
  const { set, note } = arrange(asks, meshes);
  // By their 60 × 60 boxes the parts would need 24 × 3600 = 86,400 of the plate's 65,536; the
  // shapes themselves cover 24 × 2000 = 48,000.
  expect(set.beds.map(({ items }) => items.length)).toEqual([24]);
  expect(note).toBeUndefined();
});
