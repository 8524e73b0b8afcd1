import { type Bed, BedState } from "../../../protocol";
import { newId } from "./random-id";

/** A new, empty plate of the same set, with the same settings and printers. */
export function plateLike(like: Bed): Bed {
  return {
    ...like,
    id: newId(),
    items: [],
    title: like.name || "Empty bed",
    state: BedState.HELD,
    sliceId: "",
    summary: undefined,
    variants: [],
    queued: 0,
    printed: 0,
    printingEarlier: false,
    printingVersion: 0,
    createdAt: 0n,
    stale: true,
  };
}
