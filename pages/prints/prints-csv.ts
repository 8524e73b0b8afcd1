/*
 * Builds a CSV table of prints and has the app save it to a file. The export reads all prints of a
 * filter, turns each into a row by one shared list of columns, and then writes the rows as text.
 * Headers and cells come from that same list, so they cannot drift apart. Times are written on the
 * local clock, both in the cells and in the file's name.
 */
import type { Job, Printer } from "../../protocol";
import type { Time } from "../data/formats";
import { jobLook } from "../data/state-badges";
import { type JobFilter, newestPrints } from "./newest-prints";

type Cell = string | number | undefined;

/**
 * The order here is the order in the file. A known printer's present name is preferred to the one
 * stored with the print. The model falls through with || because an empty text must also give way
 * to the next source.
 */
const columns: [header: string, cell: (job: Job, printer: Printer | undefined) => Cell][] = [
  ["Started", ({ startedAt }) => sheetTime(startedAt)],
  ["Ended", ({ endedAt }) => sheetTime(endedAt)],
  [
    "Minutes",
    ({ startedAt, endedAt }) =>
      startedAt && endedAt ? Math.round(Number(endedAt - startedAt) / 60_000) : undefined,
  ],
  ["Printer", ({ printerName }, printer) => printer?.name ?? printerName],
  ["Model", ({ slice, target }, printer) => printer?.model || slice?.model || target?.model],
  ["Print", ({ name }) => name],
  ["Outcome", ({ state }) => jobLook(state).label],
  ["Try", ({ attempt }) => attempt],
  ["Ended by", ({ endedBy }) => endedBy],
  ["Why it ended", ({ failure }) => failure],
  ["Note", ({ note }) => note],
  ["Filament", ({ slice }) => slice?.material],
  ["Grams", ({ slice }) => slice && Math.round(slice.grams * 10) / 10],
  [
    "Estimated minutes",
    ({ slice }) => (slice?.estimateSeconds ? Math.round(slice.estimateSeconds / 60) : undefined),
  ],
  ["Progress %", ({ percent }) => percent],
  ["Plate cleared by", ({ plateMark }) => plateMark?.by],
  ["Started outside quarn", ({ external }) => (external ? "yes" : "")],
  ["Print id", ({ id }) => id],
];

/** The table of some prints, its headers first. */
export function rows(jobs: readonly Job[], printers: readonly Printer[]): Cell[][] {
  // A print whose printer is no longer listed finds nothing here, so its cells get undefined and
  // fall back to the print's own data.
  const byId = new Map(printers.map((printer) => [printer.id, printer]));
  return [
    columns.map(([header]) => header),
    ...jobs.map((job) => columns.map(([, cell]) => cell(job, byId.get(job.printerId)))),
  ];
}

/**
 * Only null and undefined become empty; 0 stays "0".
 */
function cell(value: Cell | null): string {
  const text = String(value ?? "");
  // Quotes are needed around commas, quotes and line breaks, which would otherwise split the row,
  // and around outer spaces. A quote inside is doubled: 3 "wide" becomes "3 ""wide""".
  return /[",\r\n]|^\s|\s$/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/** Begins with the mark by which spreadsheets know UTF-8. */
export function csv(table: readonly (readonly Cell[])[]): string {
  // Each row ends with CRLF, the last one too.
  return `\uFEFF${table.map((row) => `${row.map(cell).join(",")}\r\n`).join("")}`;
}

/** A time as spreadsheets read it, on this computer's clock; empty for none. */
function sheetTime(ms: Time | undefined): string {
  // Zero counts as no time, whether it comes as a number or a bigint.
  if (!ms) return "";
  const at = new Date(Number(ms));
  const two = (n: number) => String(n).padStart(2, "0");
  const day = [at.getFullYear(), two(at.getMonth() + 1), two(at.getDate())].join("-");
  return `${day} ${two(at.getHours())}:${two(at.getMinutes())}`;
}

/** The text without what file names may not hold. */
export function fileName(text: string): string {
  // Forbidden characters become spaces first, so that the next step can merge them with the spaces
  // around them: "A/B: Bench" gives "A B Bench".
  return text
    .replace(/[\\/:*?"<>|]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
}

/** Asks where to save every print of the filter; gives the file's path, empty when cancelled. */
export async function exportJobs(
  filter: JobFilter,
  printers: readonly Printer[],
  what: string,
): Promise<string> {
  // The first ten characters are the date, without the time, whose colon could not stay in a file
  // name.
  const day = sheetTime(Date.now()).slice(0, 10);
  const name = `${fileName(`quarn ${what} ${day}`)}.csv`;
  // Infinity sets no limit on the count, so all pages are read, and the whole table is held in
  // memory before it is saved.
  const { items } = await newestPrints(filter, Number.POSITIVE_INFINITY);
  return window.quarn.saveFile(name, csv(rows(items, printers)));
}
