/*
 * Checks what becomes of parts and beds when their stored files vanish or change on disk. Each
 * test brings in a small part, puts it on a bed, harms files behind the quarn's back and waits for
 * the states to follow. `tell` is called by hand so that the damage is dealt with at once, and the
 * clock runs a million times faster so that slicing takes hardly any time.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { create } from "@bufbuild/protobuf";
import { expect, test, vi } from "vitest";
import { DeriveState, LibraryService, NewPartSchema, SliceState } from "../../protocol";
import { setsOf } from "../beds/sets";
import { libraryOf } from "../library/library";
import { polygon, raised } from "../mesh/shapes";
import { writeStl } from "../mesh/stl";
import type { Quarn } from "../quarn";
import { testQuarn } from "../test-quarn";
import { damagedFilesOf } from "./damaged-files";

const TRIANGLE = polygon([
  [0, 0],
  [20, 0],
  [0, 20],
]);

/** One bit of it turns over. */
function damage({ blobs }: Quarn, hash = ""): void {
  const path = blobs.path(hash);
  const bytes = readFileSync(path);
  // The length stays the same, so only the content gives the damage away. A second turn would undo
  // the first, so a file must be whole again before it is damaged once more.
  bytes.writeUInt8(bytes.readUInt8(120) ^ 4, 120);
  writeFileSync(path, bytes);
}

test("what is gone is made anew when it is asked for, and used again once somebody has put it back", async () => {
  const first = await testQuarn();
  const { quarn, client, folder } = first;
  quarn.clock.speed = 1e6;
  const file = writeStl(raised(TRIANGLE, 5));
  const value = { name: "Foot.stl", sha256: await quarn.blobs.put(file) };
  const part = create(NewPartSchema, { source: { case: "file", value } });
  const { parts } = await client(LibraryService).bringParts({ parts: [part] });
  const items = [{ id: "a", entryId: parts[0]?.entry?.id, name: "Foot" }];
  const id = setsOf(quarn).add([{ name: "Feet", items }], { what: "" })[0]?.id ?? "";
  // Takes the quarn as an argument because the same bed is looked at again in a second one.
  const isIn = (of: Quarn, state: SliceState) =>
    vi.waitFor(() => expect(of.beds.get(id)?.sliceState).toBe(state));
  await isIn(quarn, SliceState.READY);

  // Removes the file, reports the loss to the keeper if there is one, and has it told, as three
  // separate steps.
  const lose = (hash = "") => {
    quarn.blobs.remove(hash);
    quarn.blobs.keeper?.lost(hash);
    damagedFilesOf(quarn).tell();
  };
  const mesh = quarn.beds.get(id)?.summary?.meshSha256;
  lose("0".repeat(64));
  // Losing a file that no part or bed uses brings no notice.
  expect(quarn.notifications.size).toBe(0);
  // The part's own file is still there, so the mesh can be made from it again.
  lose(mesh);
  await isIn(quarn, SliceState.READY);
  expect(quarn.blobs.has(mesh ?? "")).toBe(true);

  // With the source gone too, there is nothing left to make the mesh from, and the bed fails.
  lose(value.sha256);
  lose(mesh);
  await isIn(quarn, SliceState.FAILED);
  const path = quarn.blobs.path(value.sha256);
  first.close();
  // Put back while no quarn is open: the next one on this folder has to find it by itself and take
  // up the failed bed again.
  writeFileSync(path, file);
  const again = await testQuarn({ folder });
  again.quarn.clock.speed = 1e6;
  await isIn(again.quarn, SliceState.READY);
  const state = () => again.quarn.entries.list()[0]?.latest?.deriveState;
  await vi.waitFor(() => expect(state()).toBe(DeriveState.DONE));
});

test("nothing is sliced from a damaged shape, which is told, and read again from its file or brought in again", async () => {
  const { quarn, client } = await testQuarn();
  quarn.clock.speed = 1e6;
  // The name in its head makes it another file than the shape that is read from it.
  const file = writeStl(raised(TRIANGLE, 5));
  file.set(Buffer.from("a program's name"));
  // Called a second time, it stores the same bytes under the same hash, which is how a person
  // mends a damaged source.
  const bring = async () => {
    const value = { name: "Foot.stl", sha256: await quarn.blobs.put(file) };
    const part = create(NewPartSchema, { source: { case: "file", value } });
    return (await client(LibraryService).bringParts({ parts: [part] })).parts[0];
  };
  const { entry, revision } = (await bring()) ?? {};
  const shape = revision?.previewSha256;
  const items = [{ id: "a", entryId: entry?.id, name: "Foot" }];
  const add = () => setsOf(quarn).add([{ name: "Feet", items }], { what: "" })[0]?.id ?? "";
  const state = (id: string) => quarn.beds.get(id)?.sliceState;
  const isIn = (id: string, now: SliceState) => vi.waitFor(() => expect(state(id)).toBe(now));

  // Damaged before the bed is added, so that its very first slicing meets the bad shape.
  damage(quarn, shape);
  const bed = add();
  await isIn(bed, SliceState.FAILED);
  expect(quarn.beds.get(bed)?.sliceError).toContain("damaged");
  damagedFilesOf(quarn).tell();
  const notice = () => quarn.notifications.list()[0];
  expect(notice()?.body).toContain("Parts: Foot.stl. Beds: Feet.");
  await isIn(bed, SliceState.READY);
  // The shape is as long as the file brought in, since the two differ only in the head.
  expect(await quarn.blobs.readWhole(shape ?? "")).toHaveLength(file.length);

  damage(quarn, shape);
  // Now the source is damaged as well, so the shape cannot be read again: the part fails too, and
  // the notice stays open until the file is brought in anew.
  damage(quarn, libraryOf(quarn).source(revision?.id ?? "")?.sha256);
  const other = add();
  await isIn(other, SliceState.FAILED);
  damagedFilesOf(quarn).tell();
  const latest = () => quarn.entries.get(entry?.id ?? "")?.latest;
  await vi.waitFor(() => expect(latest()?.deriveState).toBe(DeriveState.FAILED));
  expect(latest()?.deriveError).toContain("damaged");
  expect(notice()?.state).toBe("open");
  await bring();
  await isIn(other, SliceState.READY);
  expect(latest()?.deriveState).toBe(DeriveState.DONE);
  // The notice goes away by itself once part and bed are well again.
  expect(notice()?.state).toBe("withdrawn");

  // Whoever comes first, the whole one stays.
  const whole = await quarn.blobs.readWhole(shape ?? "");
  damage(quarn, shape);
  const read = () => quarn.blobs.readWhole(shape ?? "");
  const put = () => quarn.blobs.put(whole);
  // Reads that meet the damage may fail, so the outcome of each is left aside; what counts is that
  // the read afterwards gives the whole file.
  await Promise.allSettled([read(), put(), read(), put(), read()]);
  expect(await read()).toEqual(whole);
});
