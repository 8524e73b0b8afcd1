import { type Bed, SliceState } from "../../protocol";
import { plural } from "../data/formats";
import { type Named, targetName } from "../data/targets";
import { bedEstimate, filamentWords, isEmpty, slicing } from "./bed-words";

/** A bed in one line: what is on it, what it is for and, once sliced, what it takes. */
export function bedLine(bed: Bed, printers: readonly Named[]): string {
  const ready = !isEmpty(bed) && !slicing(bed) && bed.sliceState === SliceState.READY;
  return [
    isEmpty(bed) ? "Nothing on it" : plural(bed.items.length, "part"),
    targetName(bed.target, printers),
    ready ? taken(bed) : "",
  ]
    .filter(Boolean)
    .join(" · ");
}

function taken(bed: Bed): string {
  const { time, weight } = bedEstimate(bed);
  return `${time}, ${filamentWords(bed, weight)}`;
}
