/*
 * Turns storage reports, folders and moves into the words and numbers that are shown. The
 * functions keep no state and take their values from the messages, where counts and sizes are
 * bigints that become numbers only for the chart and the percentage.
 */
import {
  type StorageFolder,
  StorageKind,
  type StorageMove,
  type StorageReport,
} from "../../../protocol";
import { plural, size } from "../../data/formats";
import type { PieSlice } from "../statistics/ring";

/** What quarn keeps, in the order shown: the words for it, and for one of it. */
const KINDS: [kind: StorageKind, label: string, unit: string][] = [
  [StorageKind.TIMELAPSE, "Print timelapses", "frame"],
  [StorageKind.SLICES, "Slices", "file"],
  [StorageKind.PARTS, "Parts and revisions", "file"],
  [StorageKind.ONSHAPE, "Onshape shapes", "file"],
  [StorageKind.PICTURES, "Pictures", "picture"],
  [StorageKind.OTHER, "Other", "file"],
];

/** All kinds, those that take no room too. */
export function usesOf({ uses }: StorageReport): PieSlice[] {
  // Walks the fixed list rather than the report, so the order holds and a reported kind that is
  // not listed gets no row.
  return KINDS.map(([kind, label, unit]) => {
    // A kind missing from the report falls back to zeros, which give "None" and no count.
    const { bytes = 0n, files = 0n } = uses.find((use) => use.kind === kind) ?? {};
    return {
      label,
      value: Number(bytes),
      detail: bytes > 0n ? size(bytes) : "None",
      sub: files > 0n ? plural(files, unit) : undefined,
    };
  });
}

export function filesWords(files: number, bytes: number | bigint): string {
  return `${plural(files, "file")}, ${size(bytes)}`;
}

/** Whose disk a folder is on. */
export function diskWords({ own, drive }: StorageFolder, host: string): string {
  if (own) return `quarn’s folder on ${host}`;
  return drive ? `On ${drive}, attached to ${host}` : `On ${host}`;
}

export function movePercent({ doneBytes, totalBytes }: StorageMove): number {
  // Converted before dividing, as bigint division would drop the fraction and give 0 until the
  // end. A total of 0 gives 0 instead of NaN.
  return totalBytes > 0n ? (Number(doneBytes) / Number(totalBytes)) * 100 : 0;
}

export function moveWords({ from, waitingFor, doneBytes, totalBytes }: StorageMove): string {
  if (waitingFor) return `Waiting for ${waitingFor} to be connected to move the rest`;
  const places = `From ${from.join(" and ")}`;
  return totalBytes > 0n
    ? `${places}: ${size(doneBytes)} of ${size(totalBytes)}, each file checked`
    : places;
}
