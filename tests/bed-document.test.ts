// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { RETRY_MS } from "../pages/editor/document/saving.svelte";
import { pace } from "../pages/editor/engine-calls/fake-layouts";
import { live } from "../pages/server/live.svelte";
import { type Bed, BedService, FolderService } from "../protocol";
import { amiss, notePrints, noteTravels } from "./people/due";
import { Person } from "./people/person";
import { HEARD_MS, oneOf, pass, random, until, wait } from "./people/play";
import { unreliableQuarn } from "./people/unreliable-quarn";

vi.mock(
  "../pages/editor/engine-calls/layouts",
  () => import("../pages/editor/engine-calls/fake-layouts"),
);

/** Of each of two people. `EDITS=2000` makes a longer run, another `SEED` another one. */
const EDITS = Number(process.env.EDITS ?? 120);

/** What people are told when an edit, its save or its print fails. */
const EXPECTED =
  /already has the id|connection dropped|changed since|in another folder|has no parts|deleted or emptied|is gone|was not found|was not deleted|any more|is printing|changed this bed|another plate is open/i;

beforeEach(() => {
  vi.useFakeTimers({
    toFake: ["setTimeout", "setInterval", "clearTimeout", "clearInterval", "Date", "performance"],
  });
  vi.stubGlobal("quarn", { unsaved: () => {} });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** What people see of plates and change, a line for each thing. */
const seen = (plates: readonly Bed[]) =>
  plates
    .flatMap(({ id, groupId, name, settings, items }) => [
      `${id} in ${groupId}: ${name} ${settings?.infillPercent}`,
      ...items.map(({ id: part, name, placement: at, rotation, uid }) =>
        [part, "on", id, name, at?.x, at?.y, at?.yawDegrees, rotation?.x ?? 0, uid].join(" "),
      ),
    ])
    .sort();

test("two people edit the same plates, whatever the server does", async () => {
  noteTravels();
  notePrints();
  const server = await unreliableQuarn();
  const { bed } = await server.client(BedService).createBed({});
  const { folder } = await server.client(FolderService).createFolder({ name: "Racks" });
  await server.client(BedService).createBed({ folderId: folder?.id });
  const setsNow = () => [...new Set(server.now.beds.list().map(({ groupId }) => groupId))];
  pace.wait = () => wait(random(4) ? 0 : random(800));
  /** One of them has all there is open together, and arranges the queue. */
  const open = (i: number, id = "") => {
    const person = new Person(server, id, i > 0 ? setsNow() : []);
    person.editor.queueView.arranging = i > 0;
    return person;
  };
  const people = [0, 1].map((i) => open(i, bed?.id));
  const read = () => Promise.all(people.map((person) => person.document.load()));
  await until(read());
  server.faults.on = true;
  const failures = new Set<string>();
  const failed = (failure: unknown) => failures.add(String(failure));

  /** Whoever had a bed open that others deleted opens another one. */
  const reopen = async () => {
    for (const [i, { document }] of people.entries())
      if (document.gone && document.settled) people[i] = open(i, server.now.beds.list()[0]?.id);
    await until(read());
  };
  /** What others do in the library and at the printers. */
  const elsewhere = async () => {
    if (random(10) === 0) server.print();
    if (random(40) > 0) return;
    const bedIds = [oneOf(server.now.beds.list())?.id ?? ""];
    const toFolderId = oneOf(["", ...server.now.folders.list().map(({ id }) => id)]) ?? "";
    await server.client(FolderService).move({ bedIds, toFolderId }).catch(failed);
  };

  const edits: Promise<unknown>[] = [];
  for (let round = 0; round < EDITS; round++) {
    if (people.some(({ document }) => document.gone)) await reopen();
    for (const person of people) {
      const edit = person.edit().catch(failed);
      edits.push(edit);
      // Most wait for what they did; some go on at once.
      if (random(3) > 0) await Promise.race([edit, pass(random(400))]);
      // As the page does whenever it hears of a change.
      if (random(3) === 0) person.document.load();
    }
    await elsewhere();
    if (random(60) === 0) await server.restart();
    await pass(random(200));
  }
  server.faults.on = false;
  await until(Promise.all(edits));
  const isAtRest = async () => {
    const versions = () => `${server.now.beds.list().map(({ version }) => version)}`;
    const isDone = () =>
      people.every(({ document, editor }) => document.settled && !editor.unsaved);
    // Over what is not saved yet nothing is read.
    const before = isDone() && versions();
    // What is read then may still have to be laid out, and the others read that.
    await reopen();
    return isDone() && versions() === before;
  };
  for (let tries = 0; tries < 1000 && !(await isAtRest()); tries++) await pass(1000);
  // The queue is settled last, and what failed of that is tried again.
  await pass(2 * RETRY_MS);

  const beds = server.now.beds.list();
  for (const { document, editor } of people) {
    expect([document.settled, editor.unsaved]).toEqual([true, ""]);
    const sets = new Set(document.plates.map(({ groupId }) => groupId));
    expect(seen(document.plates)).toEqual(seen(beds.filter(({ groupId }) => sets.has(groupId))));
  }
  expect(amiss(server.now)).toEqual([]);
  // Not one of them is a fault of the pages.
  expect([...failures].filter((failure) => !EXPECTED.test(failure))).toEqual([]);

  // Undo leads back to where one of them began, and redo to where they ended.
  const person = new Person(server, beds[0]?.id ?? "");
  await until(Promise.all([person.document.load(), live.refreshQueue()]));
  const now = async () => {
    await until(person.document.allSaved());
    const { setId } = person.document;
    const plates = server.now.beds.list().filter(({ groupId }) => groupId === setId);
    const prints = plates.map(({ id }) => `${id} prints ${server.now.jobs.by("bedId", id).length}`);
    // The folder that a second plate made stays.
    return [...seen(plates.map((plate) => ({ ...plate, groupId: "" }))), ...prints.sort()];
  };
  const start = await now();
  for (let edits = 0; edits < 40; edits++) {
    await until(person.edit(15).catch(failed));
    if (random(5) === 0) server.print();
    await pass(2 * HEARD_MS);
  }
  const end = await now();
  // And further, to what was there before.
  for (let steps = 0; steps < 50 && `${await now()}` !== `${start}`; steps++)
    await until(person.document.undo());
  expect(await now()).toEqual(start);
  while (person.document.canRedo) {
    await until(person.document.redo());
    await now();
  }
  expect(await now()).toEqual(end);
});
