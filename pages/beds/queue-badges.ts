import { type Bed, type Job, type JobLine, JobState } from "../../protocol";
import { orWords } from "../data/formats";
import type { Look } from "../data/state-badges";
import { bedBadge } from "./bed-words";

/** The most printers that a line badge names. */
const NAMED = 3;

type NameOf = (printerId: string) => string;

/** Where one bed's prints stand. */
export interface Standing {
  /** The places of its prints among all that are ready, from 1. */
  ready: number[];
  /** How many are kept for later. */
  later: number;
  /** For each print that is starting or running, its printer's name; empty when not known. */
  printing: string[];
}

export interface FolderStanding {
  /** Prints of its beds. */
  ready: number;
  /** Prints of its beds. */
  later: number;
  /** Beds of which a print is starting or running. */
  printing: number;
}

const ENDINGS: Record<number, string> = { 1: "st", 2: "nd", 3: "rd" };

export function ordinal(n: number): string {
  const teen = n % 100 >= 11 && n % 100 <= 13;
  return `${n}${(!teen && ENDINGS[n % 10]) || "th"}`;
}

/** Where a ready print goes next, from its places in the printers' lines. */
export function lineBadge(lines: Pick<JobLine, "printerId" | "place">[], name: NameOf): Look {
  if (lines.length === 0) {
    const tip = "No printer can take it as things stand: the row says why. Mend that and it goes.";
    return { label: "No printer can take it", tone: "orange", tip };
  }
  const best = Math.min(...lines.map(({ place }) => place));
  const first = lines.filter(({ place }) => place === best).map(({ printerId }) => name(printerId));
  const on = first.length > NAMED ? `${first.length} printers` : orWords(first);
  const places = lines.map(({ printerId, place }) => `${name(printerId)} ${ordinal(place)}`);
  const each = `Its place in each line: ${places.join(", ")}.`;
  if (best > 1) {
    const tip = `Prints ahead of it would go there first. ${each}`;
    return { label: `${ordinal(best)} on ${on}`, tone: "neutral", tip };
  }
  const starts = first.length > 1 ? "Any of them starts" : `${first[0]} starts`;
  const tip = `${starts} it next, once its plate is clear and its print done. ${each}`;
  return { label: `Next on ${on}`, tone: "green", tip };
}

/** By bed, where its prints stand; beds without a print are left out. */
export function standings(queue: Job[], running: Job[], name: NameOf): Map<string, Standing> {
  const beds = new Map<string, Standing>();
  const of = (bedId: string) => {
    const standing = beds.get(bedId) ?? { ready: [], later: 0, printing: [] };
    beds.set(bedId, standing);
    return standing;
  };
  const printer = ({ printerId }: Job) => (printerId ? name(printerId) : "");
  // The two lists come one by one, and a print that has just begun may be in both.
  const begun = new Set(running.map(({ id }) => id));
  let place = 0;
  for (const job of queue) {
    if (!job.bedId || begun.has(job.id)) continue;
    const standing = of(job.bedId);
    if (job.state === JobState.STARTING) standing.printing.push(printer(job));
    else if (job.later) standing.later++;
    else standing.ready.push(++place);
  }
  for (const job of running) if (job.bedId) of(job.bedId).printing.push(printer(job));
  return beds;
}

export function standingBadges(standing: Standing | undefined): Look[] {
  if (!standing) return [];
  const { ready, later, printing } = standing;
  const badges: Look[] = [];
  if (printing.length > 0) badges.push(printingBadge(printing.filter(Boolean)));
  if (ready.length > 0) badges.push(readyBadge(ready));
  if (later > 0) {
    const tip = "Kept in the queue, and nothing starts it until you move it up to Ready";
    badges.push({ label: later > 1 ? `Later ×${later}` : "Later", tone: "orange", tip });
  }
  return badges;
}

function printingBadge(names: string[]): Look {
  if (names.length === 0) return { label: "Printing", tone: "blue" };
  if (names.length === 1) return { label: `Printing on ${names[0]}`, tone: "blue" };
  const tip = `Printing on ${orWords(names)}`;
  return { label: `Printing on ${names.length} printers`, tone: "blue", tip };
}

function readyBadge(places: number[]): Look {
  const rest = "of the prints that will start by themselves";
  const [first] = places;
  if (places.length === 1)
    return { label: `Queued #${first}`, tone: "green", tip: `#${first} ${rest}` };
  const all = orWords(places.map((place) => `#${place}`));
  const tip = `In the queue ${places.length} times, at ${all} ${rest}`;
  return { label: `Queued #${first} ×${places.length}`, tone: "green", tip };
}

export function folderStanding(beds: (Standing | undefined)[]): FolderStanding {
  const total = { ready: 0, later: 0, printing: 0 };
  for (const standing of beds) {
    if (!standing) continue;
    total.ready += standing.ready.length;
    total.later += standing.later;
    if (standing.printing.length > 0) total.printing++;
  }
  return total;
}

export function folderBadges({ ready, later, printing }: FolderStanding): Look[] {
  const badges: Look[] = [];
  if (printing > 0) {
    const one = printing === 1;
    const tip = one ? "A bed in it is printing" : `${printing} beds in it are printing`;
    badges.push({ label: one ? "Printing" : `Printing ×${printing}`, tone: "blue", tip });
  }
  const prints = (n: number) => (n === 1 ? "A print" : `${n} prints`);
  if (ready > 0) {
    const tip = `${prints(ready)} of the beds in it will start by themselves`;
    badges.push({ label: `Queued ×${ready}`, tone: "green", tip });
  }
  if (later > 0) {
    const tip = `${prints(later)} of the beds in it ${later === 1 ? "is" : "are"} kept in Later`;
    badges.push({ label: `Later ×${later}`, tone: "orange", tip });
  }
  return badges;
}

/** Where the bed's prints stand, else how the bed itself does. */
export function bedBadges(bed: Bed, standing: Standing | undefined): Look[] {
  const badges = standingBadges(standing);
  return badges.length > 0 ? badges : [bedBadge(bed)];
}
