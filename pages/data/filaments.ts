import { create } from "@bufbuild/protobuf";
import { type Printer, type Tray, TraySchema, TraySource } from "../../protocol";
import type { Time } from "./formats";

/** The index of the tray that stands for the external reel holder. */
const EXTERNAL = 254;
const UNLOAD = 255;

/** What a printer said of a tray is "stale" after this long. */
const STALE_MS = 15 * 60_000;

export function trayName({ external, index }: Tray): string {
  return external ? "External reel" : `AMS slot ${index + 1}`;
}

export type MaterialFamily = "pla" | "petg" | "abs" | "tpu" | "other";

const families: [beginning: string, family: MaterialFamily][] = [
  ["PLA", "pla"],
  ["PETG", "petg"],
  ["ABS", "abs"],
  ["ASA", "abs"],
  ["TPU", "tpu"],
];

export function materialFamily(material: string): MaterialFamily {
  const name = material.trim().toUpperCase();
  return families.find(([beginning]) => name.startsWith(beginning))?.[1] ?? "other";
}

export function recordState({ confirmedAt }: Tray, now: Time): "unknown" | "stale" | "known" {
  const at = Number(confirmedAt);
  if (at === 0) return "unknown";
  return Number(now) - at > STALE_MS ? "stale" : "known";
}

/** How it is known what a tray holds. */
export function sourceWords({ material, source }: Tray): string {
  if (!material) return "";
  if (source === TraySource.TAG) return "Read from the reel's tag";
  return source === TraySource.HAND ? "Set by hand" : "";
}

/** The trays whose filament a person may set: the external holder is always one. */
export function settable(trays: Tray[]): Tray[] {
  if (trays.some(({ external }) => external)) return trays;
  return [...trays, create(TraySchema, { index: EXTERNAL, external: true, remainingPercent: -1 })];
}

/** The sentence for a filament change under way; empty when there is none. */
export function changeWords({ filamentChange, headSeesFilament }: Printer): string {
  if (!filamentChange) return "";
  const words = `${changeName(filamentChange.to)}: ${filamentChange.step}.`;
  if (headSeesFilament === undefined) return words;
  return `${words} The head’s sensor sees ${headSeesFilament ? "" : "no "}filament.`;
}

function changeName(to: number): string {
  if (to === UNLOAD) return "Unloading filament";
  if (to === EXTERNAL) return "Loading the external reel";
  return to >= 0 ? `Loading AMS slot ${to + 1}` : "Changing filament";
}
