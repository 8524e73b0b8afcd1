import type { BedItem } from "../../protocol";
import { sentence } from "../data/formats";
import { shortName } from "../data/names";
import type { PartProblem, Problems } from "../editor/engine-calls/check";
import type { ItemMark } from "../editor/engine-calls/from-engine";
import type { ItemMarks } from "../editor/marks/item-marks.svelte";

/** A line that is said of one part, or the same of several. */
export interface Doubt {
  line: string;
  parts: number;
}

/** Of a part that the layout engine has found no place for so far. */
const UNPLACED: PartProblem = { reason: "has no place on the plate yet", needs: "place" };

const problemOf = ({ id, placement }: BedItem, problems: Problems) =>
  placement ? problems.get(id) : UNPLACED;

const lineOf = ({ name }: BedItem, { reason }: PartProblem) => `${shortName(name)} ${reason}`;

/** Something wanted there is not cut, or not whole. An id that nobody has put anywhere may be missing. */
const isLacking = ({ id, uid, place, problem }: ItemMark) =>
  problem !== "" && (place !== undefined || !(uid || id === "version" || id === "codes"));

const lackOf = ({ name }: BedItem, { text }: ItemMark) =>
  `${shortName(name)} has no room for “${text.replaceAll("\n", " ")}”`;

/** Why these parts cannot print as they lie, and with `marks` what cannot be cut into them whole. */
export function doubtsOf(
  items: readonly BedItem[],
  problems: Problems,
  marks?: Pick<ItemMarks, "of">,
): Doubt[] {
  const parts = new Map<string, number>();
  const tell = (line: string) => parts.set(line, (parts.get(line) ?? 0) + 1);
  for (const item of items) {
    const problem = problemOf(item, problems);
    if (problem) tell(lineOf(item, problem));
    for (const mark of marks?.of(item.id) ?? []) if (isLacking(mark)) tell(lackOf(item, mark));
  }
  return [...parts].map(([line, parts]) => ({ line, parts }));
}

export const doubtWords = ({ line, parts }: Doubt): string =>
  parts > 1 ? `${line} × ${parts}` : line;

const NEEDS = ["place", "supports", "file", "quarn"] as const;
type Needs = PartProblem["needs"];

const HELP: Record<Needs, [one: string, several: string]> = {
  place: [
    "Move it, or arrange the bed: quarn finds each part a place.",
    "Move them, or arrange the bed: quarn finds each a place.",
  ],
  supports: [
    "Give it supports, or lay it on another face.",
    "Give them supports, or lay them on other faces.",
  ],
  file: [
    "No other place helps: it needs another file.",
    "No other place helps: they need other files.",
  ],
  quarn: [
    "It comes by itself once quarn can be reached.",
    "They come by themselves once quarn can be reached.",
  ],
};

/** What is wrong with several parts, by what they need. */
const WRONG: Record<Needs, string> = {
  place: "cannot print where they are",
  supports: "need supports",
  file: "cannot be printed",
  quarn: "cannot be drawn now",
};

interface Words {
  title: string;
  details: string[];
}

/** Why each of the chosen parts that cannot print as it lies does not. */
export function troubles(items: readonly BedItem[], problems: Problems): Words[] {
  return items.flatMap((item) => {
    const problem = problemOf(item, problems);
    return problem ? { title: lineOf(item, problem), details: [HELP[problem.needs][0]] } : [];
  });
}

/** What is said of the parts of a bed that need the same. */
export interface PartsNote extends Words {
  needs: Needs;
  parts: string[];
}

export function notesOf(items: readonly BedItem[], problems: Problems): PartsNote[] {
  return NEEDS.flatMap((needs) => {
    const those = items.filter(({ id }) => problems.get(id)?.needs === needs);
    if (those.length === 0) return [];
    const words =
      needs === "place" ? placeWords(those, problems) : needWords(those, needs, problems);
    return { needs, parts: those.map(({ id }) => id), ...words };
  });
}

function placeWords(items: BedItem[], problems: Problems): Words {
  const [one, ...others] = items;
  if (others.length > 0)
    return {
      title: `${items.length} parts ${WRONG.place}`,
      details: ["Move them, or arrange the plate: quarn finds each a place."],
    };
  const { reason = "" } = problems.get(one?.id ?? "") ?? {};
  return {
    title: sentence(reason.replace(/^is /, "A part is ")),
    details: ["Move it, or arrange the plate: quarn finds each part a place."],
  };
}

function needWords(items: BedItem[], needs: Needs, problems: Problems): Words {
  const lines = doubtsOf(items, problems).map(doubtWords);
  const help = HELP[needs][items.length > 1 ? 1 : 0];
  const [only = "", ...others] = lines;
  if (others.length === 0) return { title: only, details: [help] };
  return { title: `${items.length} parts ${WRONG[needs]}`, details: [...lines, help] };
}
