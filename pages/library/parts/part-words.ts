/*
 * Puts what is known of a library part into short labelled texts and badges. The rows for a part
 * are gathered in a fixed order: where it comes from, what the registry says, its history, then
 * its newest file and mesh. Each group comes from a helper that returns an empty list when it has
 * nothing to say, so the lists can simply be spread together. Nothing here is stored; callers pass
 * the current time where texts depend on it.
 */
import { type Entry, type Job, RegistryState, type Revision } from "../../../protocol";
import { dateTime, dims, plural, size } from "../../data/formats";
import { onshapeVersion } from "../../data/onshape-links";
import { newerWords } from "../../prints/badges";
import { BY_NAME, fileWhere, onshapeWhere } from "./part-items";
import { registryBadge } from "./registry-words";

/** A revision in one line: when its file was changed, what of Onshape it is, and how large. */
export function revisionLine(revision: Revision, now: number): string {
  const { modifiedAt, createdAt, onshape } = revision;
  // Only the pieces that exist are joined, so a revision without Onshape data gives just its date
  // and size, with no stray dots between. A modifiedAt that is zero or unset falls back to
  // createdAt.
  return [
    dateTime(modifiedAt || createdAt, now),
    onshape && onshapeVersion(onshape),
    onshape?.microversion && `microversion ${onshape.microversion}`,
    size(revision.size),
  ]
    .filter(Boolean)
    .join(" · ");
}

/** When the last print of a bed began. */
export function printedOn(bed: string, prints: readonly Job[] = []): string {
  // A print still running counts, because its endedAt differs from its startedAt.
  const times = prints
    // One that was stopped on its way to the printer ends as it begins.
    .filter(({ bedId, startedAt, endedAt }) => bedId === bed && startedAt && startedAt !== endedAt)
    .map(({ startedAt }) => Number(startedAt));
  // The length check matters, since Math.max of nothing is -Infinity.
  return times.length > 0 ? `printed ${dateTime(Math.max(...times))}` : "not printed";
}

/** Something known of a part: its words, or the badge that says it. */
interface PartFact {
  label: string;
  value?: string | undefined;
  mono?: boolean;
  badge?: { label: string; tone: "neutral" | "orange"; tip: string };
}

export function partFacts(entry: Entry, revisions: readonly Revision[], now: number): PartFact[] {
  // Relies on the revisions being sorted newest first. With a single revision both are the same
  // one; with none both are undefined, and the rows that need them are left out.
  const [newest, first] = [revisions[0], revisions.at(-1)];
  const { addedBy, revisionCount, printCount, lastPrintedAt } = entry;
  const printed = `${plural(printCount, "time")}, last ${dateTime(lastPrintedAt, now)}`;
  return [
    ...sourceFacts(entry),
    ...registryFacts(entry),
    ...(addedBy ? [{ label: "Added by", value: addedBy }] : []),
    ...(first ? [{ label: "Added", value: dateTime(first.createdAt, now) }] : []),
    ...(newest ? [{ label: "Modified", value: dateTime(newest.createdAt, now) }] : []),
    { label: "Revisions", value: String(revisionCount) },
    { label: "Printed", value: printCount > 0 ? printed : "Never" },
    ...(newest ? [{ label: "File", value: size(newest.size) }] : []),
    ...meshFacts(newest),
  ];
}

function sourceFacts(entry: Entry): PartFact[] {
  // An Onshape source wins: file details are looked up only for entries without one.
  if (entry.onshape) {
    const { place, state } = onshapeWhere(entry.onshape);
    return [
      { label: "Onshape", value: place },
      { label: "State", value: state },
    ];
  }
  const { computer, path } = fileWhere(entry);
  if (!computer) return [{ label: "Source", value: BY_NAME }];
  return [
    { label: "Computer", value: computer },
    { label: "Path", value: path, mono: true },
  ];
}

function registryFacts(entry: Entry): PartFact[] {
  const registration = entry.latest?.registration;
  const badge = registryBadge(entry);
  // A changed state shows its badge in place of a version, and none of the rows below.
  if (registration?.state === RegistryState.CHANGED && badge) return [{ label: "Version", badge }];
  if (registration?.state !== RegistryState.KNOWN) return [];
  const { version, versionMark, versionMessage, behind, codeMark, codes, variant } = registration;
  const { newestMark, newestMessage } = registration;
  // An empty message stays empty, so no colon is left hanging after the version.
  const message = versionMessage && `: ${versionMessage}`;
  // The message is blanked here because it goes into the tip of the badge instead of its label.
  const newer = newerWords({ ...registration, newestMessage: "" });
  return [
    { label: "Version", value: `${versionMark} (${version})${message}` },
    ...(behind && newestMark
      ? [{ label: "Newest", badge: { label: newer, tone: "orange", tip: newestMessage } as const }]
      : []),
    ...(codeMark
      ? [{ label: "Codes", value: codes.map(({ code, name }) => `${code}: ${name}`).join(", ") }]
      : []),
    ...(variant ? [{ label: "Variant", value: variant }] : []),
  ];
}

function meshFacts(newest: Revision | undefined): PartFact[] {
  if (!newest?.mesh) return [];
  // Dividing by 1000 turns cubic millimetres into cm³: 12340 is shown as 12.3 cm³.
  const { x, y, z, volume, triangles } = newest.mesh;
  return [
    { label: "Size", value: dims(x, y, z) },
    { label: "Volume", value: `${(volume / 1000).toFixed(1)} cm³` },
    { label: "Triangles", value: triangles.toLocaleString() },
  ];
}
