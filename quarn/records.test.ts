/*
 * Runs `Records` against real files in a test folder and checks what a later `Records` on the same
 * path finds there. A typical test changes tables, closes, alters the bytes or leaves them, then
 * opens the path again and compares. Besides crashes and damage, it covers changes that are taken
 * back, records read from the disk on demand, a file of four gigabytes, and lookups by field. Each
 * `Records` is closed before the next one opens the same path, since closing may still write or
 * rewrite the file.
 */
import {
  appendFileSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { create, fromBinary, toBinary } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { FolderSchema, JobSchema, JobState, ListFoldersResponseSchema } from "../protocol";
import { BUNDLE, bundle, encode, startIn } from "./keeping/frames";
import { Records } from "./records";
import { messages, plain, type Table } from "./table";
import { testFolder } from "./test-quarn";

interface Thing {
  id: string;
  says: string;
}

/**
 * Makes `things` straight away, so it comes first among the tables made. `tidy` writes those in
 * the order they were made, which the test of records on disk relies on to shift what lies behind.
 */
function open(path: string) {
  const records = new Records(path);
  return { records, things: records.table("things", plain<Thing>()) };
}

/** The damaged file as it was kept, which is then removed. */
function setAside(folder: string, { damagedFile }: Records): Buffer {
  // Without a `damagedFile` the made-up name leads to no file, so `readFileSync` throws and the
  // test fails with those words in the path.
  const file = join(folder, damagedFile ?? "nothing was set aside");
  const bytes = readFileSync(file);
  rmSync(file);
  return bytes;
}

test("after a crash each change is there whole or not at all", () => {
  const path = join(testFolder(), "records");
  const { records, things } = open(path);
  records.change(() => {
    things.put({ id: "a", says: "kept" });
    things.put({ id: "b", says: "kept" });
  });
  // A change is in the file before `change` returns, so this length marks exactly where the second
  // change begins.
  const before = readFileSync(path).length;
  records.change(() => {
    things.put({ id: "a", says: "changed" });
    things.delete("b");
    things.put({ id: "c", says: "new" });
  });
  records.close();
  const whole = readFileSync(path);

  // The first cut falls at `before`, where nothing of the second change was written; the others
  // follow in steps of 13 bytes, and those beyond the end are dropped below. One byte short and
  // the full length are added, as the two sides of the border between nothing and all.
  const cuts = Array.from({ length: 12 }, (_, at) => before + at * 13);
  for (const cut of [...cuts.filter((at) => at < whole.length), whole.length - 1, whole.length]) {
    writeFileSync(path, whole.subarray(0, cut));
    const again = open(path);
    // An unfinished last write is what a crash leaves behind, so it does not count as damage and
    // no file is set aside.
    expect(again.records.damagedFile).toBeUndefined();
    const now = again.things.list().map(({ id, says }) => `${id} ${says}`);
    // Only the full length shows the second change. Any shorter cut must give the first state
    // without a mixture, such as "a changed" beside a "b" that is still there.
    expect(now).toEqual(cut === whole.length ? ["a changed", "c new"] : ["a kept", "b kept"]);
    // What is written after the crash is read too.
    again.things.put({ id: "d", says: "later" });
    again.records.close();
    // A third opening is needed: `again` has "d" in memory anyway, and only a fresh reading shows
    // that the torn remains do not hide what was written behind them.
    const last = open(path);
    expect(last.things.get("d")).toEqual({ id: "d", says: "later" });
    last.records.close();
  }
});

test("a wrong bit costs the one record it is in, and the damaged file is kept", () => {
  const folder = testFolder();
  const path = join(folder, "records");
  const { records, things } = open(path);
  const ids = ["a", "b", "c", "d", "e"];
  for (const id of ids) things.put({ id, says: `this is ${id}` });
  // After this rewrite the first `later` bytes hold just the five records. The flips below stay
  // within them, so "f" and "g", appended behind, must survive each time.
  records.tidy();
  const later = readFileSync(path).length;
  records.change(() => {
    for (const id of ["f", "g"]) things.put({ id, says: "came later" });
  });
  records.close();
  const whole = readFileSync(path);
  for (let at = 0; at < later; at += 5) {
    const damaged = Buffer.from(whole);
    // Flips one bit: at byte 0 it is bit 0, at byte 5 bit 5, at byte 10 bit 2. As 5 and 8 share no
    // factor, all eight positions get their turn.
    damaged.writeUInt8(damaged.readUInt8(at) ^ (1 << (at % 8)), at);
    writeFileSync(path, damaged);
    const again = open(path);
    expect(again.things.list().filter(({ says }) => says === "came later")).toHaveLength(2);
    // Seven records were written and one may be lost, so at least 5 + 1 = 6 remain.
    expect(again.things.size).toBeGreaterThanOrEqual(ids.length + 1);
    expect(setAside(folder, again.records)).toEqual(damaged);
    again.things.put({ id: "h", says: "after it" });
    again.records.close();
    const last = open(path);
    // Damage is told once: the next opening finds a file that reads well, with the later record in
    // it.
    expect([last.things.has("h"), last.records.damagedFile]).toEqual([true, undefined]);
    last.records.close();
  }
});

test("a file that holds nothing that can be read is kept beside the new one", () => {
  const folder = testFolder();
  const path = join(folder, "records");
  for (const bytes of [Buffer.alloc(100), Buffer.from("something else")]) {
    writeFileSync(path, bytes);
    const { records, things } = open(path);
    expect(things.size).toBe(0);
    expect(setAside(folder, records)).toEqual(bytes);
    records.close();
    // The second round must start from its own bytes alone, without the file that this round
    // wrote.
    rmSync(path);
  }
});

test("a record that cannot be understood costs itself, and stays in the file set aside", () => {
  const folder = testFolder();
  const path = join(folder, "records");
  const bytes = (text: string) => Buffer.from(text);
  // The frames themselves are whole, and only their contents are unusable: "{" is broken JSON, and
  // "null" is valid JSON but no record.
  const kept = encode([
    { table: "things", id: "a", bytes: bytes("{") },
    { table: "things", id: "b", bytes: bytes("null") },
    { table: "things", id: "c", bytes: bytes('{"id":"c","says":"well"}') },
  ]);
  writeFileSync(path, kept);
  const { records, things } = open(path);
  // Making the table does not yet reveal the bad contents. They are noticed when the records are
  // used, and only then does `foundUnreadable` set the file aside.
  expect(records.damagedFile).toBeUndefined();
  things.put({ id: "a", says: "anew" });
  // "a" stands behind "c" now: its unreadable row is gone, and the new one joins at the end.
  expect(things.list().map(({ says }) => says)).toEqual(["well", "anew"]);
  // Only the beginning is compared, because "a" may already have been appended when the file was
  // set aside.
  expect(setAside(folder, records).subarray(0, kept.length)).toEqual(kept);
  records.close();
});

test("a change that throws has changed nothing, and nobody hears of one that changes nothing", () => {
  const heard: string[] = [];
  const records = new Records(join(testFolder(), "records"));
  const things = records.table("things", plain<Thing>(), (now, was) => {
    heard.push(`${was?.says} > ${now?.says}`);
  });
  things.put({ id: "a", says: "one" });
  things.put({ id: "b", says: "one" });
  const failing = () =>
    records.change(() => {
      things.put({ id: "a", says: "two" });
      things.delete("a");
      things.put({ id: "c", says: "three" });
      throw new Error("no");
    });
  expect(failing).toThrow("no");
  // The order counts as well: "a" was deleted and "c" added before the error, yet "a" must be back
  // in front of "b".
  expect(things.list()).toEqual(["a", "b"].map((id) => ({ id, says: "one" })));
  // Neither this put nor the change below leaves different bytes, so `forgetUnchanged` drops the
  // rows before anything is written or told.
  things.put({ id: "a", says: "one" });
  records.change(() => {
    things.put({ id: "a", says: "two" });
    things.put({ id: "a", says: "one" });
  });
  expect(heard).toEqual(["undefined > one", "undefined > one"]);
  records.close();
});

test("records that few ask for are read from wherever they lie by then", () => {
  const path = join(testFolder(), "records");
  const seldom = (records: Records) => records.tableOnDisk("seldom", plain<Thing>());
  const told = (table: Table<Thing>) => table.list().map(({ id, says }) => `${id} ${says}`);
  const { records, things } = open(path);
  const table = seldom(records);
  for (const id of ["a", "b", "c"]) table.put({ id, says: "first" });
  records.tidy();
  // These 1000 characters are written ahead of the "seldom" records at the next `tidy`, so a
  // position remembered from before it would point into the wrong bytes.
  things.put({ id: "before them", says: "x".repeat(1000) });
  table.put({ id: "b", says: "then" });
  table.delete("a");
  records.tidy();
  const failing = () =>
    records.change(() => {
      table.put({ id: "c", says: "never" });
      throw new Error("no");
    });
  // Taking back the put of "c" must restore a row that can still be read from its place on the
  // disk.
  expect(failing).toThrow("no");
  expect(told(table)).toEqual(["b then", "c first"]);
  table.put({ id: "d", says: "last" });
  records.close();

  const again = open(path);
  // Nobody has asked for "seldom" in this run, and `everything` yields such tables first. The
  // rewrite therefore moves its records from behind `things` to the front.
  again.things.put({ id: "before them", says: "" });
  // Written anew also before anybody asks.
  for (let times = 0; times < 2; times++) again.records.tidy();
  expect(told(seldom(again.records))).toEqual(["b then", "c first", "d last"]);
  again.records.close();
});

test("records may be more than memory holds", () => {
  const path = join(testFolder(), "records");
  const frame = bundle("seldom", [encode([{ table: "seldom", id: "a", bytes: undefined }])]);
  // The rest of it is a hole in the file.
  const size = 4e9;
  // Both 32-bit lengths grow by what the frame lacks to `size`. 4e9 is below 2^32 = 4,294,967,296,
  // so they still fit; a larger sum would make `writeUInt32LE` throw.
  const more = size - frame.length;
  const lengthAt = startIn({ table: BUNDLE, id: "seldom" }) - 4;
  for (const at of [0, lengthAt]) frame.writeUInt32LE(frame.readUInt32LE(at) + more, at);
  writeFileSync(path, frame);
  truncateSync(path, size);
  appendFileSync(path, encode([{ table: "things", id: "a", bytes: Buffer.from('{"id":"a"}') }]));
  const { records, things } = open(path);
  expect([records.damagedFile, things.list()]).toEqual([undefined, [{ id: "a" }]]);
  things.put({ id: "b", says: "after it" });
  records.close();
  // The huge bundle is still in the file after closing, although its table was never asked for.
  expect(statSync(path).size).toBeGreaterThan(size);
});

test("small records take little memory", () => {
  const { records, things } = open(join(testFolder(), "records"));
  things.put({ id: "a", says: "little" });
  // Node cuts small buffers from a larger shared pool. A row holding such a slice would keep the
  // whole pool in memory, and `buffer.byteLength` would show the pool's size.
  expect(things.rows.get("a")?.bytes.buffer.byteLength).toBeLessThan(100);
  records.close();
});

test("kept messages are answered as if they were written anew", () => {
  const records = new Records(join(testFolder(), "records"));
  const folders = records.table("folders", messages(FolderSchema));
  for (const id of ["a", "b", "c"]) folders.put(create(FolderSchema, { id, name: `Folder ${id}` }));
  // Reversed, so that the answer must follow the list it is given and not the order of the table.
  const list = folders.list().reverse();
  // The kept bytes go in as unknown fields numbered 1, which `toBinary` writes out as they are.
  // The reader knows that number as `folders` and decodes them as usual.
  const $unknown = folders.asKept(1, list);
  const answer = toBinary(ListFoldersResponseSchema, {
    ...create(ListFoldersResponseSchema),
    $unknown,
  });
  expect(fromBinary(ListFoldersResponseSchema, answer).folders).toEqual(list);
  expect(folders.asKept(1, [])).toEqual([]);
  records.close();
});

test("records of an earlier run are found by a field", () => {
  const path = join(testFolder(), "records");
  const jobs = (records: Records) => records.table("jobs", messages(JobSchema));
  const first = new Records(path);
  const kept = jobs(first);
  const { PRINTING, QUEUED } = JobState;
  for (const [id, bedId, state] of [
    ["a", "one", PRINTING],
    ["b", "two", QUEUED],
    ["c", "one", QUEUED],
  ] as const)
    kept.put(create(JobSchema, { id, bedId, state }));
  first.tidy();
  first.close();
  const records = new Records(path);
  const table = jobs(records);
  const ids = (found: { id: string }[]) => found.map(({ id }) => id).join("");
  // Beds give "a" and "c" for "one"; states give "b" and "c" for `QUEUED`. Both come from records
  // that this run has only read, not put.
  expect([ids(table.by("bedId", "one")), ids(table.where("state", QUEUED))]).toEqual(["ac", "bc"]);
  table.put(create(JobSchema, { id: "b", bedId: "one", state: QUEUED }));
  table.delete("a");
  // The put moves "b" from "two" to "one", where it joins behind "c", and nothing stays under its
  // old bed.
  expect([ids(table.by("bedId", "one")), ids(table.by("bedId", "two"))]).toEqual(["cb", ""]);
  records.close();
});
