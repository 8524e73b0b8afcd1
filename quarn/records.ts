import { AsyncLocalStorage } from "node:async_hooks";
import type { Kept } from "./keeping/frames";
import { Journal } from "./keeping/journal";
import { type KeptTable, tablesIn } from "./keeping/kept-table";
import { sentenceOf, unkept } from "./refusals";
import { type Form, type Heard, type OldRows, type Row, Table, Written } from "./table";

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
   * Must not await inside. When `work` throws, nothing has changed; a change inside another one is taken
   * back only with that. What happens by itself cannot be refused: with a full disk it is written down
   * later.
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
