/*
 * Tests how sets of beds are saved, restored and sliced, through the same services that a page
 * calls. Each test starts a quarn of its own, makes empty beds, and saves whole sets together with
 * the version they were read at; it then looks at the answer or straight into the quarn's tables.
 * Since each save that changes something raises the version, a test has to carry the newest one
 * into the next call, and an old one is passed on purpose where a refusal is wanted. Time is
 * faked, so slicing only gets on while a test advances the clock.
 */
import { create } from "@bufbuild/protobuf";
import { Code, ConnectError } from "@connectrpc/connect";
import { expect, test, vi } from "vitest";
import {
  type Bed,
  type BedItem,
  BedItemSchema,
  BedSchema,
  BedService,
  BedsMovedSchema,
  FolderService,
  QueueService,
  SliceService,
  SliceSettingsSchema,
  SliceState,
  TargetSchema,
  TaskState,
} from "../../protocol";
import { libraryOf } from "../library/library";
import { derive } from "../library/reading";
import { polygon, raised } from "../mesh/shapes";
import { joined, moved } from "../mesh/soup";
import { tasksOf } from "../notices/tasks";
import { printerOf } from "../printers/adding";
import type { Quarn } from "../quarn";
import { unkept } from "../refusals";
import { fakeClock, testQuarn } from "../test-quarn";

fakeClock();

/**
 * A box with one corner at the origin, its sides given in mm.
 */
const block = (x: number, y: number, z: number) =>
  raised(
    polygon([
      [0, 0],
      [x, 0],
      [x, y],
      [0, y],
    ]),
    z,
  );

async function start() {
  const { quarn, client } = await testQuarn();
  const beds = client(BedService);
  // Each tuple is one set: its group, the version the page has read, and all beds it shall hold
  // from now on. A bed left out is deleted. With an empty `what` the server finds the words for
  // the history itself.
  const save = (what: string, ...sets: [groupId: string, version: number, beds: Bed[]][]) =>
    beds.saveSets({
      what,
      sets: sets.map(([groupId, version, list]) => ({ groupId, version, beds: list })),
    });
  // Without a folder the bed is a set by itself, so its group id is its own id; its version is 1.
  const make = async (folderId = "") => (await beds.createBed({ folderId })).bed as Bed;
  return { quarn, client, beds, save, make };
}

const item = (id: string, more = {}) =>
  create(BedItemSchema, { id, name: `${id}.stl`, engrave: true, ...more });

/** Lets the slicer work, whose seconds pass here at once, until the bed is in that state. */
async function until(quarn: Quarn, id: string, state: SliceState): Promise<Bed> {
  // At most 20,000 steps of 100 ms, which is 2000 seconds on the faked clock.
  for (let tries = 0; tries < 20_000; tries++) {
    await vi.advanceTimersByTimeAsync(100);
    // Files are read and written in real time.
    await new Promise(setImmediate);
    // Read again at each step, since a change puts a new record in the place of the old one.
    const bed = quarn.beds.get(id);
    if (bed?.sliceState === state) return bed;
  }
  // Tells the state in which it got stuck; a bed that is gone counts as state 0.
  throw new Error(`the bed is ${SliceState[quarn.beds.get(id)?.sliceState ?? 0]}`);
}

/**
 * Gives undefined when the call succeeds, so the `?.` checks on its result fail then instead of
 * passing unnoticed.
 */
const refusalOf = (call: Promise<unknown>) =>
  call.then(
    () => undefined,
    (error: unknown) => ConnectError.from(error),
  );

test("a save is kept whole or not at all, and only on the version it was made from", async () => {
  const { quarn, beds, save, make } = await start();
  const [one, other] = [await make(), await make()];
  const named = (bed: Bed, name: string): Bed => ({ ...bed, name });
  // This takes the second bed from version 1 to 2, while `other` still says 1. The save below is
  // therefore good for its first set and too old for its second.
  await save("", [other.groupId, other.version, [named(other, "Elsewhere")]]);

  const refused = await refusalOf(
    save(
      "",
      [one.groupId, one.version, [named(one, "Mine")]],
      [other.groupId, other.version, [named(other, "Mine too")]],
    ),
  );
  expect(refused?.code).toBe(Code.Aborted);
  expect(refused?.message).toContain("changed since");
  // All versions are checked before anything is written, so even the set that was up to date is as
  // before, its version included.
  expect(quarn.beds.get(one.id)).toEqual(one);

  // What was deleted comes back, in its old place, but not by an edit of what is gone.
  const kept = quarn.beds.get(other.id) as Bed;
  await save("deleted a plate", [other.groupId, kept.version, []]);
  // The emptied set still counts its versions: it is at 3 now, and the page offers 2.
  const late = await refusalOf(save("", [other.groupId, kept.version, [kept]]));
  expect(late?.message).toContain("changed since");
  expect((await refusalOf(beds.getBed({ id: other.id })))?.message).toMatch(/not found/);
  // Version 0 is taken only for a set without beds, and says that the page knows it is empty. The
  // count goes on from the deleted set, so the bed returns with version 4 and not with 1.
  const { beds: back } = await save("", [other.groupId, 0, [kept]]);
  expect(back[0]).toMatchObject({ title: "Elsewhere", createdAt: other.createdAt });
  expect(back[0]?.version).toBeGreaterThan(kept.version);

  // The same once more changes nothing, so it makes no version.
  const { beds: same } = await save("", [other.groupId, back[0]?.version ?? 0, back]);
  expect(same).toEqual(back);

  // A set stays one when the bed goes elsewhere that it has its name from.
  const [next] = (await save("", [one.groupId, one.version, [{ ...one, id: "next" }]])).beds;
  const neighbor = await make();
  // The sets are saved in this order. `one` first joins the neighbor, and as that makes two beds,
  // both go into a new folder. The set that `one` left still holds "next" at that moment, which is
  // why it is not taken for one that has moved away, and can then be emptied.
  await save(
    "",
    [neighbor.groupId, neighbor.version, [neighbor, one]],
    [one.groupId, next?.version ?? 0, []],
  );
  expect([quarn.beds.has("next"), quarn.beds.has(one.id)]).toEqual([false, true]);
  // Whoever has it there still is told to look where it is.
  const moved = await refusalOf(save("", [one.groupId, 0, [one]]));
  // The set is empty, so version 0 passes the version check. The refusal comes later, from finding
  // the bed of that id in another group, and the detail lets a page tell this from an ordinary
  // conflict.
  expect(moved?.findDetails(BedsMovedSchema)).toHaveLength(1);
});

test("what a page does not own or know stays, and a second plate at the top makes a folder", async () => {
  const { quarn, client, save, make } = await start();
  const bed = await make();
  // Put past the sets, so the version stays as it was and `bed.version` is still good for the save
  // below.
  quarn.beds.put({ ...bed, note: "for Anna", tags: ["gift"] });
  const unknown = { no: 900, wireType: 0, data: new Uint8Array([7]) };
  const plate = create(BedSchema, { id: "aaaaaaaaaaaa", groupId: bed.groupId, name: "Hooks" });
  // The page sends an empty note and no tags, which are not its to decide and are dropped. The
  // unknown field is on the list of what pages decide, so it is kept.
  const { beds } = await save("added a plate", [
    bed.groupId,
    bed.version,
    [{ ...bed, name: "Hooks", note: "", tags: [], $unknown: [unknown] }, plate],
  ]);
  const { folders } = await client(FolderService).listFolders({});
  expect(folders.map(({ id, name }) => [id, name])).toEqual([[beds[0]?.groupId, "Hooks"]]);
  expect(beds.map(({ groupId, folderId }) => [groupId, folderId])).toEqual(
    beds.map(() => [folders[0]?.id, folders[0]?.id]),
  );
  expect(beds[0]).toMatchObject({ note: "for Anna", tags: ["gift"], $unknown: [unknown] });
  // The plate was sent without a time. The server gives out times that rise by at least 1 ms even
  // when the clock stands still, so the order of the plates is certain.
  expect(beds[1]?.createdAt).toBeGreaterThan(beds[0]?.createdAt ?? 0n);
  // The folder is new, yet it lists "made the bed" too: the history of the single bed was handed
  // over to it.
  const { versions } = await client(BedService).listBedVersions({ groupId: folders[0]?.id });
  expect(versions.map(({ what }) => what)).toEqual(["added a plate", "made the bed"]);

  // Nobody has named the folder: it follows the plate that it is called after.
  const [hooks, second] = beds as [Bed, Bed];
  // Sends every bed with one of them renamed, since a bed left out would be deleted. Any bed's
  // version will do, as all beds of a set have the same.
  const rename = async (bed: Bed, name: string) => {
    const kept = quarn.beds.list().map((one) => (one.id === bed.id ? { ...one, name } : one));
    await save("", [bed.groupId, kept[0]?.version ?? 0, kept]);
    return quarn.folders.list()[0]?.name;
  };
  // The folder took its name from the first plate, so only a new name for that one changes it.
  expect(await rename(hooks, "Order 4711")).toBe("Order 4711");
  expect(await rename(second, "Lids")).toBe("Order 4711");
  await client(FolderService).renameFolder({ id: folders[0]?.id, name: "Anna" });
  expect(await rename(hooks, "Order 4712")).toBe("Anna");

  await client(FolderService).deleteFolder({ id: folders[0]?.id });
  const left = quarn.beds.list().map(({ id, groupId, folderId }) => [id, groupId, folderId]);
  // Without the folder each bed is again a set by itself, with its own id as the group.
  expect(left).toEqual([bed.id, plate.id].map((id) => [id, id, ""]));
});

test("a folder made as parts ran over is called after them, and not after how many one plate holds", async () => {
  const { client, save, make } = await start();
  const bed = await make();
  const hooks = (ids: string) => [...ids].map((id) => item(id, { name: "Hook.stl" }));
  // Neither bed has a name, so the folder is named after the parts. Each part name counts once
  // there, and four hooks on two plates give "Hook".
  const plate = create(BedSchema, { id: "aaaaaaaaaaaa", groupId: bed.groupId, items: hooks("cd") });
  await save("", [bed.groupId, bed.version, [{ ...bed, items: hooks("ab") }, plate]]);
  const { folders } = await client(FolderService).listFolders({});
  expect(folders.map(({ name }) => name)).toEqual(["Hook"]);
});

test("a copy of a bed has room for all that lies on it, also where a smaller printer came since", async () => {
  const { quarn, beds, save, make } = await start();
  const add = (model: string) => {
    const machine = quarn.machines.list().find((one) => one.model === model);
    if (machine) quarn.printers.put(printerOf(quarn, machine));
  };
  add("P1S");
  const bed = await make();
  // At 220 the part lies far out on a plate 256 wide. The smaller printer is added only after this
  // save, so that the copy is made while both are there.
  const corner = item("a", { placement: { x: 220, y: 220 }, mesh: { x: 20, y: 20, z: 20 } });
  await save("", [bed.groupId, bed.version, [{ ...bed, items: [corner] }]]);
  add("A1 mini");
  const { bed: copy } = await beds.copyBed({ bedId: bed.id });
  expect(copy?.plate).toMatchObject({ width: 256, models: ["P1S"] });
});

test("each copy has an id of its own, judged over all that is saved together", async () => {
  const { quarn, save, make } = await start();
  const [one, other] = [await make(), await make()];
  const uids = () => quarn.beds.list().map(({ items }) => items.map(({ uid }) => uid));
  // Reads both versions anew, as the call before may have raised them. It always starts from the
  // beds as first made, so the only part on each is the one given here.
  const put = async (first: object, second: object) => {
    const versions = [one, other].map(({ id }) => quarn.beds.get(id)?.version ?? 0);
    await save(
      "",
      [one.groupId, versions[0] ?? 0, [{ ...one, items: [item("a", first)] }]],
      [other.groupId, versions[1] ?? 0, [{ ...other, items: [item("b", second)] }]],
    );
  };
  await put({}, {});
  const [[a = ""] = [], [b = ""] = []] = uids();
  // Neither part was sent with an id, and both got one in a single save; the second must not even
  // contain the first.
  expect([a, b]).toEqual([expect.stringMatching(/^[a-z0-9]+$/), expect.not.stringMatching(a)]);

  await put({ uid: "LAMP-1", uidCustom: true }, { uid: b });
  expect(uids()).toEqual([["lamp-1"], [b]]);
  // The two differ only in case, and ids are kept in lower case, so they are the same. They are on
  // different sets, which shows that the sets of one save are judged together.
  const taken = put({ uid: "lamp-1", uidCustom: true }, { uid: "Lamp-1", uidCustom: true });
  expect((await refusalOf(taken))?.message).toContain("already has the id LAMP-1");
  // It may go from one to the other, which then gets its first id back.
  await put({}, { uid: "lamp-1", uidCustom: true });
  expect(uids()).toEqual([[a], ["lamp-1"]]);
});

test("a set goes back to an earlier version as a new one", async () => {
  const { beds, save, make } = await start();
  const bed = await make();
  const { groupId } = bed;
  const { beds: named } = await save("named it", [groupId, bed.version, [{ ...bed, name: "New" }]]);
  // Not by who has not seen what others did since.
  const unseen = beds.restoreBedVersion({ groupId, number: bed.version, version: bed.version });
  expect((await refusalOf(unseen))?.message).toContain("has changed since it was read");
  // Without a version the check is skipped, so this goes through although the set has moved on to
  // version 2.
  const { beds: restored } = await beds.restoreBedVersion({ groupId, number: bed.version });
  expect(restored[0]).toMatchObject({ name: "", title: "Empty bed" });
  const { versions, current } = await beds.listBedVersions({ groupId });
  // Version 3 is the restored one. It has no words of its own but the number it went back to, and
  // the two before it stay in the list.
  expect(versions.map(({ number, what, restored }) => [number, what, restored])).toEqual([
    [current, "", bed.version],
    [named[0]?.version, "named it", 0],
    [bed.version, "made the bed", 0],
  ]);
  // Nobody goes back to nothing: what was deleted is the version before.
  await save("deleted a plate", [groupId, current, []]);
  const emptied = await beds.listBedVersions({ groupId });
  // Deleting made version 4, but a set without beds keeps no contents, and only versions with
  // contents are listed. So the newest on offer is 3.
  expect([emptied.current, emptied.versions[0]?.number]).toEqual([current + 1, current]);
});

test("going back takes no bed along that came from another folder since", async () => {
  const { quarn, client, beds, make, save } = await start();
  const { folder } = await client(FolderService).createFolder({ name: "Anna" });
  const groupId = folder?.id ?? "";
  const [first, guest] = [await make(groupId), await make()];
  await client(FolderService).move({ bedIds: [guest.id], toFolderId: groupId });
  const later = await make(groupId);
  // The folder goes back to when it held only the first bed. The later one was made in it and
  // goes; the guest came from outside after that version and stays.
  await beds.restoreBedVersion({ groupId, number: first.version });
  expect(quarn.beds.list().map(({ id }) => id)).toEqual([first.id, guest.id]);
  await beds.restoreBedVersion({ groupId, number: later.version });
  expect(quarn.beds.list().map(({ id }) => id)).toEqual([first.id, guest.id, later.id]);

  // One that only left has not come from elsewhere.
  await client(FolderService).move({ bedIds: [later.id] });
  // Moved without a target the bed is at the top, where its set goes by its own id. It has to be
  // deleted there, since going back brings no bed along that lies elsewhere.
  await save("deleted it", [later.id, quarn.beds.get(later.id)?.version ?? 0, []]);
  await beds.restoreBedVersion({ groupId, number: later.version });
  await beds.restoreBedVersion({ groupId, number: first.version });
  // The bed came back by a restore, which does not count as an arrival, so the older version drops
  // it again.
  expect(quarn.beds.list().map(({ id }) => id)).toEqual([first.id, guest.id]);
});

test("going back leaves a part on the bed that it was carried to since", async () => {
  const { quarn, client, beds, save, make } = await start();
  const { folder } = await client(FolderService).createFolder({ name: "Anna" });
  const groupId = folder?.id ?? "";
  const [from, to] = [await make(groupId), await make()];
  const [carried, stays] = [item("a"), item("b")];
  const both = { ...from, items: [carried, stays] };
  const { beds: filled } = await save("", [groupId, from.version, [both]]);
  const number = filled[0]?.version ?? 0;
  // Both sets go in one save, which is how the server sees that "a" was carried from one to the
  // other. The part "b" is sent on neither bed and so is deleted.
  await save("", [groupId, number, [from]], [to.id, to.version, [{ ...to, items: [carried] }]]);
  const lying = async () => {
    await beds.restoreBedVersion({ groupId, number });
    return quarn.beds.list().map(({ items }) => items.map(({ id }) => id));
  };
  expect(await lying()).toEqual([["b"], ["a"]]);
  // Also once that bed has come into the same folder.
  await client(FolderService).move({ bedIds: [to.id], toFolderId: groupId });
  // The bed is no longer elsewhere but a guest in this folder. Its parts are held back from the
  // restored beds all the same, or "a" would lie on both.
  expect(await lying()).toEqual([["b"], ["a"]]);
});

test("going back leaves a part that was carried there since, also on a bed made since", async () => {
  const { quarn, beds, save, make } = await start();
  const [from, to] = [await make(), await make()];
  const parts = ["a", "b", "c"].map((id) => item(id));
  const { beds: filled } = await save("", [from.id, 1, [{ ...from, items: parts }]]);
  const [a, b, c] = parts as [BedItem, BedItem, BedItem];
  const second = create(BedSchema, { id: "second", items: [b] });
  await save(
    "",
    [from.id, filled[0]?.version ?? 0, [{ ...from, items: [c] }]],
    [to.id, to.version, [{ ...to, items: [a, item("new")] }, second]],
  );
  // Getting a second bed turned the set into a folder, so its group has to be read again. The old
  // version number still holds, as the history went along.
  const groupId = quarn.beds.get(to.id)?.groupId ?? "";
  await beds.restoreBedVersion({ groupId, number: to.version });
  const lying = quarn.beds.list().map(({ items }) => items.map(({ id }) => id));
  // In that version `to` was empty and "second" did not exist. What was carried in stays: "a" on
  // its bed, and "b" together with the bed made for it. The part "new" came from no other set and
  // goes.
  expect(lying).toEqual([["c"], ["a"], ["b"]]);
});

test("a part that others have carried to another folder is not there twice when a page brings it back", async () => {
  const { quarn, save, make } = await start();
  const [from, to] = [await make(), await make()];
  const [a, b] = [item("a"), item("b")];
  const carried = { ...to, items: [a] };
  await save(
    "",
    [from.id, from.version, [{ ...from, items: [b] }]],
    [to.id, to.version, [carried]],
  );
  const [now] = quarn.beds.list();
  // The version is the current one, so the save is not refused. Instead "a" is left out of what
  // was sent, because it lies on a bed of another set.
  await save("", [from.id, now?.version ?? 0, [{ ...from, items: [a, b] }]]);
  const lying = () => quarn.beds.list().map(({ items }) => items.map(({ id }) => id));
  expect(lying()).toEqual([["b"], ["a"]]);
});

test("the history says what each save without words has changed", async () => {
  const { quarn, beds, save, make } = await start();
  const { id, groupId } = await make();
  const at = (x: number, yawDegrees = 0) => ({ placement: { x, y: 20, yawDegrees } });
  const [a, b, c] = ["a", "b", "c"].map((id) => item(id, at(20))) as [BedItem, BedItem, BedItem];
  const red = { color: "#C12E1F" };
  const plate = { id: "aaaaaaaaaaaa", title: "Empty bed", groupId };
  const second = create(BedSchema, { ...plate, items: [c] });
  // Each case starts from what the one before it left: "a" goes from x 20 to 40, is then turned by
  // 90 degrees and then colored. The case with a second plate has to be last, since it moves the
  // bed into a folder while the loop saves under the first group id.
  const cases: [string, Partial<Bed>, Bed?][] = [
    ["added 3 parts", { items: [a, b, c] }],
    ["moved 2 parts", { items: [item("a", at(40)), item("b", at(60)), c] }],
    ["took off 1 part and turned 1 part", { items: [item("a", at(40, 90)), c] }],
    ["changed the color of 1 part", { items: [item("a", { ...at(40, 90), ...red }), c] }],
    ["renamed it “Order 4711”", { name: "Order 4711" }],
    ["changed the filament and the color", { settings: create(SliceSettingsSchema, red) }],
    ["changed the printers", { target: create(TargetSchema, { printerIds: ["x"] }) }],
    ["added a plate and moved 1 part to another plate", { items: [a] }, second],
  ];
  for (const [what, change, other] of cases) {
    const bed = quarn.beds.get(id) as Bed;
    const [saved] = (
      await save("", [groupId, bed.version, [{ ...bed, ...change }, other ?? []].flat()])
    ).beds;
    // Asked by the group that the save answered with, as the last case ends in a folder.
    const { versions } = await beds.listBedVersions({ groupId: saved?.groupId });
    expect(versions[0]?.what).toBe(what);
  }
});

test.each([
  ["ENOSPC", "Make room on it"],
  ["EROFS", "cannot write"],
])(
  "a bed whose slice finds no room on the disk is sliced once there is some (%s)",
  async (code, why) => {
    const { quarn, save, make } = await start();
    const entry = libraryOf(quarn).add({ name: "Block" }, await derive(quarn, block(20, 20, 5)));
    // Set up only after the block is in the library, so the failure meets the slicing and not the
    // adding.
    const room = vi.spyOn(quarn.blobs, "room", "get").mockReturnValue(1000);
    const put = vi.spyOn(quarn.blobs, "put").mockRejectedValue(unkept({ code }));
    const bed = await make();
    const part = item("block", { entryId: entry.id });
    await save("", [bed.groupId, bed.version, [{ ...bed, items: [part] }]]);
    const { sliceError } = await until(quarn, bed.id, SliceState.FAILED);
    expect(sliceError).toContain(why);
    await vi.advanceTimersByTimeAsync(60_000);
    // A minute later there was no second attempt, as the room reported is still the same 1000
    // bytes.
    expect(put).toHaveBeenCalledTimes(1);
    put.mockRestore();
    room.mockRestore();
    // Nothing is saved in between: once there is room, the bed is sliced again by itself and its
    // error is cleared.
    expect(await until(quarn, bed.id, SliceState.READY)).toMatchObject({ sliceError: "" });
  },
);

test("a changed bed is sliced, and its review tells what hangs in the air", async () => {
  const { quarn, client, save, make } = await start();
  // A table top of 40 × 20 mm on a leg of 10 × 20.
  const table = joined([block(10, 20, 15), moved(block(40, 20, 5), 0, 0, 15)]);
  const entry = libraryOf(quarn).add({ name: "Table.stl" }, await derive(quarn, table));
  const placement = { x: 50, y: 60, yawDegrees: 0 };
  const part = item("table", { entryId: entry.id, name: "Table.stl", placement });
  const bed = await make();
  const { beds: saved } = await save("", [bed.groupId, bed.version, [{ ...bed, items: [part] }]]);
  expect(saved[0]).toMatchObject({ stale: true, sliceState: SliceState.PENDING });
  await client(QueueService).enqueue({ bedIds: [bed.id], later: true });

  // A second one comes while the first is being sliced.
  const slicing = await until(quarn, bed.id, SliceState.SLICING);
  const beside = { ...part.placement, y: 120 } as typeof part.placement;
  const second = { ...part, id: "second", placement: beside };
  // Slicing makes no version, so the one read while it runs is still good here.
  await save("", [bed.groupId, slicing.version, [{ ...bed, items: [part, second] }]]);
  const { summary, sliceId, stale } = await until(quarn, bed.id, SliceState.READY);
  expect(stale).toBe(false);
  // Both tables are in the findings, so the slice that counts is of the bed as changed and not of
  // the one begun before. The top starts at 15 mm, the height of the leg.
  expect(summary?.review?.findings).toMatchObject([
    { objectId: "table", minZMm: 15, count: 1 },
    { objectId: "second" },
  ]);
  // The top is 40 × 20 and the leg carries 10 × 20 of it, which leaves 30 × 20 = 600 mm² in the
  // air. A precision of -1 allows just under 5 mm² either way.
  expect(summary?.review?.findings[0]?.areaMm2).toBeCloseTo(600, -1);
  const { slice } = await client(SliceService).getSlice({ id: sliceId });
  expect(slice?.finishedAt).toBeGreaterThan(0n);

  const { version } = quarn.beds.get(bed.id) as Bed;
  const over = { ...part, placement: { ...part.placement, x: 230 } } as typeof part;
  await save("", [bed.groupId, version, [{ ...bed, items: [over] }]]);
  const failed = await until(quarn, bed.id, SliceState.FAILED);
  expect(failed.sliceError).toContain("is off the plate");
  // A failed slice does not take the bed out of the queue; it shows up as a failed task instead.
  expect(quarn.beds.get(bed.id)?.queued).toBe(1);
  expect(tasksOf(quarn).list()).toMatchObject([{ state: TaskState.FAILED, bedId: bed.id }]);
  await save("", [bed.groupId, failed.version, []]);
  // Being queued does not keep a bed from being deleted, and its task goes with it.
  expect(tasksOf(quarn).list()).toEqual([]);
});
