import { BUNDLE, type Kept, unbundle } from "./frames";

/** What a file tells of one table. Much of it is never asked for, so it is read when it first is. */
export class KeptTable {
  readonly name: string;
  /** In the order in which they were written; bundles too. */
  readonly changes: Kept[] = [];

  constructor(name: string) {
    this.name = name;
  }

  read(each: (change: Kept) => void): void {
    for (const change of this.changes)
      if (change.table === BUNDLE && change.bytes) unbundle(change.bytes).forEach(each);
      else each(change);
  }
}

/** The tables that a file tells of, by their names. */
export function tablesIn(changes: Kept[]): Map<string, KeptTable> {
  const tables = new Map<string, KeptTable>();
  for (const change of changes) {
    const name = change.table === BUNDLE ? change.id : change.table;
    const table = tables.get(name) ?? new KeptTable(name);
    tables.set(name, table);
    table.changes.push(change);
  }
  return tables;
}
