import type { BedVersion } from "../../protocol";
import { dateTime, sentence } from "../data/formats";

/** What a version of a bed's plates is called in their history. */
export function versionSaid({ restored, what }: BedVersion, versions: BedVersion[]): string {
  if (!restored) return sentence(what);
  const back = versions.find(({ number }) => number === restored);
  return `Went back to ${back ? dateTime(back.at) : `version ${restored}`}`;
}

export function versionWhen({ at, by }: BedVersion): string {
  return `${dateTime(at)} · ${by || "quarn"}`;
}
