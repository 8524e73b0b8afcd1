/*
 * Runs the real engine operations in the test's own thread, in place of a worker, to see which
 * parts a check reports.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import { Meshes } from "../../../engine/meshes";
import { run } from "../../../engine/operations";
import type { Action } from "../../../engine/records";
import { block, stlOf } from "../../../geometry/test-stl";
import { BedItemSchema, BedSchema } from "../../../protocol";
import { misplaced } from "./layouts";

const meshes = new Meshes();
vi.mock("./run", () => ({
  // The round trip through JSON drops undefined fields, as the text sent to a worker does.
  run: async (action: Action) => run(JSON.parse(JSON.stringify(action)), meshes),
}));

test("parts that lie on one another are misplaced, and one too large for any place is not", async () => {
  meshes.take("cube", stlOf(block([0, 0, 0], [20, 20, 20])));
  meshes.take("bar", stlOf(block([0, 0, 0], [900, 20, 20])));
  const part = (id: string, x: number, previewSha256 = "cube") =>
    create(BedItemSchema, { id, previewSha256, placement: { x, y: 5 } });
  // Cubes 20 wide at 5 and 15 overlap; "loose" shares the spot of "c" until its placement goes.
  const items = [part("a", 5), part("b", 15), part("c", 60), part("loose", 60)];
  delete items[3]?.placement;
  const beds = [items, [part("bar", 5, "bar")]];
  const plates = beds.map((items, i) => create(BedSchema, { id: `${i}`, items }));
  expect(await misplaced(plates)).toEqual(new Set(["a", "b"]));
});
