// A year of prints, those under way now, and a queue.
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  type Bed,
  BuildPlateSide,
  GetJobResponseSchema,
  type Job,
  JobSchema,
  JobState,
  PlateMarkSchema,
  type Printer,
  PrinterBuildPlateSchema,
  PrinterStatus,
} from "../../protocol";
import { RICH } from "../beds/extras";
import type { Seed } from "../feature";
import { changerOf } from "../printers/changers";
import { report } from "../printers/faults";
import { remember } from "../printers/former";
import { follow, runAt } from "../printers/prints";
import { seedLog } from "../printers/seed-log";
import type { Quarn } from "../quarn";
import { summaryFor } from "./can-print";
import { filesOf } from "./prints-kept";
import { enqueue } from "./queue";
import { keepPictures } from "./seen";
import { traysInUse } from "./used-trays";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/** The same numbers at each start, so that the same shop has the same year. */
export function dice(seed: number): () => number {
  // Each call moves this on, so a number depends on how many were drawn before it. One more roll
  // anywhere in the year changes what follows.
  let state = seed;
  return () => {
    // `| 0` keeps the state within 32 bits. `Math.imul` below does the same for products, whose
    // low bits an ordinary multiplication would lose.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // Made unsigned and divided by 2 ** 32, the result is at least 0 and below 1. An index such as
    // `Math.floor(roll() * length)` therefore stays within its list, and `Math.log(1 - roll())`
    // stays finite.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Sold last winter; its prints are still told. */
const SOLD = { id: "00M00A2A0500341", name: "Willow", model: "X1C" };

/**
 * The first of these is also the failure of the print named by `FAILED`, so its place matters.
 */
const FAILURES = [
  "The print came loose from the plate",
  "Filament ran out",
  "The nozzle clogged",
  "Spaghetti: the second part fell over",
];

/** Prints started at the printer itself, or from another program. */
const OUTSIDE = ["Calibration cube", "Flow test", "Spare fan duct", "Poop bucket", "Name tag"];

const OUTSIDE_SETTINGS = {
  layer_height: "0.2",
  sparse_infill_density: "15%",
  wall_loops: "2",
  enable_support: "0",
  filament_type: "PLA",
  nozzle_temperature: "220",
  textured_plate_temp: "55",
  curr_bed_type: "Textured PEI Plate",
  print_settings_id: "0.20mm Standard @BBL X1C",
};

const NOTES = [
  "Came off by itself once the plate was cold.",
  "Next time with a brim: one corner lifted a little.",
  "Customer wants four more of these.",
];

/**
 * Narrower than `Printer`, so that `SOLD`, which has no printer record, can be given a year too.
 */
type Where = Pick<Printer, "id" | "model"> & { buildPlate?: Printer["buildPlate"] };

/**
 * Spread into the job as it is, so these names must be those of the job's fields.
 */
interface Outcome {
  state: JobState;
  failure: string;
  endedBy: string;
  percent: number;
}

/**
 * Of a hundred prints about 5.5 fail, 3.5 are cancelled and 91 succeed. Failures are put down to
 * "the printer", which lets `markFailed` still accept them from a person.
 */
function outcome(roll: () => number): Outcome {
  const luck = roll();
  // From 3 to 92. It is drawn before the case is known, so a success uses up a number as well.
  const percent = 3 + Math.floor(roll() * 90);
  if (luck < 0.055) {
    const failure = FAILURES[Math.floor(roll() * FAILURES.length)] ?? "";
    return { state: JobState.FAILED, failure, endedBy: "the printer", percent };
  }
  if (luck < 0.09)
    return { state: JobState.CANCELED, failure: "stopped by ida", endedBy: "ida", percent };
  return { state: JobState.SUCCEEDED, failure: "", endedBy: "the printer", percent: 100 };
}

/**
 * Makes up the past of one printer at a time. `fill` walks through the time and hands each start
 * to `#print` or `#outside`, which return when the printer is free again, or `to` to end the walk.
 * The printers share one roll, so the order in which they are filled is part of the result.
 */
class Year {
  readonly #quarn: Quarn;
  readonly #roll: () => number;
  readonly #beds: Bed[];
  readonly #fitting = new Map<string, Bed[]>();
  /** Beds are as old as at any other time of the day, and none was printed before it was made. */
  readonly #madeEarlier: number;
  /**
   * Counts across the printers, so ids stay apart even where two printers end in the same four
   * characters.
   */
  #count = 0;

  /** It ends at a midnight, so that every start of a day tells the same year. */
  constructor(quarn: Quarn, beds: Bed[], seed: number, end: number) {
    this.#quarn = quarn;
    this.#beds = beds;
    this.#roll = dice(seed);
    // A bed's age counts from now, a print's from `end`, and the bed must be two days older. For a
    // print ten days before `end`, the bed has to be made twelve days before now.
    this.#madeEarlier = quarn.clock.now() - end - 2 * DAY;
  }

  #bedsFor(model: string): Bed[] {
    // An empty list is remembered too, so a model that no bed fits is looked up once.
    const beds = this.#fitting.get(model) ?? this.#beds.filter((bed) => summaryFor(bed, model));
    this.#fitting.set(model, beds);
    return beds;
  }

  /** Prints one after another from `from` to `to`, mostly by day. */
  fill(where: Where, from: number, to: number, gapMs: number): void {
    const roll = this.#roll;
    let at = from;
    for (;;) {
      // Half of the prints follow at once, as somebody stands by; others wait for days.
      at += roll() < 0.45 ? (0.1 + roll()) * HOUR : -Math.log(1 - roll()) * gapMs;
      // A start before seven is moved to the morning: 3:20 with a roll of 0.5 becomes 3:20 plus 4
      // and 1.5 hours, so 8:50. The end is tested after this, as the shift may pass it.
      const hour = new Date(at).getHours();
      if (hour < 7) at += (7 - hour + roll() * 3) * HOUR;
      if (at >= to) return;
      at = roll() < 0.03 ? this.#outside(where, at, to) : this.#print(where, at, to);
    }
  }

  /**
   * `job` is spread last, so the attempt that `keep` gives replaces the 1 set here.
   */
  #put(where: Where, job: MessageInitShape<typeof JobSchema>, startedAt: number, endedAt: number) {
    const { buildPlate } = where;
    // Between three minutes and about nine hours after the end. The cube favours short waits: a
    // roll of 0.5 gives 1.175 hours.
    const clearedAt = endedAt + (0.05 + this.#roll() ** 3 * 9) * HOUR;
    const by = this.#roll() < 0.8 ? "hand" : "camera";
    return this.#quarn.jobs.put(
      create(JobSchema, {
        id: `past-${where.id.slice(-4)}-${String(++this.#count).padStart(5, "0")}`,
        printerId: where.id,
        startedAt: BigInt(Math.round(startedAt)),
        endedAt: BigInt(Math.round(endedAt)),
        buildPlate: buildPlate && create(PrinterBuildPlateSchema, { ...buildPlate, since: 0n }),
        plateMark: create(PlateMarkSchema, {
          clear: true,
          how: by,
          by: by === "hand" ? "ida" : "quarn",
          at: BigInt(Math.round(clearedAt)),
        }),
        attempt: 1,
        ...job,
      }),
    );
  }

  /**
   * With `earlier` it prints that job's bed once more. Returns the time from which the printer can
   * go on.
   */
  #print(where: Where, startedAt: number, to: number, earlier?: Job): number {
    const roll = this.#roll;
    const fitting = this.#bedsFor(where.model);
    const there = fitting.filter(
      ({ createdAt }) => Number(createdAt) <= startedAt + this.#madeEarlier,
    );
    // The power favours beds near the front: with ten of them, a roll of 0.5 becomes 0.41 and
    // picks index 4. An empty list gives undefined, and a day goes by without a print.
    const chosen = there[Math.floor(roll() ** 1.3 * there.length)];
    // Matched by its ending, as the job may carry the id with "gone-" before it.
    const bed = earlier ? fitting.find(({ id }) => earlier.bedId.endsWith(id)) : chosen;
    if (!bed) return startedAt + DAY;
    // A fixed luck of 0.5 is a success, so a retry is not followed by another one.
    const end = earlier ? { ...outcome(() => 0.5), percent: 100 } : outcome(roll);
    // A few lay on beds that were deleted since.
    const printed = roll() < 0.04 ? { ...bed, id: `gone-${bed.id}` } : bed;
    const job = this.keep(where, printed, end, startedAt, to, earlier);
    if (!job) return to;
    const endedAt = Number(job.endedAt);
    // Six in ten failures are printed again, 24 minutes later.
    if (job.state === JobState.FAILED && roll() < 0.6)
      return this.#print(where, endedAt + 0.4 * HOUR, to, job);
    return endedAt;
  }

  /** A print of a bed that ended so; none when it would not have ended by `to`. */
  keep(where: Where, bed: Bed, end: Outcome, startedAt: number, to: number, earlier?: Job) {
    const roll = this.#roll;
    const slice = summaryFor(bed, where.model);
    if (!slice) return undefined;
    // The estimate, less 3 to plus 4 percent, for the part that was printed. Two hours stopped at
    // 25 percent with a roll of 0.5 come to about 30 minutes.
    const length = slice.estimateSeconds * 1000 * (0.97 + roll() * 0.07) * (end.percent / 100);
    const endedAt = startedAt + length;
    // Tested before anything is stored, so a print that would run too long leaves no trace.
    if (endedAt > to) return undefined;
    const total = slice.layers;
    const job = this.#put(
      where,
      {
        ...end,
        name: bed.title,
        bedId: earlier?.bedId ?? bed.id,
        target: bed.target,
        queuedAt: BigInt(Math.round(startedAt - roll() ** 2 * 14 * HOUR - 60_000)),
        slice,
        layer: Math.round((total * end.percent) / 100),
        totalLayers: total,
        attempt: earlier ? earlier.attempt + 1 : 1,
        note: roll() < 0.03 ? NOTES[Math.floor(roll() * NOTES.length)] : "",
      },
      startedAt,
      endedAt,
    );
    // The sources are filed under the job's id, so the job has to be made first.
    filesOf(this.#quarn).keepSources(job.id, bed);
    if (earlier) filesOf(this.#quarn).isRetryOf(job.id, earlier.id);
    return job;
  }

  #outside(where: Where, startedAt: number, to: number): number {
    const endedAt = startedAt + (0.3 + this.#roll() * 2) * HOUR;
    // Giving back `to` ends the walk in `fill`.
    if (endedAt > to) return to;
    const name = OUTSIDE[Math.floor(this.#roll() * OUTSIDE.length)];
    const over = { state: JobState.SUCCEEDED, endedBy: "the printer", percent: 100 };
    const job = this.#put(where, { ...over, name, external: true }, startedAt, endedAt);
    // A print from outside has no bed; the settings are kept with its details instead.
    const about = { job: { id: job.id }, externalSettings: OUTSIDE_SETTINGS };
    filesOf(this.#quarn).details.put(create(GetJobResponseSchema, about));
    return endedAt;
  }
}

/** By printer: the bed that is on it now, and how far. */
const NOW: Record<string, readonly [bed: string, percent: number]> = {
  Alder: ["Pots", 71],
  Birch: ["Screwdriver rack", 24],
  Maple: ["Screw boxes", 46],
};

/** Its print stands still until somebody comes. */
const STUCK = "Maple";
/**
 * `holdUp` reports this for the printer named by `STUCK`.
 */
const RUN_OUT = {
  code: "HMS_0700_2000_0002_0001",
  message: "AMS slot 1 has run out of filament. Put in a new reel.",
};

/** Its last print still lies on its plate. */
const FINISHED = "Cedar";

/** Beds that nobody has printed yet. */
const NEW = new Set(["Hooks for the hall", RICH]);

/** The last print of this one failed, on that printer. */
const FAILED = { bed: "Cable clips", printer: "Rowan" };

/**
 * Titles of beds, in the order in which they are queued. One that no bed bears is passed over.
 */
const READY = ["Shelf brackets", "Fluted vase", "Rooks for the big board", "Oven knobs"];
const LATER = ["Drawer handles", "Honeycomb coasters"];

function printNow(quarn: Quarn, printer: Printer, bed: Bed, percent: number): void {
  const slice = summaryFor(bed, printer.model);
  const machine = quarn.machines.get(printer.id);
  if (!slice || !machine) return;
  // Reckoned back from now: at 71 percent of a print of 100 minutes, it began 71 minutes ago.
  const started = quarn.clock.now() - (slice.estimateSeconds * 1000 * percent) / 100;
  const job = quarn.jobs.put(
    create(JobSchema, {
      id: `now-${printer.id.slice(-4)}`,
      name: bed.title,
      state: JobState.PRINTING,
      bedId: bed.id,
      printerId: printer.id,
      target: bed.target,
      queuedAt: BigInt(Math.round(started - 3 * HOUR)),
      startedAt: BigInt(Math.round(started)),
      attempt: 1,
      slice,
      buildPlate: printer.buildPlate,
    }),
  );
  filesOf(quarn).keepSources(job.id, bed);
  // Uses the same slice as the job, so the machine and the job agree on time and layers.
  const run = runAt(quarn, percent, {
    jobId: job.id,
    name: bed.title,
    material: slice.material,
    seconds: slice.estimateSeconds,
    layers: slice.layers,
    changer: changerOf(printer),
  });
  const mark = create(PlateMarkSchema, { how: "print", at: job.startedAt });
  quarn.printers.put({
    ...printer,
    trays: traysInUse(printer, bed, slice),
    plateClear: false,
    plateMark: mark,
    plateChangedAt: mark.at,
    removable: false,
    updatedAt: 0n,
  });
  // Comes last, when the job that the run names and the printer's record are both stored.
  follow(quarn, quarn.machines.put({ ...machine, run }));
}

/**
 * Needs the run that `printNow` gave the machine, and does nothing without one.
 */
function holdUp(quarn: Quarn, id: string): void {
  const printer = quarn.printers.get(id);
  const machine = quarn.machines.get(id);
  if (!printer || !machine?.run) return;
  report(quarn, printer, [RUN_OUT]);
  const run = { ...machine.run, paused: true, isStuck: true };
  follow(quarn, quarn.machines.put({ ...machine, run }));
}

/** Shows a printer as its last print left it. */
function leave(quarn: Quarn, printer: Printer): void {
  // The job that ended last, wherever it stands in the list. A printer without any is left as it
  // was.
  const last = quarn.jobs
    .list()
    .filter(({ printerId }) => printerId === printer.id)
    .reduce<Job | undefined>((a, b) => (!a || b.endedAt > a.endedAt ? b : a), undefined);
  if (!last) return;
  // The year had this plate cleared some time after the print. The new mark takes that back on the
  // job, and the printer gets the same one.
  const mark = create(PlateMarkSchema, { how: "print", at: last.endedAt });
  quarn.jobs.put({ ...last, plateMark: mark });
  quarn.printers.put({
    ...printer,
    status: last.state === JobState.SUCCEEDED ? PrinterStatus.FINISHED : PrinterStatus.FAILED,
    stopped: last.state === JobState.CANCELED,
    plateClear: false,
    plateChangedAt: last.endedAt,
    plateMark: mark,
    current: {
      $typeName: "quarn.v1.CurrentPrint",
      jobId: last.id,
      name: last.name,
      stage: "Printing",
      percent: last.percent,
      remainingMinutes: 0,
      layer: last.layer,
      totalLayers: last.totalLayers,
    },
  });
}

/**
 * The past is written before the present, because `leave` looks for a printer's last print among
 * the jobs of the year.
 */
export async function seedPrints(quarn: Quarn, seed: Seed): Promise<void> {
  if (seed === "empty") return;
  const now = quarn.clock.now();
  const large = seed === "large";
  // A bed without a summary is left out of the year, the running prints and the queue alike.
  const beds = quarn.beds.list().filter(({ summary }) => summary);
  const printers = quarn.printers.list();
  const bedNamed = (name: string) => beds.find((bed) => bed.title === name);
  quarn.change(() => {
    const printed = beds.slice(0, 200).filter(({ title }) => !NEW.has(title));
    // The midnight before the time nine hours ago: at 10:00 that is today's, at 8:00 yesterday's.
    // The last nine hours stay free, which leaves room for the failed print that starts 8.5 hours
    // ago.
    const end = new Date(now - 9 * HOUR).setHours(0, 0, 0, 0);
    const year = new Year(quarn, printed, 20, end);
    // The mean of the longer waits in `fill`: about three hours in a large shop, five days
    // otherwise.
    const gap = large ? 0.13 * DAY : 5 * DAY;
    for (const printer of printers) year.fill(printer, end - 365 * DAY, end, gap);
    const side = { $typeName: "quarn.v1.PrinterBuildPlate" as const, side: BuildPlateSide.FIRST };
    const plate = { ...side, id: "", type: "Cool Plate", name: "Old", sideName: "", since: 0n };
    const [bed, printer] = [
      bedNamed(FAILED.bed),
      printers.find(({ name }) => name === FAILED.printer),
    ];
    const failed = { state: JobState.FAILED, failure: FAILURES[0] ?? "", endedBy: "the printer" };
    // Added after the year, on a printer whose year has ended by then, so it is that bed's latest
    // print.
    if (bed && printer) year.keep(printer, bed, { ...failed, percent: 12 }, now - 8.5 * HOUR, now);
    remember(quarn, SOLD);
    // Filled last, so its rolls do not shift those of the printers still there. It stops 160 days
    // before the others.
    year.fill({ ...SOLD, buildPlate: plate }, end - 365 * DAY, end - 160 * DAY, gap);
  });

  quarn.change(() => {
    for (const printer of printers) {
      // A printer that `NOW` does not list gets no running print.
      const [title = "", percent = 0] = NOW[printer.name] ?? [];
      const bed = bedNamed(title);
      if (bed) printNow(quarn, printer, bed, percent);
      else if (printer.name === FINISHED) leave(quarn, printer);
      // Has to follow `printNow`, as it pauses the run that was just begun.
      if (printer.name === STUCK) holdUp(quarn, printer.id);
    }
    // `enqueue` refuses an empty list, so at least one name of each list must belong to a bed.
    const idsOf = (names: string[]) => names.flatMap((name) => bedNamed(name)?.id ?? []);
    enqueue(quarn, { bedIds: idsOf(READY), count: 1, later: false, front: false });
    enqueue(quarn, { bedIds: idsOf(LATER), count: 1, later: true, front: false });
    seedLog(quarn);
  });
  // Awaited outside the changes, once the records are in place.
  await keepPictures(quarn);
}
