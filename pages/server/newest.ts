/** A server gives no more of a list at once. */
const MOST = 500;

export interface Page<T> {
  /** Newest first. */
  items: T[];
  /** From where to read what is older; 0 when there is nothing. */
  next: bigint;
}

/** Reads a list that grows at its newest end, from there on and as far as `count`. */
export async function newest<T>(
  count: number,
  page: (before: bigint, limit: number) => Promise<Page<T>>,
): Promise<Page<T>> {
  const items: T[] = [];
  let next = 0n;
  do {
    const older = await page(next, Math.min(count - items.length, MOST));
    items.push(...older.items);
    next = older.items.length > 0 ? older.next : 0n;
  } while (next > 0n && items.length < count);
  return { items, next };
}
