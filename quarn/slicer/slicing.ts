import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import {
  type Bed,
  type BedVariant,
  SliceSchema,
  SliceState,
  TaskKind,
  TaskState,
} from "../../protocol";
import { type Room, roomsOf } from "../beds/plates";
import { unusedFilesOf } from "../keeping/unused-files";
import { driveAwayOf } from "../library/reading";
import { tasksOf, type Work } from "../notices/tasks";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { isSliced } from "../queue/can-print";
import { queued } from "../queue/order";
import { filesOf } from "../queue/prints-kept";
import { refusal, sentenceOf } from "../refusals";
import { plain } from "../table";
import { keepSlice, type SlicedBed, sliceNow, sliceOf, variantsIn } from "./sliced-bed";

const SHORTEST_MS = 5000;
const LONGEST_MS = 20_000;
const PER_PART_MS = 900;

/** While beds wait for a drive, or for room on the disk, it is looked so often whether that is there. */
const LOOK_MS = 2000;

/** What keeps a slice off the disk, by the code of its refusal. It goes once there is room again. */
const NO_ROOM = new Map([
  [
    Code.ResourceExhausted,
    "The disk that quarn writes to is full. Make room on it: then the bed is sliced again by itself.",
  ],
  [
    Code.Internal,
    "quarn cannot write to the disk where it keeps its files. Once it can, the bed is sliced again by itself.",
  ],
]);

/** With so much more room than before, in bytes, it is worth another try. */
const MORE_ROOM = 10_000_000;

const findsNoRoom = (error: unknown) => NO_ROOM.has(ConnectError.from(error).code);

const lacksRoom = ({ sliceState, sliceError }: Bed) =>
  sliceState === SliceState.FAILED && [...NO_ROOM.values()].includes(sliceError);

const isPending = ({ sliceState }: BedVariant) => sliceState === SliceState.PENDING;

/** Whether a bed is sliced, but not for all of its printers. */
const lacksSlices = (bed: Bed) => isSliced(bed) && bed.variants.some(isPending);

const isWaiting = (bed: Bed) =>
  bed.items.length > 0 && (bed.sliceState === SliceState.PENDING || lacksSlices(bed));

/** Slices beds one after another: first those in the queue, then the one changed last. */
class Slicer {
  readonly #quarn: Quarn;
  #busy = false;
  #ended = false;
  /** Beds wait for a drive. */
  #awaits = false;
  /** Beds whose slices found no room on the disk, as they were then, and what room there was. */
  readonly #crowded = new Set<Bed>();
  #room = 0;
  /** The beds that wait, are being sliced or found no room: few among thousands. */
  readonly #open;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#open = quarn.records.table("beds to slice", plain<{ id: string }>());
  }

  start(): void {
    const { beds, records } = this.#quarn;
    const note = (bed: Bed) => {
      if (isWaiting(bed) || bed.sliceState === SliceState.SLICING || lacksRoom(bed))
        this.#open.put({ id: bed.id });
      else this.#open.delete(bed.id);
    };
    this.#quarn.derive("beds to slice", () => beds.list().forEach(note));
    records.follow((touched) => {
      if (!touched.has("beds")) return;
      for (const { now, was } of touched.of(beds))
        if (now) note(now);
        else if (was) this.#open.delete(was.id);
      queueMicrotask(() => this.#look());
    });
    // What the program was at when it ended is begun anew.
    this.#beginAnew((bed) => bed.sliceState === SliceState.SLICING || lacksRoom(bed));
    this.#quarn.atEnd(() => {
      this.#ended = true;
    });
    unusedFilesOf(this.#quarn).tidyFirst(() => this.#forgetSlices());
    this.#quarn.every(LOOK_MS, () => {
      this.#lookForRoom();
      if (this.#awaits) this.#look();
    });
    this.#look();
  }

  #beginAnew(which: (bed: Bed) => boolean): void {
    const { beds } = this.#quarn;
    this.#quarn.change(() => {
      for (const bed of this.#beds().filter(which))
        beds.put({ ...bed, sliceState: SliceState.PENDING, sliceError: "", stale: true });
    });
  }

  /** Forgets the slices of beds that are gone, unless they were printed. */
  async #forgetSlices(): Promise<void> {
    const { beds, slices } = this.#quarn;
    const unused = new Set(slices.rows.keys());
    const keepThoseOnBeds = () => {
      for (const [, sliceId] of beds.each("sliceId")) unused.delete(sliceId);
    };
    keepThoseOnBeds();
    for await (const { slice } of filesOf(this.#quarn).details.unhurried())
      if (slice) unused.delete(slice.id);
    keepThoseOnBeds();
    if (this.#ended) return;
    this.#quarn.change(() => {
      for (const id of unused) slices.delete(id);
    });
  }

  #lookForRoom(): void {
    if (this.#crowded.size === 0 || this.#quarn.blobs.room < this.#room + MORE_ROOM) return;
    this.#crowded.clear();
    this.#beginAnew(lacksRoom);
    this.#look();
  }

  /** Lists the beds that wait, and goes to work. */
  #look(): void {
    const tasks = tasksOf(this.#quarn);
    const waiting = new Map(this.#waiting().map((bed) => [`next-${bed.id}`, bed]));
    tasks.drop(({ id, state }) => state === TaskState.WAITING && !waiting.has(id));
    // Nobody can mend what failed on a bed that is gone or was changed since.
    tasks.drop(
      ({ kind, state, bedId }) =>
        kind === TaskKind.SLICE && state === TaskState.FAILED && !this.#mayHaveFailed(bedId),
    );
    this.#awaits = false;
    for (const [id, bed] of waiting) {
      const drive = this.#driveAwayOf(bed);
      if (drive) this.#awaits = true;
      else if (!this.#busy) continue;
      const task = { kind: TaskKind.SLICE, state: TaskState.WAITING, name: bed.title };
      tasks.put({ ...task, id, bedId: bed.id, detail: drive && `${drive} is not connected` });
    }
    if (!this.#busy) void this.#work();
  }

  #mayHaveFailed(id: string): boolean {
    const state = this.#quarn.beds.get(id)?.sliceState;
    return state === SliceState.FAILED || state === SliceState.SLICING;
  }

  #driveAwayOf({ items }: Bed): string {
    return driveAwayOf(this.#quarn, items);
  }

  #next(): Bed | undefined {
    return this.#waiting().find((bed) => !this.#driveAwayOf(bed) && !this.#crowded.has(bed));
  }

  #beds(): Bed[] {
    return this.#open.list().flatMap(({ id }) => this.#quarn.beds.get(id) ?? []);
  }

  #waiting(): Bed[] {
    const { ready, later } = queued(this.#quarn);
    const line = [...new Set([...ready, ...later].map(({ bedId }) => bedId))].reverse();
    // What waits for its first slice comes before what prints already.
    const rank = (bed: Bed) => (isSliced(bed) ? 0 : line.length + 1) + line.indexOf(bed.id);
    return this.#beds()
      .filter(isWaiting)
      .sort((a, b) => rank(b) - rank(a) || Number(b.updatedAt - a.updatedAt));
  }

  async #work(): Promise<void> {
    this.#busy = true;
    for (let bed = this.#next(); bed && !this.#ended; bed = this.#next()) {
      try {
        await (lacksSlices(bed) ? this.#sliceForMore(bed) : this.#slice(bed));
      } catch (error) {
        if (this.#ended) break;
        if (this.#driveAwayOf(bed)) {
          this.#putBack(bed.id);
          continue;
        }
        if (findsNoRoom(error)) {
          this.#crowded.add(bed);
          this.#room = this.#quarn.blobs.room;
        }
        this.#fail(bed.id, error);
        if (this.#quarn.beds.get(bed.id) !== bed || this.#crowded.has(bed)) continue;
        // It would fail in the same way for ever.
        console.error(`slicing stopped: ${error}`);
        break;
      }
    }
    this.#busy = false;
  }

  /** Its drive was unplugged meanwhile: it waits for that, and has not failed. */
  #putBack(id: string): void {
    const { beds } = this.#quarn;
    const bed = beds.get(id);
    if (bed?.sliceState !== SliceState.SLICING) return;
    tasksOf(this.#quarn).drop((task) => task.id === bed.sliceId);
    beds.put({ ...bed, sliceState: SliceState.PENDING, stale: true });
  }

  #fail(id: string, error: unknown): void {
    const { beds } = this.#quarn;
    const bed = beds.get(id);
    // Changed meanwhile, it is sliced again.
    if (bed?.sliceState !== SliceState.SLICING) return;
    beds.put({ ...bed, sliceState: SliceState.FAILED, sliceError: sentenceOf(error) });
  }

  async #slice(asked: Bed): Promise<void> {
    const quarn = this.#quarn;
    const id = randomBytes(6).toString("hex");
    const createdAt = BigInt(quarn.clock.now());
    const bed = quarn.change(() => {
      // Only what was printed is worth remembering.
      const prints = filesOf(quarn).details.list();
      if (!prints.some((print) => print.slice?.id === asked.sliceId))
        quarn.slices.delete(asked.sliceId);
      quarn.slices.put(create(SliceSchema, { id, createdAt, settings: asked.settings }));
      return quarn.beds.put({
        ...asked,
        sliceId: id,
        sliceState: SliceState.SLICING,
        stale: false,
      });
    });
    tasksOf(quarn).drop((old) => old.bedId === bed.id && old.state !== TaskState.RUNNING);
    const rooms = roomsOf(quarn, bed);
    let sliced: Promise<SlicedBed> | undefined;
    for (const [i, room] of rooms.entries()) {
      await this.#sliceFor(bed, room, i, async () => {
        sliced ??= sliceNow(quarn, bed, rooms);
        await sliced;
      });
      if (this.#ended) return;
      // Changed meanwhile, it needs another slice.
      if (!this.#isStill(bed)) break;
    }
    const made = await sliced;
    if (!made) return;
    quarn.change(() => {
      if (!this.#isStill(bed)) {
        quarn.slices.delete(id);
        return;
      }
      const times = { createdAt, finishedAt: BigInt(quarn.clock.now()) };
      keepSlice(quarn, bed.id, sliceOf(id, bed, made, times), made);
    });
  }

  /** Slices a bed for printers that came after its slice, which holds for the others. */
  async #sliceForMore(bed: Bed): Promise<void> {
    const quarn = this.#quarn;
    const roomsAsked = () => {
      const asked = quarn.beds.get(bed.id)?.variants.filter(isPending) ?? [];
      return roomsOf(quarn, bed).filter((room) => asked.some(({ model }) => model === room.model));
    };
    const rooms = roomsAsked();
    let sliced: Promise<Pick<SlicedBed, "summaries" | "unfit">> | undefined;
    for (const [i, room] of rooms.entries()) {
      await this.#sliceFor(bed, room, i + 1, async () => {
        sliced ??= sliceNow(quarn, bed, rooms).catch((error) => {
          if (this.#driveAwayOf(bed) || findsNoRoom(error)) throw error;
          const sliceError = sentenceOf(error);
          return { summaries: [], unfit: rooms.map(({ model }) => ({ model, sliceError })) };
        });
        await sliced;
      });
      if (this.#ended) return;
    }
    const made = await sliced;
    const now = quarn.beds.get(bed.id);
    if (now?.sliceId !== bed.sliceId || !lacksSlices(now)) return;
    // Changed meanwhile, the printers need another slice.
    if (JSON.stringify(roomsAsked()) !== JSON.stringify(rooms)) return;
    const others = now.variants.filter((variant) => !isPending(variant));
    quarn.beds.put({ ...now, variants: [...others, ...(made ? variantsIn(made) : [])] });
  }

  #sliceFor(bed: Bed, { model }: Room, before: number, slice: () => Promise<void>): Promise<void> {
    const quarn = this.#quarn;
    const whole = Math.min(LONGEST_MS, SHORTEST_MS + bed.items.length * PER_PART_MS);
    // What was read for the first printer serves for the others.
    const length = before === 0 ? whole : whole / 4;
    const task = {
      id: before === 0 ? bed.sliceId : `${bed.sliceId}-${before}`,
      kind: TaskKind.SLICE,
      name: bed.title,
      bedId: bed.id,
      model,
      expectedMs: BigInt(Math.round(length / quarn.clock.speed)),
    };
    const work = async ({ takes }: Work) => {
      await slice().catch((error) => {
        const { code } = ConnectError.from(error);
        const why = NO_ROOM.get(code);
        throw why ? refusal(why, code) : error;
      });
      await takes(length);
    };
    return tasksOf(quarn).run(task, work, true);
  }

  #isStill({ id, sliceId }: Bed): boolean {
    const now = this.#quarn.beds.get(id);
    return now?.sliceId === sliceId && now.sliceState === SliceState.SLICING;
  }
}

export const slicerOf = once((quarn) => new Slicer(quarn));
