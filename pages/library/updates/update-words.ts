import type { Bed, Entry } from "../../../protocol";
import { isStillToPrint } from "../../../rules/still-to-print";
import { ago } from "../../data/formats";

/** What was checked longer ago is checked again when its part is opened. */
const CHECK_AGAIN_MS = 5 * 60_000;

/** Whether a part follows a workspace of its document, or the versions; nothing for other parts. */
export function updateKind({ onshape }: Entry): "workspace" | "version" | undefined {
  if (onshape?.workspaceId) return "workspace";
  return onshape?.versionId ? "version" : undefined;
}

export function needsCheck(entry: Entry, now: number): boolean {
  if (!updateKind(entry)) return false;
  return now - Number(entry.update?.checkedAt ?? 0) > CHECK_AGAIN_MS;
}

/** Whether a bed is still to print, and that with an older revision of the part. */
export function needsUpdate(bed: Bed, { id, latest }: Entry): boolean {
  const isOld = (number: number) => number > 0 && number < (latest?.number ?? 0);
  return (
    isStillToPrint(bed) &&
    bed.items.some(({ entryId, revisionNumber }) => entryId === id && isOld(revisionNumber))
  );
}

/** A version's name without what is said of it, as "V2" of "V2 - thicker walls". */
function shortVersion(name: string): string {
  return name.split(" - ", 1)[0]?.trim() || name.trim();
}

export function updateBadge(
  entry: Entry,
): { label: string; tone: "blue" | "orange"; tip: string } | undefined {
  const { update } = entry;
  const isVersion = updateKind(entry) === "version";
  if (update?.changed) {
    const tip = isVersion
      ? "A newer version in Onshape changes this part"
      : "This part has changed in Onshape since quarn brought it in";
    return { label: "Update", tone: "blue", tip };
  }
  if (!update?.gone) return undefined;
  const tip =
    isVersion && update.versionId
      ? "The newer version in Onshape no longer has this part"
      : "This part is not in its Onshape document any more";
  return { label: "Gone from Onshape", tone: "orange", tip };
}

/** What the button says that brings in the part as it now is; empty when there is nothing new. */
export function getWords(entry: Entry): string {
  if (!entry.update?.changed) return "";
  if (updateKind(entry) === "workspace") return "Get it";
  return `Update to ${shortVersion(entry.update.versionName) || "the newer version"}`;
}

interface UpdateFact {
  label: string;
  value: string;
}

interface UpdateWords {
  facts: UpdateFact[];
  note: string;
  checked: string;
}

export function updateWords(entry: Entry, now: number): UpdateWords {
  const checkedAt = entry.update?.checkedAt ?? 0n;
  const kind = updateKind(entry);
  const isGone = Boolean(entry.update?.gone && !entry.update.changed);
  const isWholeGone = isGone && !(kind === "version" && entry.update?.versionId);
  return {
    facts: kind ? [...ownVersion(entry), ...newsFacts(entry, now)] : [],
    note:
      kind && isWholeGone
        ? "The part is not in its Onshape document any more, so there is nothing to get. Beds that hold it keep the revision they have."
        : "",
    checked: checkedAt > 0 ? `Checked ${ago(checkedAt, now)}` : "Not checked yet",
  };
}

function ownVersion(entry: Entry): UpdateFact[] {
  if (updateKind(entry) !== "version") return [];
  return [{ label: "On", value: shortVersion(entry.onshape?.versionName ?? "") || "Not named" }];
}

function newsFacts(entry: Entry, now: number): UpdateFact[] {
  const { update } = entry;
  if (!update) return [];
  const isVersion = updateKind(entry) === "version";
  const newer = shortVersion(update.versionName) || "A newer version";
  if (update.changed) {
    const changedAt = update.changedAt > 0 ? ago(update.changedAt, now) : "Not known";
    return isVersion
      ? [{ label: "Newer version", value: `${newer} changes it` }]
      : [{ label: "Changed in Onshape", value: changedAt }];
  }
  if (update.gone) {
    return isVersion && update.versionId
      ? [{ label: "Newer version", value: `${newer} removes it` }]
      : [{ label: "In Onshape", value: "Gone from Onshape" }];
  }
  if (update.error) return [];
  return isVersion
    ? [{ label: "Newer version", value: "None" }]
    : [{ label: "With Onshape", value: "Up to date" }];
}
