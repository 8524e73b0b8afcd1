import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedPlateSchema, BedSchema } from "../../protocol";
import { polygon, raised } from "../mesh/shapes";
import { writeStl } from "../mesh/stl";
import { withRoom } from "./rooms";

const corner = (side: number) =>
  writeStl(
    raised(
      polygon([
        [0, 0],
        [side, 0],
        [0, side],
      ]),
      2,
    ),
  );

test("parts that grew are laid as the editor would, also where one stands in another's box", () => {
  const plate = create(BedPlateSchema, { width: 100, depth: 100, height: 100 });
  const files = new Map([
    ["small", corner(10)],
    ["large", corner(80)],
  ]);
  const laid = (...meshes: string[]) => {
    const items = meshes.map((previewSha256, i) => ({
      ...{ id: `${i}`, name: "Corner", previewSha256 },
      placement: { x: 2 + 30 * i, y: 2 },
    }));
    const bed = { ...create(BedSchema, { id: "bed", items }), plate };
    const changed = new Set(
      items.flatMap((item) => (item.previewSha256 === "large" ? item.id : [])),
    );
    const now = withRoom({ bed, changed, files });
    const kept = now?.items.filter(({ placement }, i) => placement?.x === items[i]?.placement.x);
    return now && [now.replaced, kept?.length];
  };
  expect(laid("small", "small", "small")).toEqual([0, 3]);
  // The first keeps its place, and the second is turned to stand in the corner left.
  expect(laid("large", "large")).toEqual([1, 1]);
  // Neither can stay where it was: one would stand on the small one, one over the edge.
  expect(laid("large", "small", "large")?.[0]).toBe(2);
  expect(laid("large", "large", "large")).toBeUndefined();
});
