/*
 * Turns printers, beds, prints and copies into search results of one shape, and a result's id back
 * into the route it opens. Printers and beds are matched and ranked here by their folded names;
 * jobs and uid matches come already found and are only put into words. Each result's id carries
 * its kind, so a picked result needs nothing else to be opened.
 */
import { stripExt } from "../../../bridge/file-names";
import type { Bed, Folder, Job, Printer, UidMatch } from "../../../protocol";
import { fold, wordsIn } from "../../../rules/search-words";
import { foldersNamed } from "../../beds/bed-folder";
import { dateTime } from "../../data/formats";
import { targetName } from "../../data/targets";
import { blobUrl } from "../../server/transport";

/** The most printers and the most beds found. */
const MOST = 5;

export interface SearchResult {
  /** What it is, ":" and its id. */
  id: string;
  icon: "printer" | "square.stack" | "clock" | "number";
  title: string;
  kind: "Printer" | "Bed" | "Print" | "Copy";
  /** Where it lives. */
  where: string;
  /**
   * Left out altogether when there is no thumbnail.
   */
  picture?: string;
}

/**
 * The keys are also the prefixes of result ids, so a new kind of result needs its route here.
 */
const routes = { printer: "/printers/", bed: "/bed/", job: "/job/", uid: "/uid/" };
type Kind = keyof typeof routes;

function idOf(kind: Kind, id: string): string {
  return `${kind}:${id}`;
}

/**
 * Expects an id made by idOf. Only the first colon divides, so "printer:01:S" gives
 * "/printers/01:S".
 */
export function routeOf(resultId: string): string {
  const colon = resultId.indexOf(":");
  return routes[resultId.slice(0, colon) as Kind] + resultId.slice(colon + 1);
}

/** How well a name fits the words typed: 0 begins with them, 1 has words that do, 2 holds them, -1 does not. */
function rankOf(name: string, words: readonly string[]): number {
  const text = fold(name);
  // Without the check for no words, a blank search would fit every name, since every() holds for
  // an empty list.
  if (words.length === 0 || !words.every((word) => text.includes(word))) return -1;
  if (text.startsWith(words.join(" "))) return 0;
  const tokens = text.split(/[\s/._-]+/);
  return words.every((word) => tokens.some((token) => token.startsWith(word))) ? 1 : 2;
}

/** The items of which a name fits, best first. */
export function best<T>(items: T[], namesOf: (item: T) => string[], query: string): T[] {
  const words = wordsIn(query);
  const ranked = items.flatMap((item) => {
    // An item counts by its best name: ranks 2 and 0 make it 0, and one with no fitting name is
    // dropped.
    const ranks = namesOf(item)
      .map((name) => rankOf(name, words))
      .filter((rank) => rank >= 0);
    return ranks.length > 0 ? { item, rank: Math.min(...ranks) } : [];
  });
  // Sorting is stable, so equal ranks keep the order of the items, and it is done on a new array,
  // leaving the caller's alone.
  return ranked.sort((a, b) => a.rank - b.rank).map(({ item }) => item);
}

export function printersFound(printers: Printer[], query: string): SearchResult[] {
  return best(printers, ({ name, model, id }) => [name, model, id], query)
    .slice(0, MOST)
    .map(({ id, name, model }) => ({
      id: idOf("printer", id),
      icon: "printer",
      title: name,
      kind: "Printer",
      where: model ? `Printers · ${model}` : "Printers",
    }));
}

/**
 * Stands apart from bedsFound so that the finder can hold on to the few beds found while printers
 * keep reporting.
 */
export function bedsNamed(beds: Bed[], query: string): Bed[] {
  return best(beds, ({ title, name }) => [title, name], query).slice(0, MOST);
}

export function bedsFound(
  beds: Bed[],
  folders: Folder[],
  printers: Printer[],
  query: string,
): SearchResult[] {
  const folderOf = foldersNamed(folders);
  // Beds that were already narrowed by the same query pass through again with the same ranks and
  // order.
  return bedsNamed(beds, query).map((bed) => ({
    id: idOf("bed", bed.id),
    icon: "square.stack",
    title: bed.title,
    kind: "Bed",
    where: ["Beds", folderOf(bed), `for ${targetName(bed.target, printers)}`]
      .filter(Boolean)
      .join(" · "),
  }));
}

export function jobFound(job: Job, printers: Printer[]): SearchResult {
  // A known printer goes by its present name, one that is gone by the name kept in the job.
  const printer =
    printers.find(({ id }) => id === job.printerId)?.name ?? (job.printerName || "a printer");
  return {
    id: idOf("job", job.id),
    icon: "clock",
    title: job.name || "A print",
    kind: "Print",
    where: `History · ${printer} · ${dateTime(job.startedAt || job.queuedAt)}`,
    ...picture(job.slice?.thumbnailSha256),
  };
}

export function uidFound({ uid, name, copy, thumbnailSha256 }: UidMatch): SearchResult {
  return {
    id: idOf("uid", uid),
    icon: "number",
    title: uid.toUpperCase(),
    kind: "Copy",
    where: `History · ${stripExt(name)} · copy ${copy + 1}`,
    ...picture(thumbnailSha256),
  };
}

function picture(sha256: string | undefined): { picture?: string } {
  return sha256 ? { picture: blobUrl(sha256) } : {};
}
