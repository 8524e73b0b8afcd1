// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { UndoSteps } from "../pages/editor/document/undo-steps.svelte";
import { Editor } from "../pages/editor/editor";
import { pace } from "../pages/editor/engine-calls/fake-layouts";
import { serve } from "../pages/server/fake-server";
import { type Bed, BedItemSchema, BedService } from "../protocol";
import { routes } from "../standins/quarn/calls";
import { testFolder, testQuarn } from "../standins/quarn/test-quarn";

vi.mock(
  "../pages/editor/engine-calls/layouts",
  () => import("../pages/editor/engine-calls/fake-layouts"),
);

/** Of each of two people. `EDITS=2000` makes a longer run, another `SEED` another one. */
const EDITS = Number(process.env.EDITS ?? 150);
const SEED = Number(process.env.SEED ?? 1);

let state = SEED + 1;
const random = (below: number) => {
  state = (state * 48271) % 2147483647;
  return state % below;
};
const oneOf = <T>(list: readonly T[]): T | undefined => list[random(list.length)];

/** What people are told when an edit, its save or its print fails. */
const EXPECTED =
  /already has the id|connection dropped|changed since|in another folder|has no parts|deleted or emptied|is gone|was not found|was not deleted|any more/;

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

async function pass(ms: number) {
  for (let left = ms; left > 0; left -= 50) {
    await vi.advanceTimersByTimeAsync(Math.min(left, 50));
    // The server answers in real time.
    await new Promise(setImmediate);
  }
}

/** Lets time pass until the work is done. */
async function until(work: Promise<unknown>) {
  let isDone = false;
  const done = () => {
    isDone = true;
  };
  work.then(done, done);
  while (!isDone) await pass(100);
}

const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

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

const thingsOn = (plates: readonly Bed[]) =>
  plates.flatMap(({ id, items }) => [id, ...items.map((item) => item.id)]);

/** What people put there: parts and empty plates. */
const added = new Set<string>();
/** What some person has removed; all else that was added has to be there at the end. */
const removed = new Set<string>();

function note(before: readonly Bed[], after: readonly Bed[]) {
  const [was, will] = [new Set(thingsOn(before)), new Set(thingsOn(after))];
  for (const id of was) if (!will.has(id)) removed.add(id);
  // Plates that parts overflow to come and go with the room there is.
  const parts = new Set(after.flatMap(({ items }) => items.map(({ id }) => id)));
  for (const id of will) if (!was.has(id) && parts.has(id)) added.add(id);
}

/** Notes what undo and redo do, which make no new edit. */
function noteTravels() {
  const { travel } = UndoSteps.prototype;
  vi.spyOn(UndoSteps.prototype, "travel").mockImplementation(function (
    this: UndoSteps,
    from,
    plates,
  ) {
    const next = travel.call(this, from, plates);
    if (next) note(plates, next.run(plates));
    return next;
  });
}

/** Edits as a person does, and remembers what they removed. */
class Person {
  parts = 0;
  readonly editor: Editor;
  readonly document: Editor["document"];

  constructor(bed: string) {
    this.editor = new Editor(bed);
    this.document = this.editor.document;
    const act = this.document.act.bind(this.document);
    vi.spyOn(this.document, "act").mockImplementation((what, run, overtaken) => {
      const brought = new Set<string>();
      const noted: typeof run = async (plates) => {
        const after = await run(plates);
        const there = new Set(thingsOn(plates));
        for (const id of thingsOn(after)) if (!there.has(id)) brought.add(id);
        note(plates, after);
        const isNew = (id: string) => !plates.some((plate) => plate.id === id);
        if (what === "added a plate")
          for (const { id } of after.filter((plate) => isNew(plate.id))) added.add(id);
        return after;
      };
      return act(what, noted, (plates) => {
        const why = overtaken?.(plates) ?? "";
        // New parts go no further when others have deleted the plate that they were for.
        if (why) for (const id of brought) removed.add(id);
        return why;
      });
    });
  }

  async edit(kinds = 16): Promise<unknown> {
    const { document, editor } = this;
    const plate = oneOf(document.plates)?.id ?? "";
    const parts = document.plates.flatMap(({ items }) => items.map(({ id }) => id));
    const part = oneOf(parts) ?? "";
    if (parts.length > 60) return editor.edits.remove(parts.filter(() => random(2) > 0));
    switch (random(kinds)) {
      case 0:
      case 1:
      case 2:
        return editor.incoming.paste(
          document.id,
          Array.from({ length: 1 + random(2) }, () => {
            const name = `${document.id} ${++this.parts}`;
            return { item: create(BedItemSchema, { name, engrave: true }), mesh: "", ownId: false };
          }),
        );
      case 3:
      case 4:
      case 5:
        return editor.edits.move(
          new Map([[part, { bed: plate, x: random(200), y: random(200), yaw: random(4) * 90 }]]),
        );
      case 6:
        return editor.edits.remove([part]);
      case 7:
        return editor.edits.createPlate(document.id);
      case 8:
        return document.plates.length > 2
          ? editor.edits.deletePlate(plate)
          : editor.incoming.duplicate([part]);
      case 9:
        return random(2) > 0 ? editor.layouts.arrangeAll() : editor.layouts.arrange([document.id]);
      case 10:
        return editor.layouts.orient([], [part]);
      case 11:
        return editor.edits.settings([document.id], { chosen: { infillPercent: 5 * random(10) } });
      case 12:
        // Some of them are taken, and refused.
        return editor.marks.uidIs(part, `lamp-${random(6)}`);
      case 13:
        return editor.queueView.queue([document.id], false);
      case 14:
        return document.redo();
      default:
        return document.undo();
    }
  }
}

/** A quarn that is slow, cannot always be reached, and is stopped and started. */
async function unreliable() {
  const folder = testFolder();
  let quarn = await testQuarn({ folder });
  let isDown = false;
  const faults = { on: false };
  const cut = (mendable: boolean) =>
    new Response(JSON.stringify({ code: "unavailable", message: "The connection dropped" }), {
      status: 503,
      headers: {
        "Content-Type": "application/json",
        "X-Quarn-Frayed": "quarn",
        ...(mendable && { "X-Quarn-Mendable": "1" }),
      },
    });
  const listen = () => {
    const { quarn: asked } = quarn;
    serve(routes(asked));
    const reach = fetch;
    vi.stubGlobal("fetch", async (address: string, request: RequestInit) => {
      if (!faults.on) return reach(address, request);
      await wait(random(600));
      if (isDown || asked.isClosed || random(15) === 0) return cut(random(2) > 0);
      const answer = await reach(address, request);
      await wait(random(600));
      return asked.isClosed || random(15) === 0 ? cut(random(2) > 0) : answer;
    });
  };
  listen();
  return {
    faults,
    get quarn() {
      return quarn.quarn;
    },
    client: () => quarn.client(BedService),
    async restart() {
      isDown = true;
      quarn.close();
      await pass(random(3000));
      quarn = await testQuarn({ folder });
      isDown = false;
      listen();
    },
  };
}

test("two people edit the same plates, whatever the server does", async () => {
  noteTravels();
  const server = await unreliable();
  const { bed } = await server.client().createBed({});
  pace.wait = () => wait(random(4) ? 0 : random(800));
  const people = [1, 2].map(() => new Person(bed?.id ?? ""));
  // One of them arranges the queue.
  for (const { editor } of people.slice(1)) editor.queueView.arranging = true;
  const read = () => Promise.all(people.map((person) => person.document.load()));
  await until(read());
  server.faults.on = true;
  const failures = new Set<string>();
  const failed = (failure: unknown) => failures.add(String(failure));

  /** Whoever had a bed open that others deleted opens another one. */
  const reopen = async () => {
    for (const [i, { document }] of people.entries())
      if (document.gone && document.settled)
        people[i] = new Person(server.quarn.beds.list()[0]?.id ?? "");
    await until(read());
  };

  for (let edits = 0; edits < EDITS; edits++) {
    if (people.some(({ document }) => document.gone)) await reopen();
    for (const person of people) {
      const edit = person.edit().catch(failed);
      // Most wait for what they did; some go on at once.
      if (random(3) > 0) await Promise.race([edit, pass(random(400))]);
      // As the page does whenever it hears of a change.
      if (random(3) === 0) person.document.load();
    }
    if (random(60) === 0) await server.restart();
    await pass(random(200));
  }
  server.faults.on = false;
  const isAtRest = async () => {
    const versions = () => `${server.quarn.beds.list().map(({ version }) => version)}`;
    const before = versions();
    // What is read then may still have to be laid out, and the others read that.
    await reopen();
    return people.every(({ document }) => document.settled) && versions() === before;
  };
  for (let tries = 0; tries < 1000 && !(await isAtRest()); tries++) await pass(1000);

  const beds = server.quarn.beds.list();
  for (const person of people) {
    expect(person.document.settled).toBe(true);
    const sets = new Set(person.document.plates.map(({ groupId }) => groupId));
    expect(seen(person.document.plates)).toEqual(
      seen(beds.filter(({ groupId }) => sets.has(groupId))),
    );
  }
  const things = thingsOn(beds);
  expect(new Set(things).size).toBe(things.length);
  expect([...added].filter((id) => !removed.has(id) && !things.includes(id))).toEqual([]);

  // Not one of them is a fault of the pages.
  expect([...failures].filter((failure) => !EXPECTED.test(failure))).toEqual([]);

  // Undo leads back to where one of them began, and redo to where they ended.
  const person = new Person(beds[0]?.id ?? "");
  await until(person.document.load());
  const now = async () => {
    await until(person.document.allSaved());
    const { setId } = person.document;
    return seen(server.quarn.beds.list().filter(({ groupId }) => groupId === setId));
  };
  const start = await now();
  for (let edits = 0; edits < 40; edits++) await until(person.edit(14).catch(failed));
  const end = await now();
  // And further, to what was there before.
  for (let steps = 0; steps < 50 && `${await now()}` !== `${start}`; steps++)
    await until(person.document.undo());
  expect(await now()).toEqual(start);
  while (person.document.canRedo) await until(person.document.redo());
  expect(await now()).toEqual(end);
});
