// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { Code, ConnectError, type ConnectRouter } from "@connectrpc/connect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  BedItemSchema,
  BedState,
  FolderService,
  type Job,
  JobSchema,
  JobState,
  MarkPlaceSchema,
  QueueService,
} from "../../protocol";
import { serve } from "../server/fake-server";
import { live } from "../server/live.svelte";
import { FakeBeds } from "./document/fake-beds";
import type { Editor } from "./editor";
import { editorFor, keepShown } from "./editors";
import { markOnFace } from "./engine-calls/marks";
import { move, open, plates, wait, written } from "./test-editor";
import { platesShown } from "./view/plates-shown.svelte";

// Vitest moves this mock above the imports, so the editor already gets the fake layouts when its
// modules are loaded.
vi.mock("./engine-calls/layouts", () => import("./engine-calls/fake-layouts"));
// There is no factory here, so a test that needs an answer from these calls gives it with
// mockImplementation.
vi.mock("./engine-calls/marks");

// With fake timers, a delay of 100 ms passes when the clock is moved on, not in real time. A test
// can so stand at the moment between asking for an edit and having it saved.
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("quarn", { unsaved: () => {} });
});
afterEach(() => {
  // This state belongs to a module and outlives a test: what the first test switches on would
  // otherwise reach the tests after it.
  platesShown.setIn(false, false);
  vi.useRealTimers();
});

/**
 * The async form also lets promises go on between timers, so a save that is followed by another
 * call gets through in one pass. Without a number it runs what is due now.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** Has every print of the queue wait. */
class FakeQueue {
  /**
   * Served as it stands at each call. A test that replaces the list has to refresh the live queue
   * before the editor sees it.
   */
  jobs: Job[] = [];
  /**
   * One entry for each call that was accepted, with the ids joined by commas: a plate to be
   * printed twice reads "later X,X".
   */
  asked: string[] = [];
  /** Called when it has queued something. */
  enqueued = () => {};
  /** Why it does not queue anything the next time. */
  refuses = "";

  constructor(...beds: string[]) {
    this.add(beds);
  }

  /**
   * Each id makes a job, also one that is repeated: "A A" gives two jobs of plate A, which is how
   * a plate prints twice. Both then have the same job id.
   */
  add(beds: string[], later = false): void {
    for (const bedId of beds)
      this.jobs.push(
        create(JobSchema, { id: `${bedId} job`, bedId, state: JobState.QUEUED, later }),
      );
  }

  /**
   * An arrow function kept in a field, so that it can be handed over as queue.routes and still
   * finds its own queue.
   */
  routes = (router: ConnectRouter): void => {
    router.service(QueueService, {
      listQueue: () => ({ jobs: this.jobs }),
      enqueue: ({ bedIds, later }) => {
        const why = this.refuses;
        // Cleared before it is thrown, so that just one call fails and the next try goes through.
        // A refused call leaves neither a job nor an entry in asked.
        this.refuses = "";
        if (why) throw new ConnectError(why, Code.FailedPrecondition);
        this.asked.push(`${later ? "later" : "ready"} ${bedIds}`);
        this.add(bedIds, later);
        // Runs before the answer goes out: what a test changes on the server here is already there
        // when the caller hears that its plates are queued.
        this.enqueued();
        return {};
      },
    });
    router.service(FolderService, { listFolders: () => ({}) });
  };
}

/** Opens plates of which prints wait, in the order of a text such as "B A". */
async function openQueued(beds: string, order: string) {
  const queue = new FakeQueue(...order.split(" "));
  const opened = await open(plates(beds), { more: queue.routes });
  // The queue is read after the routes are served and the plates are open; without this the editor
  // would not know yet which plates wait.
  await live.refreshQueue();
  return { ...opened, queue };
}

test("plates are opened alone or chosen together, and what is done to plates is for those", async () => {
  const { document, editor } = await open(plates("A:a0 B:b0 C:c0"));
  platesShown.setIn(false, true);
  editor.selection.chosen = ["a", "c"];
  // No plate is picked yet, so the plates acted on follow from the chosen parts: a lies on A and c
  // on C.
  expect(editor.selection.acting).toEqual(["A", "C"]);
  // Picking B takes the open plate A along, opens B and lets go of the chosen parts.
  editor.selection.openPlate("B", true);
  expect([editor.selection.picked, document.id, editor.selection.chosen]).toEqual([
    ["A", "B"],
    "B",
    [],
  ]);
  // Picking C twice adds it and takes it out again, and B is the open plate as before.
  editor.selection.openPlate("C", true);
  editor.selection.openPlate("C", true);
  expect([editor.selection.picked, document.id]).toEqual([["A", "B"], "B"]);
  // Taking B out leaves A alone. One plate is no choice of several, so picked is empty and A is
  // simply the plate acted on.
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
  // Asked for before the plates are read, when it is not known yet which there are; loading them
  // then picks them all.
  editor.selection.open("A");
  await document.load();
  expect([written(document.plates), editor.selection.picked]).toEqual(["A: B:", ["A", "B"]]);
  editor.selection.openPlate("B");
  // Reading the plates again must not pick them all once more, now that B was opened alone.
  await document.load();
  expect(editor.selection.picked).toEqual([]);
});

test("a plate stays whole when others put parts on it while it was deleted, and that is told", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 B:b0", { title: "Hooks" }));
  // Each save is held for 100 ms, so the deletion and the move are still on their way when the
  // others' change comes in.
  server.before = () => wait(100);
  await editor.edits.deletePlate("B");
  await move(editor, "a", 3);
  server.change("set", plates("A:a0 B:b0 n5", { title: "Hooks" }));
  await pass(1000);
  // The deletion knew of b alone. Run again on the new plates it finds n too, so it is dropped,
  // while the move of a to 3, asked for after it, still holds.
  expect(kept()).toBe("A:a3 B:b0 n5");
  // What is laid out by itself, as new parts are, leaves those words in place.
  await document.aside(() => plates("A:a3 B:b0 n6", { title: "Hooks" }));
  await pass(1000);
  expect(kept()).toBe("A:a3 B:b0 n6");
  expect(document.refused).toContain("Hooks was not deleted: others have put parts on it");
  // The one step left to take back is the move: the dropped deletion is no step, so nothing can be
  // undone after this.
  await document.undo();
  expect(written(document.plates)).toBe("A:a0 B:b0 n6");
  expect(document.canUndo).toBe(false);
  // Now it is known what goes with it.
  await editor.edits.deletePlate("B");
  await pass(1000);
  // Each deletion notes the parts it finds when it first runs. This one has seen both b and n, so
  // it goes through, and the earlier refusal is cleared.
  expect([kept(), document.refused]).toEqual(["A:a0", ""]);
});

test("what was painted by other means goes only when supports are painted", async () => {
  const { document, editor } = await open(plates("A:a0"));
  const paint = (added: number[], removed: number[] = []) =>
    editor.edits.paint(new Map([["a", { added, removed, mesh: "" }]]));
  const now = () => document.itemOf("a")?.supportPaint;
  await editor.edits.change(["a"], { supportPaint: { faces: [4], belowMm: 2 } as never });
  // Blocking a triangle adds no support by hand, so the faces and the height set by other means
  // stay.
  await paint([], [1]);
  expect(now()).toMatchObject({ blocked: [1], faces: [4], belowMm: 2 });
  // As soon as one triangle is added, the painted ones count instead: the faces are emptied and
  // the height goes back to 0.
  await paint([2], []);
  expect(now()).toMatchObject({ triangles: [2], faces: [], belowMm: 0 });
  // Paint is taken whole, not added to what was there. Nothing added and nothing removed therefore
  // clears it.
  await paint([]);
  expect(now()).toBeUndefined();
});

test("what is painted on a part stays with that shape, and never comes on its next one", async () => {
  // The same part with another mesh each time. Paint names the mesh it was made on and is left out
  // where the part has a different one.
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
  // Both steps run on the plates as they are now. The paint was for mesh 1 and the part has mesh
  // 2, so even redoing it puts nothing on.
  await document.undo();
  await document.redo();
  expect([document.itemOf("a")?.revisionId, painted()]).toEqual(["2", undefined]);

  // A stroke that is not saved yet is lost with its shape, and that is told.
  const why = "Hook has another shape by now: paint its supports again";
  server.before = () => wait(100);
  await paint("mesh 2");
  await moveOn(3);
  // The stroke for mesh 2 is run again on a part that has mesh 3 by now. It changes nothing, and
  // the reason is built from the part's name.
  await pass(1000);
  expect([painted(), document.refused]).toEqual([undefined, why]);
  // So is one that was begun on it.
  await expect(paint("mesh 2")).rejects.toThrow(why);
});

test("a bed is renamed whichever plate is open, and a plate's edits reach the plates acted on", async () => {
  const { document, editor } = await open(plates("A: B:"));
  await editor.edits.rename("B", "Hooks");
  // An empty name leaves the title as it was, since the title takes the name just where there is
  // one.
  await editor.edits.rename("A", "");
  expect(document.plates.map(({ name, title }) => [name, title])).toEqual([
    ["", ""],
    ["Hooks", "Hooks"],
  ]);
  // A plate the document does not hold is looked for once more by loading; it fails when C is
  // still not there after that.
  await expect(editor.edits.rename("C", "Gone")).rejects.toThrow("This bed is gone");
  await expect(editor.edits.addPlates("A", ["C"])).rejects.toThrow(
    "A bed at the top has no folder",
  );
});

test("plates are queued and copied as they are saved, or not at all", async () => {
  const queue = new FakeQueue();
  const { server, document, editor } = await open(plates("A:a0 B: C:c0"), { more: queue.routes });
  server.before = () => wait(100);
  // Not awaited until saved: queueing and copying are asked for while this move is still on its
  // way to the server.
  await move(editor, "a", 5);
  queue.enqueued = () => {
    server.beds = server.beds.map((bed) => ({ ...bed, queued: 1 }));
  };
  const queued = editor.queueView.queue(["A", "B", "C"], true);
  const copied = editor.edits.copy("A");
  await pass(50);
  // After 50 of the 100 ms the move is not saved, so nothing may have been queued yet: it would
  // print the old place.
  expect(queue.asked).toEqual([]);
  await pass(500);
  await queued;
  const copy = await copied;
  expect(copy && written([copy])).toBe("copy of A:a5");
  // B has no parts and is left out, though it was asked for. The copy above has a at 5, so it too
  // was made after the save.
  expect(queue.asked).toEqual(["ready A,C"]);
  // Nobody who sees that it is done can take it for a bed that waits for that.
  expect(document.plate("A")?.queued).toBe(1);
  server.refuses = () => "No";
  await move(editor, "a", 6);
  // The expectation is attached before the clock moves, or the promise would fail with nobody
  // listening to it.
  const refused = expect(editor.queueView.queue(["A"], true)).rejects.toThrow("No");
  await pass(500);
  await refused;
  expect(queue.asked).toHaveLength(1);
});

test("in the queue's view an emptied plate keeps its place and a new one waits for later", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0 C:c0", "B A");
  editor.queueView.arranging = true;
  // The plates are shown in the order of the queue, B before A, and not in that of their set.
  expect([
    written(editor.queueView.shown),
    editor.queueView.numberOf("A"),
    editor.queueView.queuePart("B"),
  ]).toEqual(["B:b0 A:a0", 2, "Ready"]);
  const made = await editor.edits.createPlate("A");
  await move(editor, "a", 3, made);
  await document.allSaved();
  // Moving a part from a queued plate onto a new one has the new one queued by itself, for later,
  // once it is saved.
  expect(queue.asked).toEqual([`later ${made}`]);
  expect(editor.queueView.shown.map(({ id }) => id)).toEqual(["B", "A", made]);
  await document.undo();
  await document.allSaved();
  // The new plate's job still waits in the queue, so neither undoing nor redoing the move queues
  // it a second time.
  expect([queue.asked.length, editor.queueView.queuePart("A")]).toEqual([1, "Ready"]);
  await document.redo();
  await document.allSaved();
  // Once it has been printed it is not queued again.
  queue.jobs = [];
  server.beds = server.beds.map((bed) => ({ ...bed, state: BedState.PRINTED }));
  await Promise.all([live.refreshQueue(), document.load()]);
  await move(editor, "a", 4);
  await document.allSaved();
  expect(queue.asked).toHaveLength(1);
});

test("what is kept for later never comes onto a plate that is ready", async () => {
  const { queue, document, editor } = await openQueued("A:a0 C:c0 B:b0 D:d0", "A B");
  queue.add(["C", "D"], true);
  await live.refreshQueue();
  editor.queueView.arranging = true;
  const parts = () => document.plates.map(({ id, items }) => `${id}${items.length}`).join(" ");
  // One of these has no room on its plate.
  const item = create(BedItemSchema);
  await editor.incoming.paste("C", Array(6).fill({ item, mesh: "", ownId: false }));
  // Six parts fit on a plate. C had one and gets six, so one is left over: it goes to D, which is
  // for later too, and passes over B, which lies nearer but is ready.
  expect(parts()).toBe("A1 C6 B1 D2");
  await editor.layouts.arrangeAll();
  // The ready parts a and b come together on A, and B is gone. A has room for four more, yet
  // nothing from C or D moves there.
  expect(parts()).toBe("A2 C6 D2");
  editor.queueView.arranging = false;
  await editor.layouts.arrange(["C", "A", "D"]);
  expect(parts()).toBe("A2 C6 D2");
});

test("parts print as often as before however plates are laid out, and none goes onto an emptied one", async () => {
  const ways = [
    (editor: Editor) => editor.layouts.arrange(["E", "A", "B", "C"]),
    (editor: Editor) => {
      editor.queueView.arranging = true;
      return editor.layouts.arrangeAll();
    },
  ];
  for (const way of ways) {
    const { document, editor } = await openQueued("E: A:a0 B:b0 C:c0", "E A B B C C");
    await way(editor);
    // A prints once, B and C twice. So c can join b but not a, which would then print too often,
    // and the empty plate E takes nothing.
    expect(written(document.plates)).toBe("A:a0 B:b0 c10");
  }
  // What has no room goes onto a new plate.
  const { queue, document, editor } = await openQueued("A:a0 b0 c0 d0 e0 f0 g0", "A A");
  editor.queueView.arranging = true;
  await editor.layouts.arrangeAll();
  await document.allSaved();
  const made = document.plates[1]?.id;
  // The seventh part goes onto a new plate, which is queued twice because A was.
  expect(queue.asked).toEqual([`later ${made},${made}`]);
});

test("what has no room on its queued plate any more prints as often, for later, and new parts do not", async () => {
  const ways = [
    (editor: Editor) => editor.layouts.arrange(["A"]),
    (editor: Editor) => editor.layouts.arrange(["A", "C"]),
    (editor: Editor) => editor.layouts.orient(["A"]),
  ];
  for (const way of ways) {
    const { queue, document, editor } = await openQueued("A:a0 b0 c0 d0 e0 f0 g0 B:h0 C:i0", "A A");
    await way(editor);
    // The first plates have ids of one letter, so an id that is not found in "ABC" belongs to the
    // plate made for g.
    const made = document.plates.find(({ id }) => !"ABC".includes(id))?.id;
    expect(editor.layouts.overflow?.parts).toEqual(["g"]);
    // The parts are laid out, but the prints of the new plate are still owed to the queue, and
    // that counts as unsaved work.
    expect(editor.unsaved).toBe("edits");
    await document.allSaved();
    expect([queue.asked, editor.unsaved]).toEqual([[`later ${made},${made}`], ""]);
    // C has room and is laid out too in the second way, but no print of it waits, so g does not go
    // there.
    expect(document.platesOf(["g"])).toEqual([made]);
    // The person has it printed no more.
    queue.jobs = queue.jobs.filter(({ bedId }) => bedId === "A");
    await document.undo();
    await document.redo();
    await editor.incoming.paste("A", Array(20).fill({ item: create(BedItemSchema), mesh: "" }));
    await document.allSaved();
    // With its jobs taken out of the queue, the new plate is not queued again by a redo. Pasted
    // parts never had a print, so the plate made for them gets none.
    expect([document.plates.length, queue.asked.length]).toEqual([5, 1]);
  }
});

test("what has no room is queued though others emptied another new plate at that very moment", async () => {
  const seven = (names: string) => Array.from(names, (name) => `${name}0`).join(" ");
  const beds = `A:${seven("abcdefg")} B:${seven("hijklmn")}`;
  const { queue, server, document, editor } = await openQueued(beds, "A B B");
  // Refuses the first try for the new plates, so their prints stay owed until the queue is settled
  // again.
  queue.refuses = "Rack has no parts on it";
  await editor.layouts.arrange(["A"]);
  await editor.layouts.arrange(["B"]);
  await document.allSaved();
  const [kept, emptied] = document.platesOf(["g", "n"]);
  expect([document.refused, editor.unsaved]).toEqual(["Rack has no parts on it", "edits"]);
  const now = server.beds.map((bed) => (bed.id === emptied ? { ...bed, items: [] } : bed));
  server.change("set", now);
  await document.load();
  // Loading settles the queue again. The plate of n is empty by now and is left out, so that it
  // cannot hold up the plate of g, which is queued once as A was.
  expect([queue.asked, editor.unsaved]).toEqual([[`later ${kept}`], ""]);
});

test("a plate that prints keeps its parts while the queue is laid out anew", async () => {
  // FakeQueue gives B a job that waits like the others, so it is the state of the bed itself that
  // keeps b in its place here.
  const printing = plates("B:b0", { state: BedState.PRINTING });
  const queue = new FakeQueue("A", "B", "C");
  const { document, editor } = await open([...plates("A:a0"), ...printing, ...plates("C:c0")], {
    more: queue.routes,
  });
  await live.refreshQueue();
  editor.queueView.arranging = true;
  await editor.layouts.arrangeAll();
  expect(written(document.plates)).toBe("A:a0 c10 B:b0");
});

test("a new plate prints as often as the parts that lie on it once others have changed theirs", async () => {
  const [six, more] = ["A:a0 b0 c0 d0 e0 f0", "B:h0 i0 j0 k0 l0 m0 n0"];
  const { queue, server, document, editor } = await openQueued(`${six} g0 ${more}`, "A A B");
  editor.queueView.arranging = true;
  // The editor has not read this yet and still lays out seven parts on A. When it saves, g is gone
  // and n alone is left over. B prints once, so the new plate does too, not twice as for g.
  server.change("set", plates(`${six} ${more}`));
  await editor.layouts.arrangeAll();
  await document.allSaved();
  expect(queue.asked).toEqual([`later ${document.plates[2]?.id}`]);
});

test("a plate that leaves the queue is no longer open in its view, and parts on it get their places", async () => {
  const { queue, server, document, editor } = await openQueued("A:a0 B:b0", "A B");
  editor.queueView.arranging = true;
  editor.selection.chosen = ["a", "b"];
  // Its print has begun.
  queue.jobs = queue.jobs.filter(({ bedId }) => bedId !== "A");
  await live.refreshQueue();
  // A is no longer in the view, so B is opened instead, and a, which lies on A, is chosen no more.
  editor.selection.stayInQueue();
  expect([document.id, editor.selection.chosen]).toEqual(["B", ["b"]]);
  // Here c has no place yet. Loading places what lies loose, also on a plate that the queue's view
  // does not show.
  server.change("set", plates("A:a0 c B:b0"));
  await document.load();
  expect([editor.layouts.problem, document.itemOf("c")?.placement]).toMatchObject(["", {}]);
});

test("an id that is taken is said where it was typed, and the part keeps its own", async () => {
  const { server, document, editor } = await open(plates("A:a0 b0"));
  server.refuses = ({ sets }) =>
    sets[0]?.beds[0]?.items.some(({ uid }) => uid === "lamp") ? "LAMP is taken" : undefined;
  // Spaces around it are dropped and capitals made small before it is saved.
  await editor.marks.uidIs("a", " Hook-1 ");
  await expect(editor.marks.uidIs("a", "Lamp")).rejects.toThrow("LAMP is taken");
  // The failure goes to the one who typed the id, so the document does not tell it a second time.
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
  // Asked for while the move of b is still being saved. That move is refused, but this promise
  // stands for its own change alone and ends well.
  const given = editor.marks.uidIs("a", "lamp");
  await pass(1000);
  await given;
  expect([document.itemOf("a")?.uid, document.refused]).toEqual(["lamp", "No room"]);

  // What is tried again is refused nowhere: it is not saved yet.
  server.refuses = () => new ConnectError("The disk is full", Code.ResourceExhausted);
  const later = editor.marks.uidIs("a", "hook");
  await pass(1000);
  // A full disk is taken as passing: the change is kept and tried again, and the promise stays
  // open instead of failing.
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
  // The answer takes 100 ms and carries the x that was picked, so it shows which of several picks
  // won.
  vi.mocked(markOnFace).mockImplementation(async (_, __, { x }) => {
    await wait(100);
    return place(x);
  });
  const picked = [1, 2].map((x) => editor.marks.markOnFace("a", { ...point, x }, point));
  await pass(500);
  await Promise.all(picked);
  // Both picks are under way at once, and the later one counts.
  expect(document.itemOf("a")?.engravePlace?.x).toBe(2);
  expect(editor.marks.placed.editing).toEqual({ item: "a", id: "" });
  const late = editor.marks.markOnFace("a", point, point);
  // Placed by hand before the engine has answered the pick above; that answer is then out of date
  // and is dropped.
  await editor.marks.markTo("a", "", place(9));
  await pass(500);
  await late;
  expect(document.itemOf("a")?.engravePlace?.x).toBe(9);
  // Undone through the editor and not the document, since it is the editor that lets go of the
  // mark in hand.
  await editor.undo();
  expect(editor.marks.placed.editing).toBeUndefined();
});

test("a new text can be typed over before its part has it", async () => {
  const { document, editor } = await open(plates("A:a0 b0"));
  await editor.marks.addText(["a"], "Left");
  // Edits run one after another, so this slow one keeps the added text waiting for 100 ms.
  const layout = document.act("", async (now) => {
    await wait(100);
    return now;
  });
  const added = editor.marks.addText(["a", "b"]);
  const shown = () =>
    document.itemsOf(["a", "b"]).map((item) =>
      editor.marks
        .withComing(item)
        .textMarks.map(({ text }) => text)
        .join(),
    );
  // The document has just the first text on a, while what is shown already includes the one that
  // is coming.
  expect([document.itemOf("a")?.textMarks.length, shown()]).toEqual([1, ["Left,Text", "Text"]]);
  // The clock has to move while the edit is awaited: awaiting it first would wait for a timer that
  // nobody sets off.
  await Promise.all([editor.marks.wordsAre(["a", "b"], "Text", "Right"), pass(500)]);
  await Promise.all([layout, added]);
  expect(shown()).toEqual(["Left,Right", "Right"]);
  await editor.marks.removeWords(["a"], "Right");
  expect(shown()).toEqual(["Left", "Right"]);
});

test("everyone who asks for a bed gets the same document while it is kept", async () => {
  serve(new FakeBeds(...plates("A: B:")).routes);
  const editor = editorFor("A");
  expect(editorFor("A")).toBe(editor);
  await editor.document.load();
  // B was read as a plate beside A, so it leads to the same editor. Asking with other sets to see
  // gives one of its own.
  expect([editorFor("B"), editorFor("A", ["set"])].map((one) => one === editor)).toEqual([
    true,
    false,
  ]);
  // What was deleted there can be brought back, whichever plate leads to it.
  for (const id of ["A", "B"]) await editor.edits.deletePlate(id);
  await editor.document.allSaved();
  expect(editorFor("A")).toBe(editor);
  const openOthers = () => {
    // Twelve is as many editors as are kept, so asking for that many others pushes out the one
    // asked for longest ago, unless it is shown or has something unsaved.
    for (let i = 0; i < 12; i++) editorFor(`other ${i}`);
  };
  const leave = keepShown(editor);
  openOthers();
  expect(editorFor("A")).toBe(editor);
  // From here on nothing holds the editor: all is saved and no page shows it, so the next twelve
  // replace it.
  leave();
  openOthers();
  expect(editorFor("A")).not.toBe(editor);
});
