/*
 * Times two ways of going through a list of 5,000 beds, comparing it and keeping its unchanged
 * parts, and counts the beds that came out as new objects. Both lists are decoded from bytes on
 * their own and differ in one title, so they are equal in content nearly everywhere but share no
 * bed.
 */
import { create, fromBinary, toBinary } from "@bufbuild/protobuf";
import { keep, same } from "../pages/server/compare";
import { ListBedsResponseSchema } from "../protocol";
import type { Figure } from "../tools/figure";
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
  // The copy with another last bed leaves the shared array as it is, so the second answer starts
  // from the same beds as the first.
  const list = create(ListBedsResponseSchema, {
    beds: beds.with(-1, { ...(beds.at(-1) as (typeof beds)[0]), title }),
  });
  // Writing and reading the bytes makes fresh objects, as an answer over the network would.
  return fromBinary(ListBedsResponseSchema, toBinary(ListBedsResponseSchema, list)).beds;
}

/** Keeping what did not change of a long list, against only comparing it. */
export default async function measure(): Promise<Figure[]> {
  const was = answer("was");
  const now = answer("now");
  // The bed that differs is the last, so a comparison from the front has to pass the 4,999 equal
  // ones first.
  const comparing = median(() => same(was, now));
  const keeping = median(() => keep(was, now));
  // This compares identity and not content. A count of 0 would mean that the new title was lost,
  // and 2 that an unchanged bed was replaced; hence both limits are 1.
  const redrawn = keep(was, now).filter((bed, i) => bed !== was[i]).length;
  return [
    {
      what: "keeping 5,000 beds, beside comparing them",
      is: keeping / comparing,
      unit: "×",
      atMost: 2,
      why: "each is looked at once to be compared, and once more to be kept",
    },
    {
      what: "beds that are new objects after one change",
      is: redrawn,
      unit: "",
      atMost: 1,
      atLeast: 1,
      why: "the others would be drawn anew",
    },
  ];
}
