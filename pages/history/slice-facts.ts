import type { Slice, SliceSettings, SliceSource } from "../../protocol";
import { dateTime, duration, grams } from "../data/formats";
import { onshapeVersion } from "../data/onshape-links";
import { sliceWords } from "../prints/slice-words";

/** A part and the revision of it that was printed, as far as the library still has them. */
export type PrintedPart = Pick<SliceSource, "entry" | "revision">;

interface SliceFact {
  label: string;
  value: string;
  mono?: boolean;
}

/** What was set for a slice, apart from its colour. */
export function settingsFacts(settings: SliceSettings): Record<"before" | "after", SliceFact[]> {
  const { model, nozzle, process, filament, overrides } = settings;
  const printer = [model, nozzle && `${nozzle} mm nozzle`].filter(Boolean).join(", ");
  return {
    before: [
      { label: "Printer", value: printer },
      { label: "Process", value: process },
      { label: "Filament", value: filament },
    ],
    after: [
      { label: "Plate type", value: sliceWords.plateType(settings) },
      { label: "Supports", value: sliceWords.supports(settings) },
      { label: "Infill", value: sliceWords.infill(settings) },
      { label: "Walls", value: sliceWords.walls(settings) },
      { label: "Brim", value: sliceWords.brim(settings) },
      ...Object.entries(overrides).map(([label, value]) => ({ label, value, mono: true })),
    ],
  };
}

/** When it was sliced, and what the slicer said of it. */
export function slicerFacts(slice: Slice, now: number): SliceFact[] {
  const { finishedAt, createdAt, summary, warning } = slice;
  const sliced = finishedAt
    ? dateTime(finishedAt, now)
    : `Not finished (made ${dateTime(createdAt, now)})`;
  const facts = [{ label: "Sliced", value: sliced }];
  if (summary) {
    const { estimateSeconds, grams: weight, material } = summary;
    const estimate = `${duration(estimateSeconds)}, ${grams(weight)} of ${material || "filament"}`;
    facts.push({ label: "Estimate", value: estimate });
  }
  if (warning) facts.push({ label: "Slicer says", value: warning });
  return facts;
}

/** Which revision of a part was printed, and since when the library has it. */
export function revisionWords({ entry, revision }: PrintedPart, now: number): string {
  if (!revision) return "";
  const { number, onshape, modifiedAt, createdAt } = revision;
  const which = onshape
    ? `Onshape ${onshapeVersion(onshape)}, revision ${number}`
    : `revision ${number} of ${entry?.revisionCount ?? 1}`;
  const came = onshape ? "imported" : "added";
  return `${which}, ${came} ${dateTime(modifiedAt || createdAt, now)}`;
}
