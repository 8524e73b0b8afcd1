import { AsyncLocalStorage } from "node:async_hooks";
import {
  create,
  type DescMessage,
  fromBinary,
  fromJson,
  type JsonObject,
  type MessageShape,
  toBinary,
  toJson,
  type UnknownField,
} from "@bufbuild/protobuf";
import {
  BinaryWriter,
  configureTextEncoding,
  getTextEncoding,
  WireType,
} from "@bufbuild/protobuf/wire";
import type { Kept } from "./keeping/frames";
import { type Damage, Journal } from "./keeping/journal";
import { sentenceOf, unkept } from "./refusals";

// Node writes short texts ten times as fast in its own way.
configureTextEncoding({ ...getTextEncoding(), encodeUtf8: (text) => Buffer.from(text) });

/** How records of a table are told apart and written down. */
interface Form<T> {
  id(record: T): string;
  encode(record: T): Uint8Array;
  decode(bytes: Uint8Array): T;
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
  };
}

/**
 * Messages whose last fields, from `first` on, are objects that many records share: each object is
 * written down once.
 */
export function sharing<S extends DescMessage>(
  schema: S,
  first: string,
  id?: (record: MessageShape<S>) => string,
): Form<MessageShape<S>> {
  type Fields = Record<string, object | undefined>;
  const from = schema.field[first]?.number ?? 0;
  const shared = schema.fields
    .filter(({ number }) => number >= from)
    .sort((a, b) => a.number - b.number)
    .map(({ localName }) => localName);
  const none = create(schema) as unknown as Fields;
  const without = Object.fromEntries(shared.map((name) => [name, none[name]]));
  const known = new WeakMap<object, Uint8Array<ArrayBuffer>>();
  const written = (name: string, value: object) => {
    const bytes = known.get(value) ?? toBinary(schema, create(schema, { [name]: value } as never));
    known.set(value, bytes);
    return bytes;
  };
  return {
    ...messages(schema, id),
    encode: (record) => {
      const parts = [toBinary(schema, { ...record, ...without })];
      for (const name of shared) {
        const value = (record as unknown as Fields)[name];
        if (value && !(Array.isArray(value) && value.length === 0))
          parts.push(written(name, value));
      }
      return Buffer.concat(parts);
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

interface Row<T> {
  record: T;
  bytes: Uint8Array;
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

  /** Throws when its bytes are no such record. */
  get record(): T {
    this.#record ??= this.#decode();
    return this.#record;
  }

  #decode(): T {
    const record = this.#form.decode(this.bytes);
    if (this.#form.id(record) !== this.#id) throw new Error("it is another record");
    return record;
  }
}

type Heard<T> = (now: T | undefined, was: T | undefined) => void;

/**
 * Records by id, in the order in which they came. They are never changed in place: put a new one.
 * What a table is given as it already is counts as no change.
 */
export class Table<T> {
  readonly name: string;
  readonly form: Form<T>;
  readonly heard: Heard<T>;
  readonly rows = new Map<string, Row<T>>();
  readonly #records: Records;

  constructor(records: Records, name: string, form: Form<T>, heard: Heard<T>) {
    this.#records = records;
    this.name = name;
    this.form = form;
    this.heard = heard;
  }

  get size(): number {
    return this.rows.size;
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
    const bytes = this.form.encode(record);
    const was = this.#read(id);
    if (was && Buffer.compare(was.bytes, bytes) === 0) return was.record;
    this.#records.change(() => {
      this.#records.noteOld(this, id, was);
      this.rows.set(id, { record, bytes });
    });
    return record;
  }

  delete(id: string): boolean {
    const was = this.#read(id);
    if (!was) return false;
    this.#records.change(() => {
      this.#records.noteOld(this, id, was);
      this.rows.delete(id);
    });
    return true;
  }
}

/** Per table, how each touched record was before. */
// biome-ignore lint/suspicious/noExplicitAny: tables of all kinds of records
type Old = Map<Table<any>, Map<string, Row<any> | undefined>>;

/** What was changed and changed back did not change. */
function forgetUnchanged(old: Old): void {
  for (const [table, rows] of old) {
    for (const [id, row] of rows) {
      const now = table.rows.get(id);
      if (now === row || (now && row && Buffer.compare(now.bytes, row.bytes) === 0))
        rows.delete(id);
    }
  }
}

interface Follower {
  run(touched: ReadonlySet<string>): void;
  /** The tables that were touched since it last ran. */
  touched: Set<string>;
}

/**
 * All that the server remembers. What happens inside one `change` is kept whole or not at all, also
 * when the program is killed, and is written down before `change` comes back.
 */
export class Records {
  readonly #journal: Journal;
  /** What was found amiss with what was kept, when this was opened or since. */
  damage: Damage | undefined;
  /** By table, the records that found no room on the disk yet. */
  readonly #owed = new Map<string, Set<string>>();
  /** The call that a change belongs to, also after it has waited for something. */
  readonly #call = new AsyncLocalStorage<{ hasChanged: boolean; isOver: boolean }>();
  readonly #found = new Map<string, Map<string, Uint8Array>>();
  // biome-ignore lint/suspicious/noExplicitAny: tables of all kinds of records
  readonly #tables = new Map<string, Table<any>>();
  #old: Old | undefined;
  #isRenewing = false;
  #isClosed = false;
  readonly #followers: Follower[] = [];
  /** Called once the change is written and everyone who listens was told of its records. */
  readonly #done: () => void;

  constructor(path: string, done: () => void = () => {}) {
    const { journal, changes, damage } = Journal.open(path);
    this.#journal = journal;
    this.damage = damage;
    this.#done = done;
    for (const { table, id, bytes } of changes.flat()) {
      const rows = this.#found.get(table) ?? new Map<string, Uint8Array>();
      this.#found.set(table, rows);
      if (bytes) rows.set(id, bytes);
      else rows.delete(id);
    }
  }

  /** `heard` is told of each record that changed, after it was written. */
  table<T>(name: string, form: Form<T>, heard: Heard<T> = () => {}): Table<T> {
    const table = new Table(this, name, form, heard);
    for (const [id, bytes] of this.#found.get(name) ?? [])
      table.rows.set(id, new KeptRow(id, bytes, form));
    this.#found.delete(name);
    this.#tables.set(name, table);
    return table;
  }

  /**
   * Runs at the end of every change, still inside it, with the names of the tables it touched: the
   * place to bring records up to date that follow from others. It runs again when another follower
   * touches more, but not for what it touches itself.
   */
  follow(run: Follower["run"]): void {
    this.#followers.push({ run, touched: new Set() });
  }

  #runFollowers(): void {
    const isBehind = ({ touched }: Follower) => touched.size > 0;
    for (let next = this.#followers.find(isBehind); next; next = this.#followers.find(isBehind)) {
      next.run(next.touched);
      next.touched = new Set();
    }
  }

  /**
   * Answers a call. What it changes is on the disk by then; what cannot be written down is refused,
   * and has not changed.
   */
  async answer<R>(work: () => R | Promise<R>): Promise<R> {
    const call = { hasChanged: false, isOver: false };
    try {
      const answer = await this.#call.run(call, work);
      if (call.hasChanged) await this.kept();
      return answer;
    } finally {
      call.isOver = true;
    }
  }

  /** Settles once all changes are where a power cut does not reach them. */
  async kept(): Promise<void> {
    this.settle();
    await this.#journal.synced();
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
    this.#old = old;
    let result: R;
    try {
      result = work();
      if (old.size) {
        this.#runFollowers();
        forgetUnchanged(old);
        this.#write(old);
      }
    } catch (error) {
      for (const [table, rows] of old) {
        for (const [id, row] of rows) {
          if (row) table.rows.set(id, row);
          else table.rows.delete(id);
        }
      }
      throw error;
    } finally {
      for (const follower of this.#followers) follower.touched = new Set();
      this.#old = undefined;
    }
    for (const [table, rows] of old)
      for (const [id, row] of rows) table.heard(table.get(id), row?.record);
    this.#done();
    return result;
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

  /** Writes only what still holds. */
  tidy(): void {
    const everything = function* (this: Records): Generator<Kept> {
      for (const [table, rows] of this.#found)
        for (const [id, bytes] of rows) yield { table, id, bytes };
      for (const [name, table] of this.#tables)
        for (const [id, row] of table.rows) yield { table: name, id, bytes: row.bytes };
    };
    this.#journal.rewrite(everything.call(this));
    this.#owed.clear();
  }

  close(): void {
    this.#isClosed = true;
    this.#journal.close();
  }

  /** For tables: a record that was kept whole and cannot be understood. It stays in the file set aside. */
  foundUnreadable(what: string): void {
    console.error(`what is kept as ${what} cannot be read`);
    this.damage ??= { aside: this.#journal.setAside() };
  }

  /** For tables: how a record was before the change under way first touched it. */
  noteOld<T>(table: Table<T>, id: string, row: Row<T> | undefined): void {
    const rows = this.#old?.get(table) ?? new Map();
    this.#old?.set(table, rows);
    if (!rows.has(id)) rows.set(id, row);
    for (const { touched } of this.#followers) touched.add(table.name);
  }

  #write(old: Old): void {
    if (this.#isRenewing) return;
    const touched = new Map<string, string[]>();
    for (const [table, rows] of old) if (rows.size) touched.set(table.name, [...rows.keys()]);
    if (!touched.size) return;
    const call = this.#call.getStore();
    const isAsked = call !== undefined && !call.isOver;
    if (call) call.hasChanged = true;
    try {
      this.#append(touched);
    } catch (error) {
      if (isAsked || this.#isClosed) throw error;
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
      for (const id of ids) changes.push({ table: name, id, bytes: rows?.get(id)?.bytes });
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
      console.error(`the records could not be written anew: ${error}`);
    }
  }
}
