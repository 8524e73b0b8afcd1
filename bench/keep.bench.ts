import { create, fromBinary, toBinary } from "@bufbuild/protobuf";
import { keep, same } from "../pages/server/compare";
import { ListBedsResponseSchema } from "../protocol";
import { median } from "./median";

const BEDS = 5000;

const beds = Array.from({ length: BEDS }, (_, i) => ({
  id: `bed${i}`,
  title: `Bed ${i}`,
  items: Array.from({ length: 4 }, (_, k) => ({
    id: `item${i}/${k}`,
    name: "Clip.stl",
    placement: { x: 20 * k, y: 20 },
    rotation: { w: 1 },
  })),
  settings: { process: "0.20mm Standard", filament: "PLA Basic", color: "#00AE42" },
  target: { any: true },
  summary: { model: "X1C", grams: 21.5, estimateSeconds: 5400 },
  createdAt: BigInt(i),
}));

/** The list as a new answer of the server brings it, with the last bed changed. */
function answer(title: string) {
  const list = create(ListBedsResponseSchema, {
    beds: beds.with(-1, { ...(beds.at(-1) as (typeof beds)[0]), title }),
  });
  return fromBinary(ListBedsResponseSchema, toBinary(ListBedsResponseSchema, list)).beds;
}

/** Keeping what did not change of a long list, against only comparing it. */
export default async function measure(): Promise<string[]> {
  const was = answer("was");
  const now = answer("now");
  const comparing = median(() => same(was, now));
  const keeping = median(() => keep(was, now));
  const redrawn = keep(was, now).filter((bed, i) => bed !== was[i]).length;
  return [
    `keep over ${BEDS} beds with one change: ${(keeping / comparing).toFixed(2)} × a deep comparison (at most 2)`,
    `beds that are new objects after it: ${redrawn} (1)`,
  ];
}
