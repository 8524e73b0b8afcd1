/*
 * Boils the queue, its beds and the printers down to one string, so comparing two strings tells
 * whether a plan is out of date. Parts follow list order, so a reordered queue changes the key
 * too.
 */
import type { Bed, Job, Printer, Target } from "../../protocol";
import { blocking } from "../../rules/printer-errors";

/** Changes whenever something changes that the plan of the queue depends on. */
export function forecastKey(
  queue: Job[],
  printers: Printer[],
  bedOf: (id: string) => Bed | undefined,
): string {
  // Prints kept for later add nothing, so editing one leaves the key alone until it becomes ready.
  const ready = queue.filter(({ later }) => !later);
  const jobs = ready.map((job) => jobKey(job, bedOf(job.bedId)));
  return `${jobs.join(";")}|${printers.map(printerKey).join(";")}`;
}

function jobKey({ id, state }: Job, bed: Bed | undefined): string {
  const variants = (bed?.variants ?? []).map(
    ({ model, sliceState, summary }) => `${model}${sliceState}${summary?.estimateSeconds ?? ""}`,
  );
  const estimate = bed?.summary?.estimateSeconds;
  return [id, state, bed?.sliceState, estimate, targetKey(bed?.target), ...variants].join(".");
}

function printerKey(printer: Printer): string {
  const { id, online, status, plateClear, broken, controlAllowed, current } = printer;
  // Of the codes only the number that block counts. The minutes left are in here, so the key
  // changes as a print runs on.
  return [
    id,
    online,
    status,
    plateClear,
    broken ? "broken" : "",
    controlAllowed,
    blocking(printer).length,
    current?.jobId,
    current?.remainingMinutes,
    printer.plateChanger?.platesLeft,
    printer.buildPlate?.type,
    ...printer.trays.map(
      ({ index, material, filamentId, color, colorCode }) =>
        `${index}${material}${filamentId}${color}${colorCode}`,
    ),
  ].join(".");
}

function targetKey(target: Target | undefined): string {
  if (!target) return "";
  return `${target.any ? "any" : ""}${target.model}${target.printerIds.join(",")}`;
}
