/**
 * Carries values between the pages and the shell as text, with the meaning of a structured clone:
 * bytes stay bytes, the same record stays the same record, and what cannot be cloned fails. Both
 * functions also run inside the pages, as their own source text: they may use nothing outside them.
 */
export function encode(value: unknown): string {
  // Numbers each object in the order it is first met, before its contents are visited. The decoder
  // must number in the same order, or "again" would point to the wrong object.
  const seen = new Map<object, number>();
  const base64 = (bytes: Uint8Array): string =>
    typeof Buffer === "undefined"
      ? (bytes as Uint8Array & { toBase64(): string }).toBase64()
      : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
  const record = (from: object) =>
    Object.fromEntries(Object.entries(from).map(([key, item]) => [key, visit(item)]));
  const visit = (from: unknown): unknown => {
    // JSON would drop undefined or turn it into null, make NaN and the infinities null, and lose
    // the sign of -0, so these travel under tags.
    if (from === undefined) return { undefined: 1 };
    if (typeof from === "bigint") return { bigint: String(from) };
    if (typeof from === "number" && (!Number.isFinite(from) || Object.is(from, -0)))
      return { number: Object.is(from, -0) ? "-0" : String(from) };
    // Only plain values go out untagged. A record is wrapped as well, so its own key "list" or
    // "undefined" is not mistaken for a tag.
    if (typeof from !== "object" || from === null) return from;
    // For a list holding the same empty record twice, the list is 0 and the record 1, which gives
    // {"list":[{"record":{}},{"again":1}]}. Registering before descending also ends cycles.
    const before = seen.get(from);
    if (before !== undefined) return { again: before };
    seen.set(from, seen.size);
    if (Array.isArray(from)) return { list: Array.from(from, visit) };
    if (from instanceof ArrayBuffer) return { bytes: base64(new Uint8Array(from)) };
    if (ArrayBuffer.isView(from)) {
      // The length is in the unit that the view's constructor takes: bytes for a DataView,
      // elements for typed arrays. The whole buffer goes along, so two views of one buffer still
      // share it afterwards.
      const length = from instanceof DataView ? from.byteLength : (from as Uint8Array).length;
      return {
        view: from.constructor.name,
        of: visit(from.buffer),
        at: from.byteOffset,
        length,
      };
    }
    if (from instanceof Date) return { date: from.getTime() };
    if (from instanceof Map)
      return { map: Array.from(from, ([key, item]) => [visit(key), visit(item)]) };
    if (from instanceof Set) return { set: Array.from(from, visit) };
    if (from instanceof Error)
      return { error: from.name, message: from.message, stack: from.stack };
    // structuredClone has already made plain records of class instances. What fails here is a type
    // it can copy but no branch above handles, such as a RegExp.
    if (Object.getPrototypeOf(from) !== Object.prototype)
      throw new Error(`The desktop stand-in carries no ${from.constructor.name} over the bridge.`);
    return { record: record(from) };
  };
  // Throws for functions, wrapped records and other things that have no clone.
  return JSON.stringify(visit(structuredClone(value)));
}

/**
 * Each object is put into the list of made ones before its contents are read, so its position
 * equals the number the encoder gave it and a cycle finds its owner.
 */
export function decode(text: string): unknown {
  const made: unknown[] = [];
  const keep = <T>(value: T): T => {
    made.push(value);
    return value;
  };
  // biome-ignore lint/suspicious/noExplicitAny: the shape is the one `encode` writes
  const visit = (from: any): unknown => {
    if (typeof from !== "object" || from === null) return from;
    if ("undefined" in from) return undefined;
    if ("bigint" in from) return BigInt(from.bigint);
    if ("number" in from) return Number(from.number);
    if ("again" in from) return made[from.again];
    if ("list" in from) {
      const list: unknown[] = keep([]);
      for (const item of from.list) list.push(visit(item));
      return list;
    }
    if ("bytes" in from) {
      const bytes =
        typeof Buffer === "undefined"
          ? (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(
              from.bytes,
            )
          : new Uint8Array(Buffer.from(from.bytes, "base64"));
      // The copy into a new Uint8Array matters: a small Buffer can lie in Node's shared pool, and
      // its buffer would then be the whole pool.
      return keep(bytes.buffer);
    }
    if ("view" in from) {
      // The encoder numbers a view before its buffer, but a view can only be built once the buffer
      // exists. An empty place keeps the numbers in step: a view at 3 has its new buffer at 4.
      const at = made.push(undefined) - 1;
      const View = (globalThis as unknown as Record<string, typeof Uint8Array>)[from.view];
      if (!View) throw new Error(`There is no ${from.view} here.`);
      made[at] = new View(visit(from.of) as ArrayBuffer, from.at, from.length);
      return made[at];
    }
    if ("date" in from) return keep(new Date(from.date));
    if ("map" in from) {
      const map = keep(new Map());
      for (const [key, item] of from.map) map.set(visit(key), visit(item));
      return map;
    }
    if ("set" in from) {
      const set = keep(new Set());
      for (const item of from.set) set.add(visit(item));
      return set;
    }
    if ("error" in from) {
      return keep(Object.assign(new Error(from.message), { name: from.error, stack: from.stack }));
    }
    const record: Record<string, unknown> = keep({});
    for (const [key, item] of Object.entries(from.record)) record[key] = visit(item);
    return record;
  };
  return visit(JSON.parse(text));
}
