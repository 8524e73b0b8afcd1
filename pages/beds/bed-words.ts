import {
  type Bed,
  BedState,
  type SliceFilament,
  SliceState,
  type SliceSummary,
} from "../../protocol";
import { duration, grams } from "../data/formats";
import type { Look } from "../data/state-badges";

export function isEmpty({ items }: Bed): boolean {
  return items.length === 0;
}

/** The slicer is at work on it, or soon will be. */
export function slicing(bed: Bed): boolean {
  const { stale, sliceId, sliceState } = bed;
  const under = sliceState === SliceState.PENDING || sliceState === SliceState.SLICING;
  return !isEmpty(bed) && (stale || !sliceId || under);
}

/** The slicer could not slice it as it is now. */
export function sliceFailed(bed: Bed): boolean {
  return !isEmpty(bed) && !bed.stale && bed.sliceState === SliceState.FAILED;
}

/** How a bed stands by itself, where nothing more is known of its prints. */
export function bedBadge(bed: Bed): Look {
  const { state, queued, stale, sliceState, sliceError } = bed;
  switch (state) {
    case BedState.PRINTING:
      return { label: "Printing", tone: "blue" };
    case BedState.QUEUED: {
      if (queued <= 1) return { label: "Queued", tone: "neutral" };
      const tip = `It is in the queue ${queued} times: it prints that many times`;
      return { label: `Queued ×${queued}`, tone: "neutral", tip };
    }
    case BedState.PRINTED:
      return { label: "Printed", tone: "green" };
    case BedState.FAILED:
      return { label: "Failed", tone: "red", tip: "A print of it failed" };
  }
  if (isEmpty(bed)) {
    const tip = "Nothing is on it yet: put a part on it, then queue it";
    return { label: "Empty", tone: "gray", tip };
  }
  if (slicing(bed)) {
    const again = "It changed, so the slicer is slicing it again";
    return { label: "Slicing", tone: "blue", tip: stale ? again : "The slicer is working on it" };
  }
  if (sliceState === SliceState.FAILED) {
    return {
      label: "Slice failed",
      tone: "red",
      tip: sliceError || "The slicer could not slice it",
    };
  }
  return { label: "Not queued", tone: "gray", tip: "Nothing prints it until it is queued" };
}

/** Why a bed cannot be queued; empty when it can. */
export function notReady(bed: Bed): string {
  if (isEmpty(bed)) return "it is empty";
  return sliceFailed(bed) ? "its slice failed" : "";
}

/** It waits in the queue, prints or was printed. */
export const hasPrints = ({ state, queued, printed }: Bed): boolean =>
  state === BedState.PRINTING || queued + printed > 0;

/** Ends what is said of several beds that are queued, where some have prints already. */
export function onceMore(beds: readonly Bed[]): string {
  const full = beds.filter((bed) => !isEmpty(bed));
  const { length } = full.filter(hasPrints);
  return full.length > 1 && length > 0 ? `, ${length} of them once more` : "";
}

/** The filaments it is printed with, without those that are only loaded. */
function printed({ summary }: Bed): SliceFilament[] {
  return summary?.filaments.filter(({ unused }) => !unused) ?? [];
}

/** The one colour it prints in; empty when there is none, or are several. */
export function bedColor(bed: Bed): string {
  const [only, ...others] = printed(bed);
  return (others.length === 0 && only?.color) || bed.settings?.color || "";
}

/** The filaments of a bed that prints in several. */
export function bedColors(bed: Bed): SliceFilament[] {
  const filaments = printed(bed);
  return filaments.length > 1 ? filaments : [];
}

export function filamentWords(bed: Bed, weight: string): string {
  return [weight, bed.summary?.material].filter(Boolean).join(" ") + colorWords(bed);
}

function colorWords(bed: Bed): string {
  if (bed.settings?.anyFilament) return ", any filament";
  const { length } = bedColors(bed);
  if (length > 0) return ` in ${length} colors`;
  return bedColor(bed) ? "" : ", any color";
}

interface Estimate {
  time: string;
  weight: string;
}

/** What a bed takes; from the least to the most where printers differ. */
export function bedEstimate({ variants, summary }: Bed): Estimate {
  const ready = variants.flatMap(({ sliceState, summary }) =>
    sliceState === SliceState.READY && summary ? summary : [],
  );
  const summaries = ready.length > 0 ? ready : summary ? [summary] : [];
  const range = (of: (summary: SliceSummary) => number, words: (value: number) => string) => {
    if (summaries.length === 0) return "—";
    const values = summaries.map(of);
    const ends = [Math.min(...values), Math.max(...values)];
    return [...new Set(ends.map(words))].join(" to ");
  };
  return {
    time: range(({ estimateSeconds }) => estimateSeconds, duration),
    weight: range((one) => one.grams, grams),
  };
}
