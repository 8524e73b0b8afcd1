import { AsyncLocalStorage } from "node:async_hooks";
import { setImmediate } from "node:timers/promises";
import {
  type DescMessage,
  fromBinary,
  fromJson,
  type JsonObject,
  type MessageShape,
  ScalarType,
  toBinary,
  toJson,
  type UnknownField,
} from "@bufbuild/protobuf";
import {
  BinaryReader,
  BinaryWriter,
  configureTextEncoding,
  getTextEncoding,
  WireType,
} from "@bufbuild/protobuf/wire";
import type { Kept } from "./keeping/frames";
import { Journal, Place } from "./keeping/journal";
import { type KeptTable, tablesIn } from "./keeping/kept-table";
import { sentenceOf, unkept } from "./refusals";

// Node writes short texts ten times as fast in its own way.
configureTextEncoding({ ...getTextEncoding(), encodeUtf8: (text) => Buffer.from(text) });

/** How records of a table are told apart and written down. */
interface Form<T> {
  id(record: T): string;
  encode(record: T): Uint8Array;
  decode(bytes: Uint8Array): T;
  /** A single text or number of a record, without decoding the rest. */
  peek?(bytes: Uint8Array, field: string): string | number;
}

/** Records that are messages of the protocol. */
export function messages<S extends DescMessage>(
  schema: S,
  id: (record: MessageShape<S>) => string = (record) => (record as unknown as { id: string }).id,
): Form<MessageShape<S>> {
  return {
    id,
    encode: (record) => toBinary(schema, record),
    decode: (bytes) => fromBinary(schema, bytes),
    peek: (bytes, name) => {
      const field = schema.field[name];
      const isText = field?.scalar === ScalarType.STRING;
      const reader = new BinaryReader(bytes);
      while (field && reader.pos < reader.len) {
        const [no, type] = reader.tag();
        if (no === field.number) return isText ? reader.string() : reader.int32();
        // They are written in the order of their numbers.
        if (no > field.number) break;
        reader.skip(type, no);
      }
      return isText ? "" : 0;
    },
  };
}

/** Records that only the server knows, kept as JSON. */
export function plain<T extends { id: string }>(): Form<T> {
  return {
    id: (record) => record.id,
    encode: (record) => Buffer.from(JSON.stringify(record)),
    decode: (bytes) => JSON.parse(Buffer.from(bytes).toString()) as T,
  };
}

/** The record with some fields set, given in their JSON form; null takes one away. */
export function withFields<S extends DescMessage>(
  schema: S,
  record: MessageShape<S>,
  fields: JsonObject,
): MessageShape<S> {
  return fromJson(schema, { ...(toJson(schema, record) as JsonObject), ...fields });
}

/** As many records are read in a few milliseconds. */
const AT_ONCE = 200;

interface Row<T> {
  record: T;
  bytes: Uint8Array;
  peek?(field: keyof T & string): unknown;
  placed?: Kept["placed"];
}

/** A row from before this start. Few are looked at soon, so each is decoded when it first is. */
class KeptRow<T> implements Row<T> {
  readonly bytes: Uint8Array;
  readonly #id: string;
  readonly #form: Form<T>;
  #record: T | undefined;

  constructor(id: string, bytes: Uint8Array, form: Form<T>) {
    this.#id = id;
    this.bytes = bytes;
    this.#form = form;
  }

  get record(): T {
    this.#record ??= decoded(this.#id, this.bytes, this.#form);
    return this.#record;
  }

  peek(field: keyof T & string): unknown {
    const { peek } = this.#form;
    if (this.#record) return this.#record[field];
    try {
      return peek ? peek(this.bytes, field) : this.record[field];
    } catch {
      // Whoever asks for all of it finds out.
      return undefined;
    }
  }
}

/** A row of a table that few ask for, which is in memory only until it is written. */
class RowOnDisk<T> implements Row<T> {
  readonly #id: string;
  readonly #form: Form<T>;
  readonly #journal: Journal;
  #held: Uint8Array | Place;

  constructor(id: string, held: Uint8Array | Place, form: Form<T>, journal: Journal) {
    this.#id = id;
    this.#held = held;
    this.#form = form;
    this.#journal = journal;
  }

  get bytes(): Uint8Array {
    return this.#held instanceof Place ? this.#held.read() : this.#held;
  }

  get record(): T {
    return decoded(this.#id, this.bytes, this.#form);
  }

  placed(at: number): void {
    if (this.#held instanceof Place) this.#held.at = at;
    else this.#held = this.#journal.place(at, this.#held.length);
  }
}

/** Throws when the bytes are no such record. */
function decoded<T>(id: string, bytes: Uint8Array, form: Form<T>): T {
  const record = form.decode(bytes);
  if (form.id(record) !== id) throw new Error("it is another record");
  return record;
}

/** The same bytes in memory of their own: a few that Node cut from a larger piece would hold all of that. */
const apart = (bytes: Uint8Array) =>
  bytes.length === bytes.buffer.byteLength ? bytes : new Uint8Array(bytes);

/** A row as it is written down, whose bytes may have to be read for that. */
class Written implements Kept {
  readonly table: string;
  readonly id: string;
  readonly placed: Kept["placed"];
  readonly #row: Pick<Kept, "bytes" | "placed"> | undefined;

  constructor(table: string, id: string, row: Pick<Kept, "bytes" | "placed"> | undefined) {
    this.table = table;
    this.id = id;
    this.#row = row;
    this.placed = row?.placed && ((at) => row.placed?.(at));
  }

  get bytes(): Uint8Array | undefined {
    return this.#row?.bytes;
  }
}

function addTo(ids: Map<unknown, Set<string>>, value: unknown, id: string): void {
  const known = ids.get(value);
  if (known) known.add(id);
  else ids.set(value, new Set([id]));
}

type Heard<T> = (now: T | undefined, was: T | undefined) => void;

/**
 * Records by id, in the order in which they came. They are never changed in place: put a new one.
 * What a table is given as it already is counts as no change.
 */
export class Table<T> {
  readonly name: string;
  readonly form: Form<T>;
  readonly heard: Heard<T> | undefined;
  /** Where its records stay; none when they are held in memory. */
  readonly #journal: Journal | undefined;
  readonly #records: Records;
  /** What was kept of it, until somebody asks for it. */
  #kept: KeptTable | undefined;
  #rows = new Map<string, Row<T>>();
  /** By field, the ids of the records that have or had a value in it. */
  readonly #ids = new Map<keyof T & string, Map<unknown, Set<string>>>();

  constructor(
    records: Records,
    name: string,
    form: Form<T>,
    kept: KeptTable | undefined,
    { heard, journal }: { heard?: Heard<T> | undefined; journal?: Journal },
  ) {
    this.#records = records;
    this.#kept = kept;
    this.name = name;
    this.form = form;
    this.heard = heard;
    this.#journal = journal;
  }

  get rows(): Map<string, Row<T>> {
    if (!this.#kept) return this.#rows;
    const kept = this.#kept;
    this.#kept = undefined;
    const journal = this.#journal;
    const isDamaged = kept.read(({ id, bytes }, at) => {
      if (!bytes) this.#rows.delete(id);
      else if (journal) {
        const held = at === undefined ? bytes : journal.place(at, bytes.length);
        this.#rows.set(id, new RowOnDisk(id, held, this.form, journal));
      } else this.#rows.set(id, new KeptRow(id, bytes, this.form));
    });
    if (isDamaged) this.#records.foundUnreadable(this.name);
    return this.#rows;
  }

  get size(): number {
    return this.rows.size;
  }

  /** Everything in it, to be written down. */
  *written(): Generator<Kept> {
    if (this.#kept) yield* this.#kept.changes;
    else for (const [id, row] of this.#rows) yield new Written(this.name, id, row);
  }

  get(id: string): T | undefined {
    return this.#read(id)?.record;
  }

  /** A row that holds no such record costs itself, and not those who ask for it. */
  #read(id: string): Row<T> | undefined {
    const row = this.rows.get(id);
    try {
      if (row?.record !== undefined) return row;
    } catch {
      this.rows.delete(id);
      this.#records.foundUnreadable(`${this.name} ${id}`);
    }
    return undefined;
  }

  has(id: string): boolean {
    return this.rows.has(id);
  }

  list(): T[] {
    const all: T[] = [];
    for (const id of this.rows.keys()) {
      const row = this.#read(id);
      if (row) all.push(row.record);
    }
    return all;
  }

  /** Every record, with others' calls answered in between. */
  async *unhurried(): AsyncGenerator<T> {
    let count = 0;
    for (const id of [...this.rows.keys()]) {
      if (++count % AT_ONCE === 0) await setImmediate();
      const record = this.get(id);
      if (record !== undefined) yield record;
    }
  }

  /** A text or number of every record, by its id. Thousands of them need not be decoded for that. */
  *each<K extends keyof T & string>(field: K): Generator<[string, T[K]]> {
    for (const [id, row] of this.rows)
      yield [id, (row.peek ? row.peek(field) : row.record[field]) as T[K]];
  }

  /** Those whose `field` has this value. */
  where<K extends keyof T & string>(field: K, value: T[K] & (string | number)): T[] {
    const ids = Array.from(this.each(field), ([id, its]) => (its === value ? id : ""));
    return ids.flatMap((id) => (id && this.get(id)) || []);
  }

  /** The same, for what is asked again and again: it looks at all records only the first time. */
  by<K extends keyof T & string>(field: K, value: T[K] & (string | number)): T[] {
    let ids = this.#ids.get(field);
    if (!ids) {
      ids = new Map();
      this.#ids.set(field, ids);
      for (const [id, its] of this.each(field)) addTo(ids, its, id);
    }
    const records = [...(ids.get(value) ?? [])].flatMap((id) => this.get(id) ?? []);
    return records.filter((record) => record[field] === value);
  }

  /**
   * Records as field `no` of a message that is answered in the binary form, which they are kept in:
   * thousands of them need not be written anew.
   */
  asKept(no: number, records: readonly T[]): UnknownField[] {
    const writer = new BinaryWriter();
    for (const record of records) {
      const bytes = this.rows.get(this.form.id(record))?.bytes;
      if (bytes) writer.tag(no, WireType.LengthDelimited).bytes(bytes);
    }
    const all = writer.finish();
    // All of them pass as one field, whose tag is written with the message.
    const tag = new BinaryWriter().tag(no, WireType.LengthDelimited).finish().length;
    return all.length ? [{ no, wireType: WireType.LengthDelimited, data: all.subarray(tag) }] : [];
  }

  put(record: T): T {
    const id = this.form.id(record);
    const bytes = apart(this.form.encode(record));
    const was = this.#read(id);
    if (was && Buffer.compare(was.bytes, bytes) === 0) return was.record;
    this.#records.change(() => {
      this.#records.noteOld(this, id, was);
      const journal = this.#journal;
      const row = journal ? new RowOnDisk(id, bytes, this.form, journal) : { record, bytes };
      this.rows.set(id, row);
      for (const [field, ids] of this.#ids) addTo(ids, record[field], id);
    });
    return record;
  }

  delete(id: string): boolean {
    const was = this.#read(id);
    if (!was) return false;
    this.#records.change(() => {
      const old = this.#records.noteOld(this, id, was);
      old.order ??= [...this.rows.keys()];
      this.rows.delete(id);
    });
    return true;
  }

  /** Has everything be as it was, also in its old order. */
  restore({ rows, order }: OldRows<T>): void {
    for (const [id, row] of rows) {
      if (row) this.rows.set(id, row);
      else this.rows.delete(id);
    }
    for (const id of order ?? []) {
      const row = this.rows.get(id);
      if (row && this.rows.delete(id)) this.rows.set(id, row);
    }
  }
}

/** What a change has touched of a table, as it was before. */
interface OldRows<T> {
  rows: Map<string, Row<T> | undefined>;
  /** Of all ids, once one was deleted. */
  order?: string[];
}

// biome-ignore lint/suspicious/noExplicitAny: tables of all kinds of records
type Old = Map<Table<any>, OldRows<any>>;

/** What was changed and changed back did not change. */
function forgetUnchanged(old: Old): void {
  for (const [table, { rows }] of old) {
    for (const [id, row] of rows) {
      const now = table.rows.get(id);
      if (now === row || (now && row && Buffer.compare(now.bytes, row.bytes) === 0))
        rows.delete(id);
    }
  }
}

/** What was touched since a follower last ran, and how it was then. */
export class Touched {
  // biome-ignore lint/suspicious/noExplicitAny: tables of all kinds of records
  readonly #rows = new Map<string, Map<string, Row<any> | undefined>>();
  // biome-ignore lint/suspicious/noExplicitAny: tables of all kinds of records
  readonly #tables = new Set<Table<any>>();

  get isEmpty(): boolean {
    return this.#rows.size === 0;
  }

  note<T>(table: Table<T>, id: string, row: Row<T> | undefined): void {
    const rows = this.#rows.get(table.name) ?? new Map();
    this.#rows.set(table.name, rows);
    this.#tables.add(table);
    if (!rows.has(id)) rows.set(id, row);
  }

  has(table: string): boolean {
    return this.#rows.has(table);
  }

  of<T>(table: Table<T>): { now: T | undefined; was: T | undefined }[] {
    const rows: Iterable<[string, Row<T> | undefined]> = this.#rows.get(table.name) ?? [];
    return Array.from(rows, ([id, row]) => ({ now: table.get(id), was: row?.record }));
  }

  /** What was put, as it is written down. */
  *written(): Generator<Kept> {
    for (const { name, rows } of this.#tables)
      for (const id of this.#rows.get(name)?.keys() ?? [])
        yield new Written(name, id, rows.get(id));
  }
}

interface Follower {
  run(touched: Touched): void;
  touched: Touched;
}

/** Somebody who asks for changes, and is refused those that cannot be written down. */
class Call {
  hasChanged = false;
  isOver = false;
  /** What it asked for happens in any case. */
  isDone = false;

  get canBeRefused(): boolean {
    return !this.isOver && !this.isDone;
  }
}

/**
 * All that the server remembers. What happens inside one `change` is kept whole or not at all, also
 * when the program is killed, and is written down before `change` comes back.
 */
export class Records {
  readonly #journal: Journal;
  /** The name that the file was kept as in which damage was found, when this was opened or since. */
  damagedFile: string | undefined;
  /** By table, the records that found no room on the disk yet. */
  readonly #owed = new Map<string, Set<string>>();
  /** The call that a change belongs to, also after it has waited for something. */
  readonly #call = new AsyncLocalStorage<Call | undefined>();
  /** What was kept of tables that nobody has asked for yet. */
  readonly #found: Map<string, KeptTable>;
  // biome-ignore lint/suspicious/noExplicitAny: tables of all kinds of records
  readonly #tables = new Map<string, Table<any>>();
  #old: Old | undefined;
  /** What the change under way sets off outside of the records. */
  #setOff: (() => void)[] = [];
  #isRenewing = false;
  #isClosed = false;
  readonly #followers: Follower[] = [];
  /** Called once the change is written and everyone who listens was told of its records. */
  readonly #done: () => void;

  constructor(path: string, done: () => void = () => {}) {
    const { journal, found, damagedFile } = Journal.open(path);
    this.#journal = journal;
    this.damagedFile = damagedFile;
    this.#done = done;
    this.#found = tablesIn(journal, found);
  }

  /** `heard` is told of each record that changed, after it was written. */
  table<T>(name: string, form: Form<T>, heard?: Heard<T>): Table<T> {
    return this.#made(new Table(this, name, form, this.#found.get(name), { heard }));
  }

  /** A table of large records that few ask for: each is read from the disk whenever it is. */
  tableOnDisk<T>(name: string, form: Form<T>): Table<T> {
    const journal = this.#journal;
    return this.#made(new Table(this, name, form, this.#found.get(name), { journal }));
  }

  #made<T>(table: Table<T>): Table<T> {
    this.#found.delete(table.name);
    this.#tables.set(table.name, table);
    return table;
  }

  /**
   * Runs at the end of every change, still inside it, with what it touched: the place to bring records
   * up to date that follow from others. It runs again when another follower
   * touches more, but not for what it touches itself.
   */
  follow(run: Follower["run"]): void {
    this.#followers.push({ run, touched: new Touched() });
  }

  #runFollowers(): void {
    const isBehind = ({ touched }: Follower) => !touched.isEmpty;
    for (let next = this.#followers.find(isBehind); next; next = this.#followers.find(isBehind)) {
      next.run(next.touched);
      next.touched = new Touched();
    }
  }

  /**
   * Answers a call. What it changes is on the disk by then; what cannot be written down is refused,
   * and has not changed.
   */
  async answer<R>(work: () => R | Promise<R>): Promise<R> {
    const call = new Call();
    try {
      const answer = await this.#call.run(call, work);
      if (call.hasChanged && !call.isDone) await this.synced();
      return answer;
    } finally {
      call.isOver = true;
    }
  }

  /**
   * What the call under way asks for is done at once, and is no less so for want of room on the disk:
   * then it is written down later.
   */
  cannotRefuse(): void {
    const call = this.#call.getStore();
    if (call) call.isDone = true;
  }

  /** Changes what must not happen unless it is written down, though nobody asks for it. */
  changeIfKept<R>(work: () => R): R {
    return this.#call.run(new Call(), () => this.change(work));
  }

  /** Settles once all changes are where a power cut does not reach them. */
  async kept(): Promise<void> {
    this.settle();
    await this.synced();
  }

  /** The same for those that found room to be written. */
  async synced(): Promise<void> {
    await this.#journal.synced().catch(() => {
      // A disk that failed to write something may have lost it, whatever it says of later writes.
      if (!this.#journal.isSafe) this.tidy();
    });
  }

  get isEmpty(): boolean {
    return this.#found.size === 0 && [...this.#tables.values()].every(({ size }) => size === 0);
  }

  /** Whether changes wait for room on the disk. */
  get isOwing(): boolean {
    return this.#owed.size > 0;
  }

  /** Writes what found no room before. */
  settle(): void {
    if (this.isOwing) this.#append(new Map());
  }

  /**
   * Must not await inside; when `work` throws, nothing has changed. What happens by itself cannot be
   * refused: with a full disk it is written down later.
   */
  change<R>(work: () => R): R {
    if (this.#old) return work();
    const old: Old = new Map();
    const setOff: (() => void)[] = [];
    this.#old = old;
    this.#setOff = setOff;
    let result: R;
    try {
      result = work();
      if (old.size) {
        // What they set off goes on without the call.
        this.#call.run(undefined, () => this.#runFollowers());
        forgetUnchanged(old);
        this.#write(old);
      }
    } catch (error) {
      for (const [table, was] of old) table.restore(was);
      throw error;
    } finally {
      for (const follower of this.#followers) follower.touched = new Touched();
      this.#old = undefined;
    }
    for (const [table, { rows }] of old)
      for (const [id, row] of rows) table.heard?.(table.get(id), row?.record);
    this.#done();
    for (const deed of setOff) this.#call.run(undefined, deed);
    return result;
  }

  /**
   * Does what no table keeps, and what therefore cannot be taken back with a change that is refused:
   * after the one under way, if that is not.
   */
  afterwards(deed: () => void): void {
    if (this.#old) this.#setOff.push(deed);
    else deed();
  }

  /** Forgets all records but those of some tables. */
  clear(except: string[]): void {
    for (const name of [...this.#found.keys()])
      if (!except.includes(name)) this.#found.delete(name);
    this.change(() => {
      for (const [name, table] of this.#tables)
        if (!except.includes(name)) for (const id of [...table.rows.keys()]) table.delete(id);
    });
  }

  /**
   * While `work` replaces everything, nothing is written; then all of it is, in one piece. A program
   * that ends meanwhile finds its earlier records again.
   */
  async renew(work: () => Promise<void>): Promise<void> {
    this.#isRenewing = true;
    try {
      await work();
    } finally {
      this.#isRenewing = false;
      this.tidy();
    }
  }

  /** All that holds, as it is written down; of what nobody has asked for yet also what no longer does. */
  *everything(): Generator<Kept> {
    for (const { changes } of this.#found.values()) yield* changes;
    for (const table of this.#tables.values()) yield* table.written();
  }

  /** Writes only what still holds. */
  tidy(): void {
    try {
      this.#journal.rewrite(this.everything());
    } catch (error) {
      throw unkept(error);
    }
    this.#owed.clear();
  }

  close(): void {
    this.#isClosed = true;
    try {
      // There may be room by now.
      this.settle();
      if (this.#journal.isLong) this.tidy();
    } catch (error) {
      console.error(`at the end not all could be written down: ${sentenceOf(error)}`);
    }
    this.#journal.close();
  }

  /** For tables: a record that was kept whole and cannot be understood. It stays in the file set aside. */
  foundUnreadable(what: string): void {
    console.error(`what is kept as ${what} cannot be read`);
    this.damagedFile ??= this.#journal.setAside();
  }

  /** For tables: how a record was before the change under way first touched it. */
  noteOld<T>(table: Table<T>, id: string, row: Row<T> | undefined): OldRows<T> {
    const old: OldRows<T> = this.#old?.get(table) ?? { rows: new Map() };
    this.#old?.set(table, old);
    if (!old.rows.has(id)) old.rows.set(id, row);
    for (const { touched } of this.#followers) touched.note(table, id, row);
    return old;
  }

  #write(old: Old): void {
    if (this.#isRenewing) return;
    const touched = new Map<string, string[]>();
    for (const [table, { rows }] of old) if (rows.size) touched.set(table.name, [...rows.keys()]);
    if (!touched.size) return;
    const call = this.#call.getStore();
    if (call) call.hasChanged = true;
    try {
      this.#append(touched);
    } catch (error) {
      if (call?.canBeRefused || this.#isClosed) throw error;
      if (!this.isOwing) console.error(`what happens is written down later: ${sentenceOf(error)}`);
      for (const [name, ids] of touched)
        this.#owed.set(name, new Set([...(this.#owed.get(name) ?? []), ...ids]));
    }
  }

  /** Writes these records as they are now, and those that are owed. */
  #append(touched: Map<string, string[]>): void {
    const changes: Kept[] = [];
    for (const name of new Set([...this.#owed.keys(), ...touched.keys()])) {
      const ids = new Set([...(this.#owed.get(name) ?? []), ...(touched.get(name) ?? [])]);
      const rows = this.#tables.get(name)?.rows;
      for (const id of ids) changes.push(new Written(name, id, rows?.get(id)));
    }
    try {
      this.#journal.append(changes);
    } catch (error) {
      throw unkept(error);
    }
    this.#owed.clear();
    if (!this.#journal.isStale) return;
    try {
      this.tidy();
    } catch (error) {
      console.error(`the records could not be written anew: ${sentenceOf(error)}`);
    }
  }
}
