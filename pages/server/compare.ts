type Fields = Record<string, unknown>;

/** Whether two values of records, lists and bytes are equal all through. */
export function same(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a === "number") return Number.isNaN(a) && Number.isNaN(b);
  if (!isObject(a) || !isObject(b)) return false;
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((item, i) => same(item, b[i]));
  }
  if (a instanceof Uint8Array) {
    return b instanceof Uint8Array && a.length === b.length && a.every((byte, i) => byte === b[i]);
  }
  if (Array.isArray(b) || b instanceof Uint8Array) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && same(a[key], b[key]))
  );
}

/**
 * The new value, made of the very objects of the old one wherever the two are equal: what was
 * drawn from those need not be drawn again.
 */
export function keep<T>(was: unknown, now: T): T {
  return kept(was, now) as T;
}

/** Works a value out anew at each call, yet gives the old one while nothing in it is different. */
export function keeping<T>(make: () => T): () => T {
  let was: T | undefined;
  return () => {
    was = keep(was, make());
    return was;
  };
}

function kept(was: unknown, now: unknown): unknown {
  if (was === now) return was;
  if (Array.isArray(was) && Array.isArray(now)) return keptList(was, now);
  if (isRecord(was) && isRecord(now)) return keptRecord(was, now);
  return same(was, now) ? was : now;
}

function keptList(was: unknown[], now: unknown[]): unknown[] {
  // Things with an id are followed to their new places; others are met at their old ones.
  let places: Map<unknown, unknown> | undefined;
  const before = (item: unknown, i: number) => {
    const old = was[i];
    const id = idOf(item);
    if (id === undefined || id === idOf(old)) return old;
    places ??= new Map(was.map((old) => [idOf(old), old]));
    return places.get(id);
  };
  let changed = now.length !== was.length;
  let asIs = true;
  const list = now.map((item, i) => {
    const result = kept(before(item, i), item);
    changed ||= !Object.is(result, was[i]);
    asIs &&= Object.is(result, item);
    return result;
  });
  if (!changed) return was;
  return asIs ? now : list;
}

function keptRecord(was: Fields, now: Fields): Fields {
  const keys = Object.keys(now);
  const isAlike =
    keys.length === Object.keys(was).length && keys.every((key) => Object.hasOwn(was, key));
  // While the fields are the same ones, made only once one turns out to differ.
  let record: Fields | undefined = isAlike ? undefined : { ...now };
  let asIs = true;
  for (const key of keys) {
    const result = Object.hasOwn(was, key) ? kept(was[key], now[key]) : now[key];
    asIs &&= Object.is(result, now[key]);
    if (!record && Object.is(result, was[key])) continue;
    record ??= { ...was };
    record[key] = result;
  }
  // What was kept before stays itself: others may know it by its identity.
  return record && asIs ? now : (record ?? was);
}

function isObject(value: unknown): value is Fields {
  return typeof value === "object" && value !== null;
}

function isRecord(value: unknown): value is Fields {
  return isObject(value) && !Array.isArray(value) && !(value instanceof Uint8Array);
}

function idOf(item: unknown): unknown {
  return isObject(item) ? item.id : undefined;
}
