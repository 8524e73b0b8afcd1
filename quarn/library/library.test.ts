/*
 * Drives the library through its service client on a server started for the test, then looks both
 * at the answers and at the server's own tables. Files go in by two steps, bytes into the blob
 * store and a reference to the library, while Onshape parts come from the built-in catalogue of
 * documents. The tests share no server, but one of them changes process-wide state and puts it
 * back. The longer ones depend on their order: each step builds on the revisions, beds or jobs
 * left by the step before.
 */
import { create } from "@bufbuild/protobuf";
import { ConnectError } from "@connectrpc/connect";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  BedSchema,
  BedService,
  BedState,
  DeriveState,
  type FileRef,
  FileRefSchema,
  JobSchema,
  JobState,
  LibraryService,
  NewPartSchema,
  type OnshapeRef,
  OnshapeRefSchema,
  OnshapeService,
  TaskKind,
  TaskState,
} from "../../protocol";
import { polygon, raised } from "../mesh/shapes";
import { writeStl } from "../mesh/stl";
import { tasksOf } from "../notices/tasks";
import { documentNamed } from "../onshape/catalogue";
import { versionOf, workspaceOf } from "../onshape/documents";
import { editPart } from "../onshape/edits";
import { workWith } from "../own-program";
import { testQuarn } from "../test-quarn";
import { libraryOf } from "./library";

async function start() {
  const { quarn, client, folder, close } = await testQuarn();
  quarn.clock.speed = 1e6;
  const library = client(LibraryService);
  // Only stores the bytes and describes them; nothing is in the library until `bring` gets the
  // result. With the default path, a second file of the same name counts as lying in the same
  // place.
  const send = async (name: string, bytes: Uint8Array, path = `/parts/${name}`) =>
    create(FileRefSchema, { name, sha256: await quarn.blobs.put(bytes), path, device: "desk" });
  // The message's own type name decides the case of `source`. One part is asked for at a time, so
  // the answer is the first of the list, which the type allows to be undefined.
  const bring = async (value: FileRef | OnshapeRef) => {
    const source =
      value.$typeName === "quarn.v1.FileRef"
        ? ({ case: "file", value } as const)
        : ({ case: "onshape", value } as const);
    const { parts } = await library.bringParts({ parts: [create(NewPartSchema, { source })] });
    return parts[0];
  };
  return { quarn, client, folder, close, library, beds: client(BedService), send, bring };
}

/**
 * A right triangle with two legs of `size`, raised by 2, so its volume is size × size / 2 × 2, the
 * square of `size`. Another size gives other bytes and therefore another hash.
 */
const plate = (size: number) =>
  writeStl(
    raised(
      polygon([
        [0, 0],
        [size, 0],
        [0, size],
      ]),
      2,
    ),
  );

test("a file that changed where it lies is a new revision of its part", async () => {
  const { quarn, send, bring } = await start();
  const first = await bring(await send("Foot.stl", plate(20)));
  expect(first?.entry).toMatchObject({ name: "Foot.stl", path: "desk/parts/Foot.stl" });
  // The triangle covers 20 × 20 / 2 = 200, and at a height of 2 that makes 400.
  expect(first?.revision?.mesh).toMatchObject({ x: 20, y: 20, z: 2, volume: 400 });
  const same = await bring(await send("Foot.stl", plate(20)));
  const changed = await bring(await send("Foot.stl", plate(30)));
  // Neither its place nor its contents are known, so the same name alone does not join it to the
  // first part: it starts a part of its own at revision 1.
  const other = await bring(await send("Foot.stl", plate(40), "/other/Foot.stl"));
  expect([same, changed, other].map((part) => part?.revision?.number)).toEqual([1, 2, 1]);
  expect(changed?.entry?.id).toBe(first?.entry?.id);
  // The place is new, but hash and name are those of revision 1. The answer names that old
  // revision, while the part's latest stays number 2.
  const old = await bring(await send("Foot.stl", plate(20), "/backup/Foot.stl"));
  expect(old?.revision).toEqual(first?.revision);
  expect(old?.entry).toMatchObject({ id: first?.entry?.id, latest: { number: 2 } });
  // Only the newest revision is compared. The shape of 20 differs from the 30 before it, so it
  // becomes number 3 rather than a return to number 1.
  const back = await bring(await send("Foot.stl", plate(20)));
  expect(back?.revision).toMatchObject({ number: 3, mesh: { x: 20 } });
  expect(quarn.entries.size).toBe(2);
});

// Each file fails at another point: damaged contents, an STL shorter by the 50 bytes of one
// triangle, an ending that is no part, and a reference whose bytes were not stored.
test("a file that cannot be read is refused with the reason, and leaves nothing", async () => {
  const { quarn, send, bring } = await start();
  const missing = create(FileRefSchema, { name: "Gone.stl", sha256: "0".repeat(64) });
  for (const [file, reason] of [
    [await send("Foot.step", new Uint8Array(9)), /file is damaged/],
    [
      await send("Foot.stl", plate(20).subarray(0, -50)),
      /could not be read: the file is cut short/,
    ],
    [await send("Foot.txt", new Uint8Array(9)), /not a part/],
    [missing, /did not reach quarn/],
  ] as const) {
    // The raw message leaves out the code that Connect puts in front. Were a file accepted,
    // `refused` would be a part instead of a string, and the match below would fail.
    const refused = await bring(file).catch((error) => ConnectError.from(error).rawMessage);
    expect(refused).toMatch(reason);
  }
  expect(quarn.entries.size).toBe(0);
});

// Forking uses `process.execPath`, so a path that does not exist makes the child report an error
// instead of starting. The reader must turn that into a refusal of this one file.
test("where no process can be started for it, a file is refused and quarn goes on", async () => {
  const { send, bring } = await start();
  const file = await send("Foot.stl", plate(20));
  vi.spyOn(process, "execPath", "get").mockReturnValue("/nowhere");
  // Without a program of its own to start, the reader would work within this process and the
  // broken path would not matter.
  workWith("quarn.js");
  // Both settings hold for the whole process. Registered before the expectation, this also runs
  // when the test fails, so later tests do not inherit them.
  onTestFinished(() => {
    vi.restoreAllMocks();
    workWith(undefined);
  });
  await expect(bring(file)).rejects.toThrow("open it again");
});

test("what is read again belongs to its revision, whatever ends or comes meanwhile", async () => {
  const first = await start();
  const id = (await first.bring(await first.send("Foot.stl", plate(20))))?.entry?.id ?? "";
  // Kept as it was before the damage, to compare with what the second reading yields.
  const { latest } = first.quarn.entries.get(id) ?? {};
  const unread = { previewSha256: "", mesh: undefined, deriveState: DeriveState.FAILED };
  // Puts revision and task by hand into the state that a failed reading leaves, since the plate
  // itself can be read.
  libraryOf(first.quarn).amend(id, latest?.id ?? "", unread);
  tasksOf(first.quarn).put({ kind: TaskKind.READ_PART, entryId: id, state: TaskState.FAILED });
  await first.library.rederiveRevision({ entryId: id });
  // Becomes the newest revision while the older one may still be being read. A result stored by
  // "latest" instead of by revision id would land on this one.
  await first.bring(await first.send("Foot.stl", plate(30)));
  first.close();

  // Opens the same folder, so a reading that the first server did not finish has to be completed
  // from its records.
  const { quarn } = await testQuarn({ folder: first.folder });
  const now = () => libraryOf(quarn).revisions(id);
  // Reading goes on behind the answer, hence the waiting. Index 1 is the first plate, as the list
  // runs newest first, and it must equal its former self in every field.
  await vi.waitFor(() => expect(now()[1]).toEqual(latest));
  expect(now()[0]?.mesh).toMatchObject({ x: 30 });
  expect(tasksOf(first.quarn).list()).toEqual([]);
});

test("each copy that a part studio lists can be taken", async () => {
  const { bring, client } = await start();
  const doc = documentNamed("Wall tool system");
  const [element] = doc?.elements ?? [];
  const onshape = client(OnshapeService);
  const { parts } = await onshape.listParts({ documentId: doc?.id, elementId: element?.id });
  const copies = parts.filter(({ name }) => name === "Coat hook");
  // They share a name and differ by part id, so each must be found by its id.
  expect(copies).toHaveLength(3);
  for (const { documentId, elementId, partId } of copies)
    expect(await bring(create(OnshapeRefSchema, { documentId, elementId, partId }))).toBeDefined();
});

test("a part of which a newer version was brought in is up to date, and moves onto the beds chosen", async () => {
  const { quarn, library, beds, bring } = await start();
  const doc = documentNamed("Wall tool system");
  if (!doc) throw new Error("there is no document");
  const [element] = doc.elements;
  // Pinned to the document's first state, so that a later one exists to be found by the check.
  const ref = create(OnshapeRefSchema, {
    documentId: doc.id,
    versionId: versionOf(doc, 0).id,
    versionName: doc.states[0],
    elementId: element?.id,
    partId: element?.parts[0]?.id,
    partName: "Rack",
  });
  const { entry, revision } = (await bring(ref)) ?? {};
  const entryId = entry?.id ?? "";
  const { bed } = await beds.createBed({});
  if (!bed) throw new Error("there is no bed");
  const top = { x: 10, y: 5, uX: 1, normalZ: 1, capHeight: 3 };
  // Two that touch: grown, the second no longer fits beside the first.
  const copy = { entryId, revisionId: revision?.id, name: "Rack" };
  // Going through the schema fills in the fields left out here, so the items are whole messages
  // when they are saved.
  const { items } = create(BedSchema, {
    items: [
      {
        ...{ ...copy, id: "a", placement: { x: 40, y: 40 } },
        ...{ supportPaint: { triangles: [0] }, supportsOnlyMarked: true },
        // On its top, which the new shape has higher up.
        textMarks: [{ id: "text", text: "A", place: { ...top, z: revision?.mesh?.z } }],
      },
      { ...copy, id: "b", placement: { x: 40, y: 40 + (revision?.mesh?.y ?? 0) } },
    ],
  });
  await beds.saveSets({
    sets: [{ groupId: bed.groupId, version: bed.version, beds: [{ ...bed, items }] }],
  });

  const { entries } = await library.checkPartUpdates({ entryIds: [entryId] });
  expect(entries[0]?.update).toMatchObject({ changed: true, versionName: doc.states[1] });
  const { versionId, versionName } = entries[0]?.update ?? {};
  // Only the version differs from the first reference. Document, element, part and configuration
  // still match, so this adds revision 2 to the same part, and the update no longer counts as
  // changed.
  const anew = await bring({ ...ref, versionId: versionId ?? "", versionName: versionName ?? "" });
  expect(anew?.entry).toMatchObject({ latest: { number: 2 }, update: { changed: false } });
  const listed = async () => (await library.listPartBeds({ entryId })).beds;
  // The bed still holds revision 1 and nothing is printing it, so moving it is suggested.
  expect(await listed()).toMatchObject([{ behind: true, suggested: true }]);
  const failed = { id: "print", bedId: bed.id, state: JobState.FAILED, endedAt: 1n };
  quarn.change(() => quarn.jobs.put(create(JobSchema, failed)));
  expect(await listed()).toMatchObject([{ state: BedState.FAILED, suggested: true }]);
  const move = () => library.updatePart({ entryId, bedIds: [bed.id] });
  // A job put with an id already in use replaces the earlier one: "print" goes from failed to
  // printing.
  const print = (id: string, state: JobState) =>
    quarn.change(() => quarn.jobs.put(create(JobSchema, { id, bedId: bed.id, state })));
  print("print", JobState.PRINTING);
  expect(await listed()).toMatchObject([{ suggested: false }]);
  // The refusal comes as the result for this bed, not as an error of the whole call, so other beds
  // in the same request could still move.
  expect(await move()).toMatchObject({ beds: [{ moved: false, error: "it is printing now" }] });
  // The next print of it is to have the new shape.
  print("next", JobState.QUEUED);
  expect(await listed()).toMatchObject([{ state: BedState.PRINTING, suggested: true }]);
  const { created, beds: moved } = await move();
  // Revision 2 was there already, so the call moves the beds without adding a revision.
  expect(created).toBe(false);
  // Only "b" has to find a new place. The paint and the text mark lost are those of "a", which
  // were made for the old shape.
  expect(moved).toMatchObject([{ moved: true, replaced: 1, unpainted: 1, unmarked: 1 }]);
  const now = quarn.beds.get(bed.id)?.items;
  // With its paint gone, "a" must also stop asking for supports only where marked. Where "b" ends
  // up is left to the arranging, so any number will do.
  expect(now).toMatchObject([
    { id: "a", revisionNumber: 2, placement: { x: 40, y: 40 }, supportsOnlyMarked: false },
    { id: "b", revisionNumber: 2, placement: { x: expect.any(Number) } },
  ]);
  expect(await listed()).toMatchObject([{ behind: false, suggested: false }]);
});

test("a part is followed where it was taken last, and once it is gone there its beds still get the newest", async () => {
  const { quarn, library, beds, bring } = await start();
  const doc = documentNamed("Kitchen herbs");
  if (!doc) throw new Error("there is no document");
  const [element] = doc.elements;
  // Looks the part up by name, then takes it from either a version or the workspace, whichever id
  // `branch` carries.
  const taken = (name: string, branch: { versionId: string } | { workspaceId: string }) => {
    const partId = element?.parts.find((part) => part.name === name)?.id;
    const where = { documentId: doc.id, elementId: element?.id, partId };
    return bring(create(OnshapeRefSchema, { ...where, ...branch }));
  };
  const inVersion = { versionId: versionOf(doc, 0).id };
  const pot = await taken("Herb pot", inVersion);
  // The shape is the same, so no revision is added, yet the part is from now on followed in the
  // workspace.
  const same = await taken("Herb pot", { workspaceId: workspaceOf(doc).id });
  expect(same?.entry).toMatchObject({ id: pot?.entry?.id, revisionCount: 1 });
  // Changes the workspace and not the version. The check can see it only if the part is followed
  // where it was taken last.
  editPart(quarn, "Herb pot");
  const { entries } = await library.checkPartUpdates({ entryIds: [pot?.entry?.id ?? ""] });
  expect(entries).toMatchObject([{ update: { changed: true } }]);

  const { entry, revision } = (await taken("Saucer", inVersion)) ?? {};
  const entryId = entry?.id ?? "";
  // A later state of the document no longer has the saucer, which is known as soon as it is
  // brought in.
  expect(entry?.update).toMatchObject({ gone: true });
  const { bed } = await beds.createBed({});
  if (!bed) throw new Error("there is no bed");
  const { items } = create(BedSchema, { items: [{ id: "a", entryId, revisionId: revision?.id }] });
  const state = { groupId: bed.groupId, version: bed.version, beds: [{ ...bed, items }] };
  await beds.saveSets({ sets: [state] });
  const { previewSha256 = "", mesh } = pot?.revision ?? {};
  // Borrows the pot's shape to give the saucer a second revision, as Onshape has no newer one to
  // offer.
  libraryOf(quarn).revise(entryId, { previewSha256, mesh });
  const { beds: moved } = await library.updatePart({ entryId, bedIds: [bed.id] });
  expect(moved).toMatchObject([{ moved: true }]);
  expect(quarn.beds.get(bed.id)?.items).toMatchObject([{ revisionNumber: 2, previewSha256 }]);
});

test("a part made in several ways is known by its own, and by who brought it in", async () => {
  const { bring } = await start();
  const doc = documentNamed("Camera slider drive");
  const [element] = doc?.elements ?? [];
  // The first part that has `ways`; the configuration below picks one of them.
  const partId = element?.parts.find(({ ways }) => ways)?.id;
  const at = { documentId: doc?.id, elementId: element?.id, partId, partName: "Knob" };
  const knob = await bring(create(OnshapeRefSchema, { ...at, configuration: "Shaft=8mm" }));
  expect(knob?.entry).toMatchObject({ name: "Knob · 8 mm shaft", addedBy: expect.any(String) });
  // `expect.any(String)` also accepts an empty string, so this has to be checked apart.
  expect(knob?.entry?.addedBy).not.toBe("");
});
