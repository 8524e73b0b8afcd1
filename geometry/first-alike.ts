/** For each record of so many whole numbers, the first record that is the same. */
export function firstAlike(records: Int32Array, width: 2 | 3): Int32Array {
  const count = records.length / width;
  const first = new Int32Array(count);
  // A hash table without an object for each entry: a record's number and 1, 0 where nothing is yet.
  const slots = new Int32Array(2 ** Math.ceil(Math.log2(count * 1.5 + 1)));
  const mask = slots.length - 1;
  for (let i = 0, at = 0; i < count; i++, at += width) {
    const a = records[at] as number;
    const b = records[at + 1] as number;
    const c = width === 3 ? (records[at + 2] as number) : 0;
    let slot = hashOf(a, b, c) & mask;
    for (;;) {
      const known = (slots[slot] as number) - 1;
      if (known < 0) {
        slots[slot] = i + 1;
        first[i] = i;
        break;
      }
      const other = known * width;
      if (
        records[other] === a &&
        records[other + 1] === b &&
        (width === 2 || records[other + 2] === c)
      ) {
        first[i] = known;
        break;
      }
      slot = (slot + 1) & mask;
    }
  }
  return first;
}

export function hashOf(a: number, b: number, c: number): number {
  let hash = Math.imul(a, 0x9e3779b1) ^ Math.imul(b, 0x85ebca6b) ^ Math.imul(c, 0xc2b2ae35);
  hash = Math.imul(hash ^ (hash >>> 15), 0x2c1b3c6d);
  return hash ^ (hash >>> 13);
}
