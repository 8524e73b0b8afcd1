import { type Job, JobState, type SlicePart } from "../../protocol";
import { dateTime, duration } from "../data/formats";

const ENDED = [JobState.SUCCEEDED, JobState.FAILED, JobState.CANCELED];

export function hasEnded({ state }: Job): boolean {
  return ENDED.includes(state);
}

/** What a print is called where it is told that it was queued. */
export function calledBed({ name }: Job): string {
  return name || "the bed";
}

export function startedWords({ startedAt, state }: Job, now: number): string {
  if (!startedAt && state === JobState.QUEUED) return "Not started yet";
  return dateTime(startedAt, now);
}

/** How long it printed; nothing until it has ended. */
export function tookWords({ startedAt, endedAt }: Job): string {
  return startedAt && endedAt ? duration((endedAt - startedAt) / 1000n) : "";
}

export function progressWords({ percent, layer, totalLayers }: Job): string {
  return totalLayers ? `${percent}%, layer ${layer} of ${totalLayers}` : `${percent}%`;
}

/** Who ended a print that did not end by itself. */
export function endedByWords({ state, endedBy }: Job): string {
  return state === JobState.SUCCEEDED ? "" : endedBy;
}

export function partWords({ copies, name }: SlicePart): string {
  return copies > 1 ? `${copies} × ${name}` : name;
}

const TOLD =
  /layer_height|infill_density|wall_loops|enable_support|support_type|filament_type|curr_bed_type|settings_id|brim_type|print_sequence|nozzle_temperature$|hot_plate_temp$/;

/** Those of a printer's many settings that tell how a print was sliced. */
export function toldSettings(
  settings: Readonly<Record<string, string>>,
): { label: string; value: string }[] {
  return Object.entries(settings)
    .filter(([key]) => TOLD.test(key))
    .map(([key, value]) => ({ label: key.replaceAll("_", " "), value }));
}
