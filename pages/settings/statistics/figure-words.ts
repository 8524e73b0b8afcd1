import { duration } from "../../data/formats";

export const NONE = "None";

export function weight(grams: number): string {
  if (!(grams > 0)) return "0 g";
  if (grams < 10) return `${grams.toFixed(1)} g`;
  return grams < 1000 ? `${Math.round(grams)} g` : `${(grams / 1000).toFixed(2)} kg`;
}

export const share = (fraction: number | null): string =>
  fraction === null ? NONE : `${Math.round(fraction * 100)}%`;

/** A time that is short, but not none, is told as a second. */
export const span = (ms: number | null): string =>
  ms && ms > 0 ? duration(Math.max(1000, ms) / 1000) : NONE;

/** For a narrow column; nothing where there is none. */
export function brief(seconds: number | null): string {
  if (!seconds || seconds <= 0) return "";
  if (seconds < 3600) return `${Math.max(1, Math.round(seconds / 60))} min`;
  return `${(seconds / 3600).toFixed(1)} h`;
}
