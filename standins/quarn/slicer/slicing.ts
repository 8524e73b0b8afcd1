/*
 * Slices the beds that wait, one at a time, and stores what comes of it. A change to the beds
 * wakes the slicer, which goes to work or, while busy, lists the waiting ones as tasks. For a bed
 * it settles the layout, opens a slice record and runs a task for each printer model; the cutting
 * itself happens once and is shared by these tasks. A bed may change during any wait, so its slice
 * id and state are compared again before a result is written, and an outdated result is dropped.
 */
import { randomBytes } from "node:crypto";
import { setImmediate as turn } from "node:timers/promises";
import { create } from "@bufbuild/protobuf";
import type { EngineMark } from "../../../pages/editor/engine/records";
import {
  type Bed,
  BedVariantSchema,
  type Slice,
  SliceSchema,
  SliceState,
  type SliceSummary,
  SliceSummarySchema,
  TaskKind,
  TaskState,
} from "../../../protocol";
import { checked, laidOut, marksOn } from "../beds/laying";
import { modelsOf } from "../beds/plates";
import { shapesOf } from "../library/reading";
import type { Soup } from "../mesh/soup";
import { tasksOf, type Work } from "../notices/tasks";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { filesOf } from "../queue/prints-kept";
import type { PrinterModel } from "./catalog";
import { DEPTH } from "./cutting";
import { catalogOf } from "./presets";
import { slicePlate } from "./slice-plate";

/**
 * A slice is made to last 5 seconds and 0.9 more for each item, up to 20: three items take 7.7
 * seconds, and from 17 items on the limit holds.
 */
const SHORTEST_MS = 5000;
const LONGEST_MS = 20_000;
const PER_PART_MS = 900;

/** Slices beds one after another, the one changed last first. */
class Slicer {
  readonly #quarn: Quarn;
  /**
   * Keeps a second loop from starting while one is at work, so no two beds are sliced at once.
   */
  #busy = false;
  /**
   * Looked at between beds and after each printer model, so the work stops there once the program
   * ends.
   */
  #ended = false;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
  }

  start(): void {
    const { beds, records } = this.#quarn;
    // What the program was at when it ended is begun anew.
    this.#quarn.change(() => {
      // No loop is at work yet, so a bed still marked as slicing would stay so for good.
      for (const bed of beds.list())
        if (bed.sliceState === SliceState.SLICING)
          beds.put({ ...bed, sliceState: SliceState.PENDING, stale: true });
    });
    records.follow((touched) => {
      // Put off to a microtask, so that the look does not run in the midst of the change it is
      // told of.
      if (touched.has("beds")) queueMicrotask(() => this.#look());
    });
    this.#quarn.atEnd(() => {
      this.#ended = true;
    });
    this.#look();
  }

  /** Lists the beds that wait, and goes to work. */
  #look(): void {
    const tasks = tasksOf(this.#quarn);
    const waiting = new Map(this.#waiting().map((bed) => [`next-${bed.id}`, bed]));
    // Takes away the waiting tasks of beds that no longer wait; the id made from the bed's id ties
    // the two together.
    tasks.drop(({ id, state }) => state === TaskState.WAITING && !waiting.has(id));
    if (this.#busy)
      for (const [id, bed] of waiting) {
        const task = { kind: TaskKind.SLICE, state: TaskState.WAITING, name: bed.title };
        tasks.put({ ...task, id, bedId: bed.id });
      }
    else this.#work();
  }

  /**
   * An empty bed is left out even when it is pending. The times are bigints, and sort needs a
   * plain number, hence the conversion.
   */
  #waiting(): Bed[] {
    return this.#quarn.beds
      .list()
      .filter((bed) => bed.sliceState === SliceState.PENDING && bed.items.length > 0)
      .sort((a, b) => Number(b.updatedAt - a.updatedAt));
  }

  async #work(): Promise<void> {
    this.#busy = true;
    try {
      // The list is read anew after each bed, so one changed during the last slice comes first.
      for (let bed = this.#waiting()[0]; bed && !this.#ended; bed = this.#waiting()[0])
        await this.#slice(bed);
    } catch (error) {
      console.error(`slicing stopped: ${error}`);
    } finally {
      this.#busy = false;
    }
  }

  async #slice(asked: Bed): Promise<void> {
    const quarn = this.#quarn;
    const laid = await laidOut(quarn, asked).catch((error: Error) => {
      // The comparison is by identity: a record that has been replaced since is another object,
      // and a failure of the old layout must not be written over it.
      if (quarn.beds.get(asked.id) === asked)
        quarn.beds.put({ ...asked, sliceState: SliceState.FAILED, sliceError: error.message });
    });
    // Changed meanwhile, it waits again.
    if (!laid || quarn.beds.get(asked.id) !== asked) return;
    const id = randomBytes(6).toString("hex");
    const createdAt = BigInt(quarn.clock.now());
    // Slice and bed are written in one change, so the bed does not point to a slice that is not
    // there.
    const bed = quarn.change(() => {
      quarn.slices.put(create(SliceSchema, { id, createdAt, settings: asked.settings }));
      return quarn.beds.put({
        ...laid,
        sliceId: id,
        sliceState: SliceState.SLICING,
        stale: false,
      });
    });
    // Clears the bed's waiting task and what is left of its earlier slices.
    tasksOf(quarn).drop((old) => old.bedId === bed.id && old.state !== TaskState.RUNNING);
    const summaries: SliceSummary[] = [];
    // Holds the promise and not its result, so the first printer's task starts the cutting and the
    // later ones share its outcome, be it a failure.
    let known: Promise<SlicedBed> | undefined;
    const sliced = () => {
      known ??= sliceNow(quarn, bed);
      return known;
    };
    try {
      for (const model of modelsOf(quarn, bed)) {
        summaries.push(await this.#sliceFor(bed, model, summaries.length, sliced));
        if (this.#ended) return;
        // Changed meanwhile, it needs another slice.
        if (!this.#isStill(bed)) break;
      }
    } catch (error) {
      if (this.#ended) return;
      const sliceError = error instanceof Error ? error.message : String(error);
      const now = quarn.beds.get(bed.id);
      // A bed that was changed meanwhile keeps its newer state instead of the error of a slice
      // nobody waits for.
      if (now && this.#isStill(bed))
        quarn.beds.put({ ...now, sliceState: SliceState.FAILED, sliceError });
      return;
    }
    const { told } = await sliced();
    quarn.change(() => {
      // Asked once more within the change, since the bed may have changed during the last wait;
      // the record opened for this slice then goes too.
      if (!this.#isStill(bed)) {
        quarn.slices.delete(id);
        return;
      }
      const times = { createdAt, finishedAt: BigInt(quarn.clock.now()) };
      const slice = sliceOf(id, bed, summaries[0], told, times);
      keepSlice(quarn, bed.id, slice, summaries);
      // Only what was printed is worth remembering.
      const prints = filesOf(quarn).details.list();
      if (!prints.some((print) => print.slice?.id === asked.sliceId))
        quarn.slices.delete(asked.sliceId);
    });
  }

  /**
   * The first printer's task bears the id of the slice itself, the others add their number, as in
   * -1 and -2. With three items the first takes 7.7 seconds and each other 1.925, before the
   * clock's speed is reckoned in.
   */
  #sliceFor(
    bed: Bed,
    model: PrinterModel,
    before: number,
    sliced: () => Promise<SlicedBed>,
  ): Promise<SliceSummary> {
    const quarn = this.#quarn;
    const whole = Math.min(LONGEST_MS, SHORTEST_MS + bed.items.length * PER_PART_MS);
    // What was read for the first printer serves for the others.
    const length = before === 0 ? whole : whole / 4;
    const task = {
      id: before === 0 ? bed.sliceId : `${bed.sliceId}-${before}`,
      kind: TaskKind.SLICE,
      name: bed.title,
      bedId: bed.id,
      model: model.model,
      expectedMs: BigInt(Math.round(length / quarn.clock.speed)),
    };
    const work = async ({ takes }: Work) => {
      // Comes before the time is spent, so a part that does not fit fails at once.
      const summary = (await sliced()).summaryFor(model);
      await takes(length);
      return summary;
    };
    return tasksOf(quarn).run(task, work, true);
  }

  /**
   * A bed that is gone counts as changed.
   */
  #isStill({ id, sliceId }: Bed): boolean {
    const now = this.#quarn.beds.get(id);
    return now?.sliceId === sliceId && now.sliceState === SliceState.SLICING;
  }
}

/** Puts a finished slice, and what it holds for each printer model, on its bed. */
export function keepSlice(quarn: Quarn, bedId: string, slice: Slice, summaries: SliceSummary[]) {
  // Read afresh, so that the other fields of the bed are kept as they are now. For a bed that was
  // deleted nothing is stored.
  const now = quarn.beds.get(bedId);
  if (!now) return;
  quarn.slices.put(slice);
  quarn.beds.put({
    ...now,
    stale: false,
    sliceState: SliceState.READY,
    sliceError: "",
    sliceId: slice.id,
    summary: summaries[0],
    variants: summaries.length > 1 ? summaries.map(variantOf) : [],
  });
}

/**
 * The class is not exported, so this is the way to a slicer.
 */
export const slicerOf = once((quarn) => new Slicer(quarn));

/**
 * Ready without a check, because only finished summaries get here.
 */
const variantOf = (summary: SliceSummary) =>
  create(BedVariantSchema, { model: summary.model, sliceState: SliceState.READY, summary });

/** What a slice says of itself, besides what it comes to on each printer. */
export interface Told {
  warning: string;
  /** By part: what was cut into it, and where. */
  marks: Record<string, EngineMark[]>;
}

/**
 * By the time this is handed out the files are stored; summaryFor only adds their hashes.
 */
interface SlicedBed {
  told: Told;
  summaryFor(printer: PrinterModel): SliceSummary;
}

/** Slices a bed and keeps the files; fails with a sentence when it cannot be printed. */
export async function sliceNow(quarn: Quarn, bed: Bed): Promise<SlicedBed> {
  // Comes first, so a bed that cannot be printed fails before any mesh is read.
  const { problem, tower } = await checked(quarn, bed);
  if (problem) throw new Error(problem);
  await turn();
  const marks = await marksOn(quarn, bed.items);
  await turn();
  // Keyed by hash, so a mesh that several items or volumes share is read once.
  const meshes = new Map<string, Soup>();
  for (const { previewSha256, volumes } of bed.items)
    for (const sha256 of [previewSha256, ...volumes.map(({ meshSha256 }) => meshSha256)])
      if (!meshes.has(sha256)) meshes.set(sha256, await shapesOf(quarn).read(sha256));
  const catalog = catalogOf(quarn).value;
  const sliced = await slicePlate({ bed, catalog, meshes, marks, tower });
  const meshSha256 = await quarn.blobs.put(sliced.mesh);
  const thumbnailSha256 = await quarn.blobs.put(sliced.picture);
  // With no review there is no file, and the hash stays empty.
  const geometrySha256 = sliced.review.length ? await quarn.blobs.put(sliced.review) : "";
  return {
    told: { warning: sliced.warning, marks },
    summaryFor: (printer) => {
      const init = { ...sliced.summaryFor(printer), meshSha256, thumbnailSha256 };
      const summary = create(SliceSummarySchema, init);
      if (summary.review) summary.review.geometrySha256 = geometrySha256;
      return summary;
    },
  };
}

export function sliceOf(
  id: string,
  { settings, items }: Bed,
  summary: SliceSummary | undefined,
  { warning, marks }: Told,
  times: { createdAt: bigint; finishedAt: bigint },
): Slice {
  // Items without a uid appear neither among the objects nor among the instances.
  const engraved = items.filter(({ uid }) => uid);
  return create(SliceSchema, {
    id,
    ...times,
    settings,
    summary,
    warning,
    objects: engraved.map(({ uid, registration }) => ({
      uid,
      partVersion: registration?.versionMark ?? "",
      partCodes: registration?.codeMark ?? "",
    })),
    instances: engraved.map(({ id, uid, revisionId, engraveDepth }) => {
      // Takes the item's first mark that has a uid. Without one, or when it has no place, the
      // instance gets no mark at all.
      const { face = "", place } = marks[id]?.find(({ uid }) => uid) ?? {};
      const mark = { face, capHeight: place?.CapHeight ?? 0, depth: engraveDepth || DEPTH };
      return { uid, revisionId, mark: place && mark };
    }),
  });
}
