// The program's memory and what all its features share. A feature reads and puts records in the
// tables below; `quarn.change` keeps several of them whole or not at all. Everyone who watches is told
// of changed records by the tables themselves: features call `quarn.changes.tell` only for what is in
// no table. Tables that only one feature needs are made there with `quarn.records.table`.
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import {
  BedSchema,
  BuildPlateSchema,
  ChangerKindSchema,
  EntrySchema,
  FolderSchema,
  type Job,
  JobSchema,
  JobState,
  NotificationSchema,
  PrinterSchema,
  SliceSchema,
  Topic,
} from "../protocol";
import { Blobs, type Folders } from "./blobs";
import { Changes, printerEvent } from "./changes";
import { Clock } from "./clock";
import { Access } from "./pairing/access";
import type { Machine } from "./printers/machines";
import { Records } from "./records";
import { messages, plain, type Table } from "./table";
import { VERSION } from "./version";

/** A value that is kept by name, such as the settings. */
interface Note<T> {
  value: T;
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** What was kept, with the usual in place of what another version did not know or wrote otherwise. */
function filled<T>(kept: unknown, usual: T): T {
  if (isObject(usual) && isObject(kept)) {
    const fields = Object.entries(usual).map(([name, value]) => [name, filled(kept[name], value)]);
    return { ...kept, ...Object.fromEntries(fields) } as T;
  }
  const isAlike = typeof kept === typeof usual && Array.isArray(kept) === Array.isArray(usual);
  return isAlike && kept !== null ? (kept as T) : usual;
}

const isQueued = (job?: Job) => job?.state === JobState.QUEUED || job?.state === JobState.STARTING;

export class Quarn {
  readonly folder: string;
  readonly clock: Clock;
  readonly changes = new Changes();
  readonly blobs: Blobs;
  readonly records: Records;
  readonly access: Access;
  /** It is the one behind the account service. */
  isAccount = false;
  readonly #notes: Table<{ id: string; value: unknown }>;
  readonly #ends: (() => void)[] = [];
  readonly #derivations: (() => void)[] = [];

  /** Every simulated printer, also those not added; `printers` holds what quarn knows of its own. */
  readonly machines;
  readonly printers;
  readonly buildPlates;
  readonly changerKinds;
  /** Every print: queued, under way and ended. */
  readonly jobs;
  readonly beds;
  readonly folders;
  readonly slices;
  readonly entries;
  readonly notifications;

  constructor(folder: string, speed = 1) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.folder = folder;
    this.clock = new Clock(speed);
    const { changes } = this;
    type Thing = { id: string };
    // When everything is another, thousands of events say no more than one.
    const idOf = (now?: Thing, was?: Thing) => (this.isResting ? "" : (now?.id ?? was?.id));
    const tells = (topic: Topic) => (now?: Thing, was?: Thing) =>
      changes.tell(topic, idOf(now, was));
    const records = new Records(join(folder, "records"), () => changes.send());
    this.records = records;
    this.#notes = records.table("notes", plain());
    this.blobs = new Blobs(join(folder, "files"), this.storage);
    this.access = new Access(this);
    this.machines = records.table("machines", plain<Machine>(), (now, was) => {
      // Those who look for printers see another list.
      const heard = (machine?: Machine) =>
        machine?.on && machine.heard && [machine.name, machine.host, machine.lanOnly].join();
      if (heard(now) !== heard(was)) changes.tell(Topic.PRINTERS);
    });
    this.printers = records.table("printers", messages(PrinterSchema), (now, was) => {
      if (now) changes.gather(printerEvent(now));
      // One that is new, gone, or stands elsewhere in the list.
      if (now?.name !== was?.name) changes.tell(Topic.PRINTERS);
    });
    this.buildPlates = records.table(
      "build plates",
      messages(BuildPlateSchema),
      tells(Topic.BUILD_PLATES),
    );
    this.changerKinds = records.table(
      "changer kinds",
      messages(ChangerKindSchema),
      tells(Topic.CHANGERS),
    );
    this.jobs = records.table("jobs", messages(JobSchema), (now, was) => {
      if (isQueued(now) || isQueued(was)) changes.tell(Topic.QUEUE);
      // A waiting print's place in the lines is no news of the print itself.
      const waits = now?.state === JobState.QUEUED && was?.state === JobState.QUEUED;
      if (!waits || now.note !== was.note) changes.tell(Topic.JOBS, idOf(now, was));
    });
    const tellsBed = tells(Topic.BEDS);
    this.beds = records.table("beds", messages(BedSchema), (now, was) => {
      tellsBed(now, was);
      if (now && was) return;
      // Its waiting prints come and go with it.
      for (const topic of [Topic.QUEUE, Topic.JOBS]) changes.tell(topic);
    });
    this.folders = records.table("folders", messages(FolderSchema), tells(Topic.BEDS));
    this.slices = records.table("slices", messages(SliceSchema), tells(Topic.SLICES));
    this.entries = records.table("entries", messages(EntrySchema), tells(Topic.LIBRARY));
    this.notifications = records.table(
      "notifications",
      messages(NotificationSchema),
      tells(Topic.NOTIFICATIONS),
    );
  }

  /**
   * Does several changes as one: all of them are kept, or, when `work` throws or the program dies,
   * none. `work` must not await.
   */
  change<R>(work: () => R): R {
    return this.records.change(work);
  }

  /** Forgets everything but who this quarn is, where, and who joined it. */
  clear(): void {
    const { id, name } = this.identity;
    const port = this.port.value;
    const storage = this.storage.value;
    this.records.clear(["joined"]);
    this.note("identity", { id: "", name: "" }).value = { id, name };
    this.port.value = port;
    this.storage.value = storage;
  }

  /**
   * Keeps what follows from other records, and is kept with them: that is worked out anew only for new
   * records, after damage, and by another version of the program.
   */
  derive(name: string, work: () => void): void {
    const by = this.note(`${name} by`, "");
    const run = () =>
      this.change(() => {
        work();
        by.value = VERSION;
      });
    this.#derivations.push(run);
    if (by.value !== VERSION) run();
  }

  /** After damage, which may have taken some of it. */
  deriveAll(): void {
    for (const run of this.#derivations) run();
  }

  /** Assigning `value` keeps it; changing it in place does not. */
  note<T>(name: string, initial: T): Note<T> {
    const notes = this.#notes;
    return {
      get value() {
        return filled(notes.get(name)?.value, initial);
      },
      set value(value: T) {
        notes.put({ id: name, value });
      },
    };
  }

  /** Where it listened last; 0 before the first time. */
  get port(): Note<number> {
    return this.note("port", 0);
  }

  /** Where the files are, and the folder that they are being copied to; empty for none. */
  get storage(): Note<Folders & { to: string }> {
    return this.note("storage", { folder: "", others: [], to: "" });
  }

  /** Who this quarn is to others: the same for as long as its folder exists. */
  get identity(): { id: string; name: string } {
    const note = this.note("identity", { id: "", name: "" });
    if (!note.value.id) note.value = { id: randomUUID(), name: hostname() };
    return note.value;
  }

  /** While all records are replaced, nothing goes on by itself. */
  isResting = false;

  /** Runs `work` again and again until the program ends. */
  every(ms: number, work: () => void): void {
    const timer = setInterval(() => this.isResting || work(), ms);
    this.atEnd(() => clearInterval(timer));
  }

  atEnd(end: () => void): void {
    this.#ends.push(end);
  }

  /** Nothing can be kept any more; work that was still going on is of no use. */
  isClosed = false;

  close(): void {
    this.isClosed = true;
    for (const end of this.#ends.reverse()) end();
    this.records.close();
  }
}
