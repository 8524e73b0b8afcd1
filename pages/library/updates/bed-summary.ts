/*
 * Puts into words how a bed that holds a part stands: one line of text and up to two badges. Empty
 * phrases are dropped before the line is joined. Each badge helper gives a list of none or one, so
 * that a missing badge simply adds nothing. The time comes in as `now`, and nothing is kept
 * between calls.
 */
import { BedState, type Known, type PartBed } from "../../../protocol";
import { ago, plural } from "../../data/formats";
import { bedLook, type Look } from "../../data/state-badges";

/** What is said of a bed that may be moved onto a part's new revision. */
interface BedSummary {
  line: string;
  badges: Look[];
}

/**
 * `satisfies` makes the compiler ask for a label for every known state, while the Partial type
 * keeps the lookup possibly undefined, which stateBadge relies on for other values.
 */
const STATES: Partial<Record<BedState, string>> = {
  [BedState.HELD]: "Held",
  [BedState.QUEUED]: "Queued",
  [BedState.PRINTING]: "Printing",
  [BedState.PRINTED]: "Printed",
  [BedState.FAILED]: "Failed",
} satisfies Record<Known<BedState>, string>;

/** `newest` is the number of the part's newest revision; 0 when it is not known. */
export function bedSummary(bed: PartBed, now: number, newest: number): BedSummary {
  const { folder, updatedAt, copies } = bed;
  const changed = updatedAt > 0 ? `Changed ${ago(updatedAt, now)}` : "";
  const several = copies > 1 ? `${copies} copies` : "";
  return {
    line: [folder, changed, printsWords(bed, now), several].filter(Boolean).join(" · "),
    badges: [...stateBadge(bed), ...revisionBadge(bed, newest)],
  };
}

function printsWords({ printed, lastPrintedAt }: PartBed, now: number): string {
  if (printed <= 0) return "Never printed";
  const times = printed === 1 ? "once" : `${printed} times`;
  return `Printed ${times}${lastPrintedAt > 0 ? `, last ${ago(lastPrintedAt, now)}` : ""}`;
}

function stateBadge({ state, queued }: PartBed): Look[] {
  const label = STATES[state];
  if (!label) return [];
  // The count is told for queued beds only: with 2 it reads "Queued, 2 prints waiting", while a
  // printing bed with prints queued still says just "Printing".
  const waiting = state === BedState.QUEUED && queued > 0;
  const { tone } = bedLook(state);
  return [{ tone, label: waiting ? `${label}, ${plural(queued, "print")} waiting` : label }];
}

function revisionBadge({ revisionNumber: number, behind }: PartBed, newest: number): Look[] {
  if (number <= 0) return [];
  if (!behind) {
    const tip = "This bed holds the newest revision quarn has of the part";
    return [{ tone: "neutral", label: `Revision ${number}, the newest`, tip }];
  }
  // `behind` alone decides that the revision is old. `newest` only words it, so a 0 gives
  // "Revision 1, an older one" instead of "Revision 1 of 0".
  const label =
    newest > number ? `Revision ${number} of ${newest}` : `Revision ${number}, an older one`;
  return [{ tone: "orange", label, tip: "This bed holds an older revision of the part" }];
}
