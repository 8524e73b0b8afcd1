import type { MovedBed, UpdatePartResponse } from "../../../protocol";
import { plural } from "../../data/formats";

export interface Outcome {
  summary: string;
  /** The beds that keep the revision they had. */
  failed: { title: string; why?: string; details?: string[] } | undefined;
  /** What is to be looked at on the others: copies that were put elsewhere, or lost their paint or the face of a text. */
  notes: string[];
}

/** What came of bringing in a part as it now is, for the part and for the beds that hold it. */
export function outcomeOf({ created, revision, beds }: UpdatePartResponse): Outcome {
  const newest = revision?.number ? `revision ${revision.number}` : "the newest revision";
  const head = created
    ? `Brought in ${newest}`
    : `The part has the same shape as ${newest}, so there is no new revision`;
  return {
    summary: beds.length > 0 ? `${head}. ${movedWords(beds)}.` : `${head}.`,
    failed: failedBeds(beds.filter(({ moved }) => !moved)),
    notes: [
      replacedWords(beds.reduce((sum, { replaced }) => sum + replaced, 0)),
      lostWords(
        "The supports painted on it were for the old shape and are gone.",
        beds.filter(({ unpainted }) => unpainted > 0),
      ),
      lostWords(
        "The new shape has no flat face where its text or id was put.",
        beds.filter(({ unmarked }) => unmarked > 0),
      ),
    ].filter(Boolean),
  };
}

function movedWords(beds: readonly MovedBed[]): string {
  const moved = beds.filter((bed) => bed.moved).length;
  if (moved === 0) return beds.length === 1 ? "The bed was not moved" : "No bed was moved";
  const all = beds.length === 1 ? "The bed" : `All ${beds.length} beds`;
  return `${moved === beds.length ? all : `${moved} of ${beds.length} beds`} moved onto it`;
}

function failedBeds(beds: readonly MovedBed[]): Outcome["failed"] {
  const [only, ...others] = beds;
  if (!only) return undefined;
  if (others.length === 0) return { title: `${only.title} could not be moved`, why: only.error };
  return {
    title: `${plural(beds.length, "bed")} could not be moved`,
    details: beds.map(({ title, error }) => (error ? `${title}: ${error}` : title)),
  };
}

function replacedWords(count: number): string {
  if (count === 0) return "";
  const [they, were] = count === 1 ? ["it", "was"] : ["they", "were"];
  return `${plural(count, "copy", "copies")} did not fit where ${they} ${were} with the new shape, and ${were} placed again. Look at the beds before they print.`;
}

function lostWords(lost: string, beds: readonly MovedBed[]): string {
  if (beds.length === 0) return "";
  const titles = beds.map(({ title }) => title).join(", ");
  const them = beds.length === 1 ? "it prints" : "they print";
  return `${lost} Look at ${titles} before ${them}.`;
}
