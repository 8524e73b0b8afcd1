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
import { type Journal, Place } from "./keeping/journal";
import type { KeptTable } from "./keeping/kept-table";

// Node writes short texts ten times as fast in its own way.
configureTextEncoding({ ...getTextEncoding(), encodeUtf8: (text) => Buffer.from(text) });

/** How records of a table are told apart and written down. */
export interface Form<T> {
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

export interface Row<T> {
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
export class Written implements Kept {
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

export type Heard<T> = (now: T | undefined, was: T | undefined) => void;

/** What a change has touched of a table, as it was before. */
export interface OldRows<T> {
  rows: Map<string, Row<T> | undefined>;
  /** Of all ids, once one was deleted. */
  order?: string[];
}

/** What holds for all tables together, as far as one of them needs it. */
interface AllTables {
  change(work: () => void): void;
  /** How a record was before the change under way first touched it. */
  noteOld<T>(table: Table<T>, id: string, row: Row<T> | undefined): OldRows<T>;
  /** A record that was kept whole and cannot be understood. */
  foundUnreadable(what: string): void;
}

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
  readonly #all: AllTables;
  /** What was kept of it, until somebody asks for it. */
  #kept: KeptTable | undefined;
  #rows = new Map<string, Row<T>>();
  /** By field, the ids of the records that have or had a value in it. */
  readonly #ids = new Map<keyof T & string, Map<unknown, Set<string>>>();

  constructor(
    all: AllTables,
    name: string,
    form: Form<T>,
    kept: KeptTable | undefined,
    { heard, journal }: { heard?: Heard<T> | undefined; journal?: Journal },
  ) {
    this.#all = all;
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
    if (isDamaged) this.#all.foundUnreadable(this.name);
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
      this.#all.foundUnreadable(`${this.name} ${id}`);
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
    this.#all.change(() => {
      this.#all.noteOld(this, id, was);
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
    this.#all.change(() => {
      const old = this.#all.noteOld(this, id, was);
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
