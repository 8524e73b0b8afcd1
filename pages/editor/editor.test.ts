// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { Code, ConnectError, type ConnectRouter } from "@connectrpc/connect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  BedState,
  FolderService,
  HistoryService,
  type Job,
  JobSchema,
  JobState,
  MarkPlaceSchema,
  QueueService,
} from "../../protocol";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { detached } from "../server/slot.svelte";
import { FakeBeds } from "./document/fake-beds";
import { Editor } from "./editor";
import { editorFor, keepShown } from "./editors";
import { markOnFace, placeTexts } from "./engine-calls/marks";
import { move, open, plates, wait, written } from "./test-editor";
import { platesShown } from "./view/plates-shown.svelte";

vi.mock("./engine-calls/layouts", () => import("./engine-calls/fake-layouts"));
vi.mock("./engine-calls/marks");

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("quarn", { unsaved: () => {} });
});
afterEach(() => {
  platesShown.setIn(false, false);
  vi.useRealTimers();
});

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const lost = () => new ConnectError("Gone", Code.Unavailable, { "X-Quarn-Frayed": "quarn" });

/** Has every print of the queue wait, unless a test says otherwise. */
class FakeQueue {
  jobs: Job[] = [];
  /** Those that printers have taken. */
  begun: Job[] = [];
  asked: string[] = [];
  /** Why nothing more is queued. */
  refusal = "";
  /** A bed that has been deleted again. */
  gone = "";
  /** Awaited before the answer to any call, which is lost when it fails. */
  answers = async (_call: string) => {};
  /** The requests that it has taken. */
  readonly #requests = new Set<string>();
  /** The bed of every print that was ever queued. */
  readonly #queued: string[] = [];

  constructor(...beds: string[]) {
    this.add(beds);
  }

  add(beds: string[], later = false): void {
    for (const bedId of beds) {
      const before = this.#queued.filter((bed) => bed === bedId).length;
      const id = `${bedId} job${before > 0 ? ` ${before + 1}` : ""}`;
      this.#queued.push(bedId);
      this.#place(create(JobSchema, { id, bedId, state: JobState.QUEUED, later }));
    }
  }

  /** Before another print, or last of its part of the queue. */
  #place(job: Job, before = ""): void {
    const others = this.jobs.filter(({ id }) => id !== job.id);
    const at = others.findIndex(({ id, later }) => (before ? id === before : later && !job.later));
    this.jobs = others.toSpliced(at < 0 ? others.length : at, 0, job);
  }

  /** A printer takes the first that waits of a bed. */
  begin(bedId: string, server: FakeBeds): void {
    const job = this.jobs.find((one) => one.bedId === bedId);
    if (!job) return;
    this.jobs = this.jobs.filter((one) => one !== job);
    this.begun.push({ ...job, state: JobState.PRINTING });
    server.kept = (bed) => (bed.id === bedId ? { ...bed, state: BedState.PRINTING } : bed);
  }

  /** The server takes the prints of a bed that is deleted with it. */
  drop(bedId: string): Promise<void> {
    this.jobs = this.jobs.filter((job) => job.bedId !== bedId);
    return live.refreshQueue();
  }

  /** The beds in their order, those for later in brackets. */
  get order(): string {
    return this.jobs.map(({ bedId, later }) => (later ? `(${bedId})` : bedId)).join(" ");
  }

  routes = (router: ConnectRouter): void => {
    router.service(QueueService, {
      listQueue: async () => {
        await this.answers("listQueue");
        return { jobs: this.jobs };
      },
      enqueue: async ({ bedIds, count, later, requestId }) => {
        this.asked.push(`${later ? "later" : "ready"} ${bedIds}`);
        if (this.refusal) throw new ConnectError(this.refusal, Code.FailedPrecondition);
        if (bedIds.includes(this.gone)) throw new ConnectError("No such bed", Code.NotFound);
        const isNew = !this.#requests.has(requestId);
        this.#requests.add(requestId);
        if (isNew) for (const id of bedIds) this.add(Array(count).fill(id), later);
        await this.answers("enqueue");
        return {};
      },
      moveJob: async ({ jobId, beforeJobId, later }) => {
        await this.answers("moveJob");
        const job = this.jobs.find(({ id }) => id === jobId);
        if (job) this.#place({ ...job, later }, beforeJobId);
        return {};
      },
      cancelJob: async ({ jobId }) => {
        await this.answers("cancelJob");
        this.asked.push(`cancel ${jobId}`);
        if (!this.jobs.some(({ id }) => id === jobId))
          throw new ConnectError("It is not in the queue", Code.NotFound);
        this.jobs = this.jobs.filter(({ id }) => id !== jobId);
        return {};
      },
    });
    router.service(HistoryService, {
      getJob: async ({ id }) => {
        await this.answers("getJob");
        const job = [...this.jobs, ...this.begun].find((one) => one.id === id);
        if (!job) throw new ConnectError("The print was not found", Code.NotFound);
        return { job };
      },
    });
    router.service(FolderService, { listFolders: () => ({}) });
  };
}

/** Opens plates of which prints wait, in the order of a text such as "B A". */
async function openQueued(beds: string, order: string, init = {}) {
  const queue = new FakeQueue(...order.split(" "));
  const opened = await open(plates(beds, init), { more: queue.routes });
  await live.refreshQueue();
  return { ...opened, queue };
}

test("plates are opened alone or chosen together, and what is done to plates is for those", async () => {
  const { document, editor } = await open(plates("A:a0 B:b0 C:c0"));
  platesShown.setIn(false, true);
  editor.selection.chosen = ["a", "c"];
  expect(editor.selection.acting).toEqual(["A", "C"]);
  editor.selection.openPlate("B", true);
  expect([editor.selection.picked, document.id, editor.selection.chosen]).toEqual([
    ["A", "B"],
    "B",
    [],
  ]);
  editor.selection.openPlate("C", true);
  editor.selection.openPlate("C", true);
  expect([editor.selection.picked, document.id]).toEqual([["A", "B"], "B"]);
  editor.selection.openPlate("B", true);
  expect([editor.selection.acting, editor.selection.picked]).toEqual([["A"], []]);
  editor.selection.openPlate("B", true);
  await editor.edits.deletePlate("A");
  expect([document.id, editor.selection.picked]).toEqual(["B", []]);
});

test("beds opened together are all chosen once they are read", async () => {
  const { document, editor } = await open(
    [...plates("A:"), ...plates("B:", { groupId: "other" })],
    {
      view: ["other", "set"],
    },
  );
  editor.selection.open("A");
  await document.load();
  expect([written(document.plates), editor.selection.picked]).toEqual(["A: B:", ["A", "B"]]);
  editor.selection.openPlate("B");
  await document.load();
  expect(editor.selection.picked).toEqual([]);
});

test("a plate stays whole when others put parts on it while it was deleted, and that is told", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 B:b0", { title: "Hooks" }));
  server.before = () => wait(100);
  await editor.edits.deletePlate("B");
  await move(editor, "a", 3);
  server.change("set", plates("A:a0 B:b0 n5", { title: "Hooks" }));
  await pass(1000);
  expect(kept()).toBe("A:a3 B:b0 n5");
  // What is laid out by itself, as new parts are, leaves those words in place.
  await document.aside(() => plates("A:a3 B:b0 n6", { title: "Hooks" }));
  await pass(1000);
  expect(kept()).toBe("A:a3 B:b0 n6");
  expect(document.refused).toContain("Hooks was not deleted: others have put parts on it");
  await document.undo();
  expect(written(document.plates)).toBe("A:a0 B:b0 n6");
  expect(document.canUndo).toBe(false);
  // Now it is known what goes with it.
  await editor.edits.deletePlate("B");
  await pass(1000);
  expect([kept(), document.refused]).toEqual(["A:a0", ""]);
});

test("what was painted by other means goes only when supports are painted", async () => {
  const { document, editor } = await open(plates("A:a0"));
  const paint = (added: number[], removed: number[] = []) =>
    editor.edits.paint(new Map([["a", { added, removed, mesh: "" }]]));
  const now = () => document.itemOf("a")?.supportPaint;
  await editor.edits.change(["a"], { supportPaint: { faces: [4], belowMm: 2 } as never });
  await paint([], [1]);
  expect(now()).toMatchObject({ blocked: [1], faces: [4], belowMm: 2 });
  await paint([2], []);
  expect(now()).toMatchObject({ triangles: [2], faces: [], belowMm: 0 });
  await paint([]);
  expect(now()).toBeUndefined();
});

test("what is painted on a part stays with that shape, and never comes on its next one", async () => {
  const revision = (number: number) =>
    plates("A:a0").map((plate) => ({
      ...plate,
      items: plate.items.map((item) => ({
        ...item,
        ...{ name: "Hook", revisionId: `${number}`, previewSha256: `mesh ${number}` },
      })),
    }));
  const { server, document, editor } = await open(revision(1));
  const paint = (mesh: string) =>
    editor.edits.paint(new Map([["a", { added: [7], removed: [], mesh }]]));
  const painted = () => document.itemOf("a")?.supportPaint?.triangles;
  const moveOn = async (number: number) => {
    server.change("set", revision(number));
    await document.load();
  };
  await paint("mesh 1");
  await paint("mesh 1");
  await document.allSaved();
  expect(painted()).toEqual([7]);
  await moveOn(2);
  await document.undo();
  await document.redo();
  expect([document.itemOf("a")?.revisionId, painted()]).toEqual(["2", undefined]);

  // A stroke that is not saved yet is lost with its shape, and that is told.
  const why = "Hook has another shape by now: paint its supports again";
  server.before = () => wait(100);
  await paint("mesh 2");
  await moveOn(3);
  await pass(1000);
  expect([painted(), document.refused]).toEqual([undefined, why]);
  // So is one that was begun on it.
  await expect(paint("mesh 2")).rejects.toThrow(why);
});

test("a bed is renamed whichever plate is open, and a plate's edits reach the plates acted on", async () => {
  const { document, editor } = await open(plates("A: B:"));
  await editor.edits.rename("B", "Hooks");
  await editor.edits.rename("A", "");
  expect(document.plates.map(({ name, title }) => [name, title])).toEqual([
    ["", ""],
    ["Hooks", "Hooks"],
  ]);
  await expect(editor.edits.rename("C", "Gone")).rejects.toThrow("This bed is gone");
  await expect(editor.edits.addPlates("A", ["C"])).rejects.toThrow(
    "A bed at the top has no folder",
  );
});

test("plates are queued and copied as they are saved, or not at all", async () => {
  const queue = new FakeQueue();
  const { server, document, editor } = await open(plates("A:a0 B: C:c0"), { more: queue.routes });
  server.before = () => wait(100);
  await move(editor, "a", 5);
  queue.answers = async (call) => {
    if (call === "enqueue") server.beds = server.beds.map((bed) => ({ ...bed, queued: 1 }));
  };
  const queued = editor.queueView.queue(["A", "B", "C"], true);
  const copied = editor.edits.copy("A");
  await pass(50);
  expect(queue.asked).toEqual([]);
  await pass(500);
  await queued;
  const copy = await copied;
  expect(copy && written([copy])).toBe("copy of A:a5");
  expect(queue.asked).toEqual(["ready A,C"]);
  // Nobody who sees that it is done can take it for a bed that waits for that.
  expect(document.plate("A")?.queued).toBe(1);
  server.refuses = () => "No";
  await move(editor, "a", 6);
  const refused = expect(editor.queueView.queue(["A"], true)).rejects.toThrow("No");
  await pass(500);
  await refused;
  expect(queue.asked).toHaveLength(1);
});

test("in the queue's view an emptied plate loses its prints and a new one waits for later", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0 C:c0", "B A");
  editor.queueView.arranging = true;
  expect([
    written(editor.queueView.shown),
    editor.queueView.numberOf("A"),
    editor.queueView.queuePart("B"),
  ]).toEqual(["B:b0 A:a0", 2, "Ready"]);
  const made = await editor.edits.createPlate("A");
  await move(editor, "a", 3, made);
  await document.allSaved();
  expect(queue.asked).toEqual(["cancel A job", `later ${made}`]);
  expect(editor.queueView.shown.map(({ id }) => id)).toEqual(["B", made, "A"]);
  // Once it has been printed it is not queued again.
  queue.jobs = [];
  server.beds = server.beds.map((bed) => ({ ...bed, state: BedState.PRINTED }));
  await Promise.all([live.refreshQueue(), document.load()]);
  await move(editor, "a", 4);
  await document.allSaved();
  expect(queue.asked).toHaveLength(2);
});

test("a plate that leaves the queue is no longer open in its view, and parts on it get their places", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A B");
  editor.queueView.arranging = true;
  editor.selection.chosen = ["a", "b"];
  // Its print has begun.
  queue.jobs = queue.jobs.filter(({ bedId }) => bedId !== "A");
  await live.refreshQueue();
  editor.selection.stayInQueue();
  expect([document.id, editor.selection.chosen]).toEqual(["B", ["b"]]);
  server.change("set", plates("A:a0 c B:b0"));
  await document.load();
  expect([editor.layouts.problem, document.itemOf("c")?.placement]).toMatchObject(["", {}]);
});

test("what an edit takes out of the queue, undo brings back", async () => {
  const queue = new FakeQueue("A", "B");
  queue.add(["B"], true);
  const { server, document, editor } = await open(plates("A:a0 B:b0"), { more: queue.routes });
  await live.refreshQueue();
  await editor.edits.deletePlate("B");
  await document.allSaved();
  // The server takes its prints with it.
  queue.jobs = queue.jobs.filter(({ bedId }) => bedId !== "B");
  await live.refreshQueue();
  await document.undo();
  await document.allSaved();
  expect(queue.asked).toEqual(["ready B", "later B"]);

  // Also when the server refuses what was done right after.
  queue.asked = [];
  await editor.edits.deletePlate("B");
  await document.allSaved();
  queue.jobs = queue.jobs.filter(({ bedId }) => bedId !== "B");
  server.before = () => wait(100);
  server.refuses = ({ sets }) => (written(sets[0]?.beds ?? []).includes("a9") ? "No" : undefined);
  await document.undo();
  await move(editor, "a", 9);
  await pass(1000);
  expect([document.refused, queue.asked]).toEqual(["No", ["ready B", "later B"]]);
  server.before = async () => {};

  // A print that a printer is being sent stays.
  queue.jobs.push(create(JobSchema, { id: "sent", bedId: "A", state: JobState.STARTING }));
  queue.asked = [];
  editor.queueView.arranging = true;
  await editor.edits.remove(["a"]);
  await document.allSaved();
  await document.undo();
  await document.allSaved();
  expect(queue.asked).toEqual(["cancel A job", "ready A"]);
  editor.queueView.arranging = false;

  // What is refused is told once, and not tried again at every save.
  await editor.edits.deletePlate("B");
  await document.allSaved();
  queue.jobs = queue.jobs.filter(({ bedId }) => bedId !== "B");
  queue.refusal = "It has no slice";
  await document.undo();
  await document.allSaved();
  expect(document.refused).toBe("It has no slice");
  await move(editor, "b", 1);
  await document.allSaved();
  expect(document.refused).toBe("");
  queue.refusal = "";
  editor.queueView.arranging = true;

  // It is back before the server has heard that it went.
  queue.asked = [];
  server.before = () => wait(100);
  void editor.edits.remove(["a"]);
  void document.undo();
  await pass(1000);
  expect(queue.asked).toEqual([]);
});

test.each([
  ["its parts are back", false],
  ["others have put theirs on it", true],
])("an empty plate that undo brings back gets its print once %s", async (_, areOthers) => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A B");
  await editor.edits.remove(["a"]);
  await editor.edits.deletePlate("A");
  await document.allSaved();
  await queue.drop("A");
  await document.undo();
  await document.allSaved();
  expect([written(document.plates), queue.order, editor.unsaved]).toEqual(["A: B:b0", "B", ""]);
  if (areOthers) server.change("set", plates("A:n0 B:b0"));
  await (areOthers ? document.load() : document.undo());
  await document.allSaved();
  expect([queue.order, editor.unsaved]).toEqual(["A B", ""]);
});

test("a print comes back once when two people have deleted its plate and take that back", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A B");
  const other = new Editor("B");
  await other.document.load();
  server.before = () => wait(1000);
  void editor.edits.deletePlate("A");
  void document.undo();
  await pass(100);
  server.before = async () => {};
  await other.edits.deletePlate("A");
  await other.document.allSaved();
  await queue.drop("A");
  await other.document.undo();
  await pass(10_000);
  expect([written(document.plates), queue.order]).toEqual(["A:a0 B:b0", "A B"]);
});

test("prints that undo brings back take the places that they had", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0 C:c0 D:d0", "A B C D");
  for (const id of ["C", "B"]) {
    await editor.edits.deletePlate(id);
    await document.allSaved();
    await queue.drop(id);
  }
  expect(queue.order).toBe("A D");
  await Promise.all([document.undo(), document.undo()]);
  await document.allSaved();
  expect(queue.order).toBe("A B C D");

  // Also when one goes while another is only coming back.
  await editor.edits.deletePlate("B");
  await document.allSaved();
  await queue.drop("B");
  server.before = () => wait(100);
  await document.undo();
  await editor.edits.deletePlate("A");
  await pass(1000);
  await queue.drop("A");
  await document.undo();
  await pass(1000);
  expect(queue.order).toBe("A B C D");
  server.before = async () => {};

  // Also when the second went before the queue told that the first had.
  for (const id of ["C", "B"]) await editor.edits.deletePlate(id);
  await document.allSaved();
  for (const id of ["C", "B"]) await queue.drop(id);
  await Promise.all([document.undo(), document.undo()]);
  await document.allSaved();
  expect(queue.order).toBe("A B C D");

  // Also when one edit has emptied several plates that are arranged.
  editor.queueView.arranging = true;
  await editor.edits.remove(["a", "b", "c"]);
  await document.allSaved();
  expect(queue.order).toBe("D");
  await document.undo();
  await document.allSaved();
  expect(queue.order).toBe("A B C D");

  // Also when one of them is gone again by then.
  editor.queueView.arranging = false;
  for (const id of ["B", "C"]) {
    await editor.edits.deletePlate(id);
    await queue.drop(id);
  }
  await document.allSaved();
  queue.gone = "C";
  await Promise.all([document.undo(), document.undo()]);
  await document.allSaved();
  expect([queue.order, document.refused]).toEqual(["A B D", ""]);
});

test("prints come back in their places while answers are late or lost", async () => {
  const queue = new FakeQueue("A", "B", "C");
  queue.add(["B"], true);
  const { document, editor } = await open(plates("A:a0 B:b0 C:c0"), { more: queue.routes });
  await live.refreshQueue();
  const deletePlate = async (id: string) => {
    await editor.edits.deletePlate(id);
    await pass(100);
    void queue.drop(id);
    await pass();
  };
  const undo = async () => {
    await document.undo();
    await pass(10_000);
  };
  // One goes while another is back, though not in its place yet.
  await deletePlate("B");
  queue.answers = async (call) => (call === "moveJob" ? wait(100) : undefined);
  await document.undo();
  await pass(50);
  expect(queue.order).toBe("A C B (B)");
  await live.refreshQueue();
  queue.answers = async () => {};
  await deletePlate("A");
  await undo();
  expect(queue.order).toBe("A B C (B)");

  // The server has queued it, and that was not heard.
  await deletePlate("B");
  queue.answers = async (call) => {
    if (call !== "enqueue") return;
    queue.answers = async () => {};
    throw lost();
  };
  await undo();
  expect(queue.order).toBe("A B C (B)");

  // Where it stands could not be read before it goes again.
  await deletePlate("B");
  let isMoved = false;
  queue.answers = async (call) => {
    isMoved ||= call === "moveJob";
    if (isMoved && call === "listQueue") throw lost();
  };
  await document.undo();
  await pass();
  expect(queue.order).toBe("A B C (B)");
  await deletePlate("B");
  queue.answers = async () => {};
  await undo();
  expect(queue.order).toBe("A B C (B)");

  // One goes again while another that had gone before it is only coming back.
  await deletePlate("C");
  await deletePlate("B");
  queue.answers = async (call) => (call === "enqueue" ? wait(100) : undefined);
  await document.undo();
  await document.undo();
  await pass(50);
  await deletePlate("B");
  await undo();
  expect(queue.order).toBe("A B C (B)");

  // While the queue is arranged, a plate that gets its prints back is not queued for later as well.
  editor.queueView.arranging = true;
  for (const part of ["a", "c"]) {
    await editor.edits.remove([part]);
    await pass(100);
  }
  queue.asked = [];
  await document.undo();
  await pass(50);
  await document.undo();
  await pass(1000);
  expect([queue.order, queue.asked]).toEqual(["A B C (B)", ["ready C", "ready A"]]);
});

test.each([
  ["one after the other", false, false],
  ["before either is saved", true, false],
  ["and its other print is just being taken off", true, true],
])("a plate is queued as it was when two edits are undone %s", async (_, atOnce, isTakenOff) => {
  const { queue, document, editor } = await openQueued("A:a0 B:b0 c0", "A A B");
  editor.queueView.arranging = true;
  await editor.edits.remove(["a"]);
  await document.allSaved();
  await move(editor, "c", 5, "A");
  await document.allSaved();
  expect(queue.order).toBe("B (A)");
  queue.answers = async (call) => {
    if (isTakenOff && call === "cancelJob") queue.jobs = queue.jobs.filter(({ later }) => !later);
  };
  const undone = document.undo();
  if (!atOnce) await undone.then(() => document.allSaved());
  await document.undo();
  await document.allSaved();
  expect(queue.order).toBe("A A B");
});

test("a print stays when its plate was emptied twice before quarn heard of it, and is filled again", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A B");
  editor.queueView.arranging = true;
  server.before = () => wait(100);
  void editor.edits.remove(["a"]);
  await pass(50);
  server.change("set", plates("A:a0 n5 B:b0"));
  await pass(100);
  expect(written(document.plates)).toBe("A:n5 B:b0");
  void editor.edits.remove(["n"]);
  void document.undo();
  await pass(1000);
  expect([written(document.plates), queue.order]).toEqual(["A:n5 B:b0", "A B"]);
});

test("what others queue meanwhile stays when a plate that is arranged gets its prints back", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A B");
  editor.queueView.arranging = true;
  server.before = () => wait(100);
  void editor.edits.remove(["a"]);
  void document.undo();
  await pass(50);
  queue.add(["A"]);
  await pass(1000);
  expect(queue.order).toBe("A B A");
});

test.each([
  ["has taken before its plate was emptied", false],
  ["takes while its bed is being deleted", true],
])("undo queues no print again that a printer %s", async (_, isDeleted) => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A B");
  server.before = () => wait(100);
  if (isDeleted) {
    server.refuses = ({ sets }) =>
      sets[0]?.beds.length === 1 && queue.begun.length > 0 ? "A is printing" : undefined;
    await editor.edits.deletePlate("A");
  } else {
    editor.queueView.arranging = true;
    await editor.edits.remove(["a"]);
  }
  await pass(50);
  queue.begin("A", server);
  if (!isDeleted) await pass(1000);
  await document.undo();
  await pass(1000);
  expect([written(document.plates), queue.order]).toEqual(["A:a0 B:b0", "B"]);
});

test("undo brings back each print that was taken, also where quarn was not heard then", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A A A B");
  editor.queueView.arranging = true;
  let isHeard = false;
  queue.answers = async (call) => {
    if (call !== "cancelJob" || isHeard) return;
    isHeard = true;
    throw lost();
  };
  await editor.edits.remove(["a"]);
  await pass();
  expect(queue.order).toBe("A B");
  await document.undo();
  await pass();
  expect([queue.order, document.refused]).toEqual(["A A A B", ""]);
  // One whose cancelling was not heard is taken off in the end.
  isHeard = false;
  await document.redo();
  await pass(10_000);
  expect([queue.order, document.refused]).toEqual(["B", ""]);
  await document.undo();
  await pass();

  // Going back to an earlier version takes them as well, and the queue may tell so first.
  editor.queueView.arranging = false;
  server.change("set", plates("B:b0"));
  server.change("set", plates("A:a0 B:b0"));
  await document.load();
  await document.readVersions();
  server.beforeRestore = async () => {
    await queue.drop("A");
    await wait(600);
  };
  const gone = document.goBack(document.current - 1);
  await pass(1000);
  await gone;
  expect([written(document.plates), queue.order]).toEqual(["B:b0", "B"]);
  await document.undo();
  queue.answers = async (call) => (call === "enqueue" ? wait(100) : undefined);
  await pass(50);
  // Until then nobody should quit.
  expect([queue.order, document.settled, editor.unsaved]).toEqual(["B A", true, "edits"]);
  await pass(1000);
  expect([queue.order, editor.unsaved]).toEqual(["A A A B", ""]);
});

test.each([
  ["comes back with it, in its place", false, "A B"],
  ["stays away when somebody had taken it out of the queue", true, "B"],
])("what waited of a bed that others delete %s", async (_, isTakenOut, order) => {
  const { queue, server, document, editor } = await openQueued("A:a0", "A B", { queued: 1 });
  detached(() => editor.queueView.followQueue());
  await pass();
  // The queue tells of either before the bed does.
  await queue.drop("A");
  await pass();
  if (isTakenOut) server.change("set", plates("A:a0"));
  await document.load();
  await pass();
  server.change("set", []);
  await document.load();
  await document.undo();
  await document.allSaved();
  expect([written(document.plates), queue.order]).toEqual(["A:a0", order]);
});

test("an id that is taken is said where it was typed, and the part keeps its own", async () => {
  const { server, document, editor } = await open(plates("A:a0 b0"));
  server.refuses = ({ sets }) =>
    sets[0]?.beds[0]?.items.some(({ uid }) => uid === "lamp") ? "LAMP is taken" : undefined;
  await editor.marks.uidIs("a", " Hook-1 ");
  await expect(editor.marks.uidIs("a", "Lamp")).rejects.toThrow("LAMP is taken");
  expect([document.itemOf("a")?.uid, document.refused]).toEqual(["hook-1", ""]);
  await editor.marks.uidIs("a", "");
  expect(server.beds[0]?.items[0]).toMatchObject({ uid: "", uidCustom: false });
});

test("an id is not said to be refused for what became of another change", async () => {
  const { server, document, editor } = await open(plates("A:a0 b0"));
  server.refuses = ({ sets }) =>
    sets[0]?.beds[0]?.items.some(({ placement }) => placement?.x === 9) ? "No room" : undefined;
  server.before = () => wait(100);
  await move(editor, "b", 9);
  const given = editor.marks.uidIs("a", "lamp");
  await pass(1000);
  await given;
  expect([document.itemOf("a")?.uid, document.refused]).toEqual(["lamp", "No room"]);

  // What is tried again is refused nowhere: it is not saved yet.
  server.refuses = () => new ConnectError("The disk is full", Code.ResourceExhausted);
  const later = editor.marks.uidIs("a", "hook");
  await pass(1000);
  expect([document.refused, document.triesAgain]).toEqual(["The disk is full", true]);
  server.refuses = () => undefined;
  await pass(5000);
  await later;
  expect([document.itemOf("a")?.uid, document.refused]).toEqual(["hook", ""]);
});

test("a face that was picked before the mark was moved again does not take it back", async () => {
  const { document, editor } = await open(plates("A:a0"));
  const place = (x: number) => create(MarkPlaceSchema, { x });
  const point = { x: 0, y: 0, z: 0 };
  vi.mocked(markOnFace).mockImplementation(async (_, __, { x }) => {
    await wait(100);
    return place(x);
  });
  const picked = [1, 2].map((x) => editor.marks.markOnFace("a", { ...point, x }, point));
  await pass(500);
  await Promise.all(picked);
  expect(document.itemOf("a")?.engravePlace?.x).toBe(2);
  const late = editor.marks.markOnFace("a", point, point);
  await editor.marks.markTo("a", "", place(9));
  await pass(500);
  await late;
  expect(document.itemOf("a")?.engravePlace?.x).toBe(9);
});

test("a new text joins those the part has by then", async () => {
  const { document, editor } = await open(plates("A:a0 b0"));
  await editor.edits.change(["a"], { textMarks: [{ id: "old", text: "Left" } as never] });
  vi.mocked(placeTexts).mockImplementation(async ({ textMarks }) => {
    await wait(100);
    return textMarks.map((mark) => ({ ...mark, place: { x: 1 } as never }));
  });
  const added = editor.marks.addText(["a", "b"], "New");
  await editor.marks.textIs("a", "old", "Right");
  await pass(500);
  await added;
  const texts = (id: string) => document.itemOf(id)?.textMarks.map(({ text }) => text);
  expect([texts("a"), texts("b")]).toEqual([["Right", "New"], ["New"]]);
  expect(document.itemOf("b")?.textMarks[0]).toMatchObject({
    id: expect.stringMatching(/^[0-9a-f]{6}$/),
    place: { x: 1 },
  });
  await editor.marks.wordsAre(["a", "b"], "New", "Old");
  await editor.marks.removeWords(["a"], "Old");
  expect([texts("a"), texts("b")]).toEqual([["Right"], ["Old"]]);
});

test("everyone who asks for a bed gets the same document while it is kept", async () => {
  serve(new FakeBeds(...plates("A: B:")).routes);
  const editor = editorFor("A");
  expect(editorFor("A")).toBe(editor);
  await editor.document.load();
  expect([editorFor("B"), editorFor("A", ["set"])].map((one) => one === editor)).toEqual([
    true,
    false,
  ]);
  // What was deleted there can be brought back, whichever plate leads to it.
  for (const id of ["A", "B"]) await editor.edits.deletePlate(id);
  await editor.document.allSaved();
  expect(editorFor("A")).toBe(editor);
  const openOthers = () => {
    for (let i = 0; i < 12; i++) editorFor(`other ${i}`);
  };
  const leave = keepShown(editor);
  openOthers();
  expect(editorFor("A")).toBe(editor);
  leave();
  openOthers();
  expect(editorFor("A")).not.toBe(editor);
});
