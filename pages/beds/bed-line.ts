import { type Bed, type Printer, SliceState } from "../../protocol";
import { duration, grams, plural } from "../data/formats";
import { targetName } from "../data/targets";

/** A bed in one line: what is on it, what it is for and, once sliced, what it takes. */
export function bedLine(bed: Bed, printers: Printer[]): string {
  const { items, target, summary, sliceState, stale } = bed;
  const ready = items.length > 0 && sliceState === SliceState.READY && !stale;
  return [
    items.length === 0 ? "Nothing on it" : plural(items.length, "part"),
    targetName(target, printers),
    ready && summary ? `${duration(summary.estimateSeconds)}, ${grams(summary.grams)}` : "",
  ]
    .filter(Boolean)
    .join(" · ");
}
