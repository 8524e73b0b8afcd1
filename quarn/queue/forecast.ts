import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  ChangerSort,
  type ForecastPlan,
  ForecastPlanSchema,
  type ForecastPrintSchema,
  type ForecastRunSchema,
  type Printer,
  SliceState,
} from "../../protocol";
import { changerOf } from "../printers/changers";
import { BEFORE_PRINTING, secondsLeft } from "../printers/prints";
import type { Quarn } from "../quarn";
import { isSliced, summaryFor, takesNothing } from "./can-print";
import { queued } from "./order";
import { takers, whyNoTaker } from "./places-in-line";

interface Lane {
  printer: Printer;
  running?: MessageInitShape<typeof ForecastRunSchema>;
  prints: MessageInitShape<typeof ForecastPrintSchema>[];
  /** When it is free for the next print; unknown after one that is paused or of unknown length. */
  freeAt: number | undefined;
  /** Nobody has to clear the plate before its next print. */
  isClear: boolean;
  /** How many plates its changer frees after the prints that follow. */
  plates: number;
}

function platesOf({ plateChanger }: Printer): number {
  if (!plateChanger?.ready) return 0;
  return plateChanger.sort === ChangerSort.CLEARER ? Infinity : plateChanger.platesLeft;
}

/** The lane once a print on it has ended. */
const freed = ({ plates }: Pick<Lane, "plates">) => ({
  isClear: plates > 0,
  plates: Math.max(0, plates - 1),
});

function laneOf(quarn: Quarn, printer: Printer, now: number): Lane {
  const run = quarn.machines.get(printer.id)?.run;
  const plates = platesOf(printer);
  if (!run) return { printer, prints: [], freeAt: now, isClear: printer.plateClear, plates };
  const job = quarn.jobs.get(run.jobId);
  // Of a printer that is not heard of nobody knows how far it is.
  const endsAt = printer.online ? now + secondsLeft(run) * 1000 : 0;
  return {
    printer,
    prints: [],
    // Nobody knows when one that is paused goes on.
    freeAt: run.paused ? undefined : endsAt || undefined,
    ...(run.changer === changerOf(printer) ? freed({ plates }) : { isClear: false, plates }),
    running: {
      jobId: run.jobId,
      bedId: job?.bedId ?? "",
      name: run.name,
      percent: job?.percent ?? printer.current?.percent ?? 0,
      startedAt: job?.startedAt ?? 0n,
      endsAt: BigInt(Math.round(endsAt)),
      paused: run.paused,
      sending: Boolean(job && !job.startedAt),
    },
  };
}

/** Of two that are free at once, the one whose plate is clear starts without anybody. */
function isSooner(one: Lane, other: Lane): boolean {
  const [a, b] = [one, other].map(({ freeAt = Infinity }) => freeAt) as [number, number];
  return a < b || (a === b && one.isClear && !other.isClear);
}

/** What prints next on each printer: every ready print goes where it can start first. */
export function forecast(quarn: Quarn): ForecastPlan {
  const now = quarn.clock.now();
  const lanes = quarn.printers.list().map((printer) => laneOf(quarn, printer, now));
  const waiting = [];
  let endsAt = 0;
  let endsUnknown = false;
  let assumesPlatesCleared = false;
  for (const { id: jobId, bedId, name } of queued(quarn).ready) {
    const bed = quarn.beds.get(bedId);
    if (!bed) continue;
    const able = new Set(takers(quarn, bed).map(({ id }) => id));
    const lane = lanes
      .filter(({ printer }) => able.has(printer.id))
      .reduce<Lane | undefined>(
        (best, one) => (!best || isSooner(one, best) ? one : best),
        undefined,
      );
    if (!lane) {
      waiting.push({ jobId, bedId, name, why: whyNoTaker(quarn, bed) });
      continue;
    }
    const slicing = !isSliced(bed) && bed.sliceState !== SliceState.FAILED;
    const estimate = slicing ? 0 : summaryFor(bed, lane.printer.model)?.estimateSeconds;
    const seconds = estimate ? BEFORE_PRINTING + estimate : 0;
    const plateByHand = !lane.isClear;
    const ends = lane.freeAt && seconds ? lane.freeAt + seconds * 1000 : undefined;
    lane.prints.push({
      jobId,
      bedId,
      name,
      startsAt: BigInt(Math.round(lane.freeAt ?? 0)),
      endsAt: BigInt(Math.round(ends ?? 0)),
      seconds,
      slicing,
      plateByHand,
      orPrinterIds: [...able].filter((id) => id !== lane.printer.id),
    });
    Object.assign(lane, freed(lane));
    lane.freeAt = ends;
    endsAt = Math.max(endsAt, ends ?? 0);
    endsUnknown ||= !ends;
    assumesPlatesCleared ||= plateByHand;
  }
  lanes.sort((a, b) => a.printer.name.localeCompare(b.printer.name, undefined, { numeric: true }));
  return create(ForecastPlanSchema, {
    now: BigInt(now),
    lanes: lanes.map(({ printer, running, prints }) => ({
      printerId: printer.id,
      printerName: printer.name,
      running,
      prints,
      takesNothing: takesNothing(printer),
    })),
    waiting,
    endsAt: BigInt(Math.round(endsAt)),
    endsUnknown,
    assumesPlatesCleared,
  });
}
