import { BUNDLE, type Found, type Kept, startIn, unbundle } from "./frames";
import type { Journal, Place } from "./journal";

/** A bundle of records, which stays in the journal until somebody asks for one of them. */
class Bundle implements Kept {
  readonly table = BUNDLE;
  readonly id: string;
  readonly #place: Place;

  constructor(id: string, place: Place) {
    this.id = id;
    this.#place = place;
  }

  get bytes(): Buffer {
    return this.#place.read();
  }

  placed(at: number): void {
    this.#place.at = at;
  }

  /** Tells of each record where its bytes lie. Gives whether some of it was damaged. */
  open(each: (change: Kept, at: number) => void): boolean {
    const start = startIn(this);
    const { changes, isDamaged } = unbundle(this.#place.read(start), start);
    for (const change of changes) each(change, this.#place.at + change.at);
    return isDamaged;
  }
}

/** What a journal tells of one table. Much of it is never asked for, so it is read when it first is. */
export class KeptTable {
  readonly name: string;
  /** In the order in which they were written. */
  readonly changes: Kept[] = [];

  constructor(name: string) {
    this.name = name;
  }

  /** Gives whether some of it was damaged. `at` is none where the bytes are in memory anyway. */
  read(each: (change: Kept, at?: number) => void): boolean {
    let isDamaged = false;
    for (const change of this.changes)
      if (change instanceof Bundle) isDamaged = change.open(each) || isDamaged;
      else each(change);
    return isDamaged;
  }
}

/** The tables that a journal tells of, by their names. */
export function tablesIn(journal: Journal, found: readonly Found[]): Map<string, KeptTable> {
  const tables = new Map<string, KeptTable>();
  for (const change of found) {
    const isBundle = change.table === BUNDLE;
    const name = isBundle ? change.id : change.table;
    const table = tables.get(name) ?? new KeptTable(name);
    tables.set(name, table);
    table.changes.push(
      isBundle ? new Bundle(name, journal.place(change.at, change.length)) : change,
    );
  }
  return tables;
}
