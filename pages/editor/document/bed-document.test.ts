// @vitest-environment jsdom
import { Code, ConnectError } from "@connectrpc/connect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Editor } from "../editor";
import { move, open, plates, wait, written } from "../test-editor";
import { movedAway } from "./fake-beds";

// Saves and retries here wait on timers. With a faked clock, a minute of retries costs no time,
// and what waits on a timer goes on when a test lets time pass.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Even with 0 ms this does something: it runs the timers that are due and lets pending promises go
 * on, so a save without delay gets through.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const dropped = () =>
  new ConnectError("The connection dropped", Code.Unavailable, { "X-Quarn-Frayed": "quarn" });

test("an edit shows at once, changes only its own records, and is saved behind", async () => {
  const $unknown = [{ no: 900, wireType: 0, data: new Uint8Array([7]) }];
  // The text stands for plates and their parts, with a number on each part that `move` changes:
  // moving a to 5 turns a0 into a5.
  const { server, document, editor, kept } = await open(plates("A:a0 b0 B:c0", { $unknown }));
  const [a, b] = document.plates;
  server.before = () => wait(1000);
  await move(editor, "a", 5);
  expect(written(document.plates)).toBe("A:a5 b0 B:c0");
  expect(document.plates[0]?.items[1]).toBe(a?.items[1]);
  expect(document.plates[1]).toBe(b);
  // Done while the first save is out.
  await move(editor, "a", 7, "B");
  await editor.edits.remove(["b"]);
  await pass(2500);
  expect(kept()).toBe("A: B:c0 a7");
  // The first save takes a second, and the two edits made meanwhile go out together as the second
  // one. Both fit into the 2500 ms.
  expect(server.saves.map(({ sets }) => sets.map(({ version }) => version))).toEqual([[1], [2]]);
  expect(server.beds.map((bed) => bed.$unknown)).toEqual([$unknown, $unknown]);
  // What changes nothing is neither saved nor taken back.
  await move(editor, "a", 7);
  await pass();
  expect(server.saves).toHaveLength(2);
});

test("edits are done again on what others saved meanwhile, whatever the bed is called", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0 B:", { title: "a" }));
  server.before = () => wait(100);
  await move(editor, "a", 5);
  await move(editor, "b", 6, "B");
  // Comes while the first save is still waiting, so that save was made from old plates. The edits
  // are done again on the new ones: a0 becomes a5, b goes to B at 6, and the others' n9 and m1
  // stay.
  server.change("set", plates("A:a0 b0 n9 B:m1"));
  await pass(1000);
  expect(kept()).toBe("A:a5 n9 B:m1 b6");
  expect(document.refused).toBe("");
});

test("while others save all the time an edit waits, and is not lost", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0"));
  let others = 1;
  // Others get in before each of the first seven tries, writing b1 to b7. Then `others` is 8 and
  // the eighth try goes through.
  server.before = async () => {
    if (others < 8) server.change("set", plates(`A:a0 b${others++}`));
  };
  await move(editor, "a", 5);
  await pass(100);
  // By now five tries have failed and the refusal is told. The fifth was overtaken by b5, which is
  // not read yet, so b4 shows beside the edit.
  expect(server.saves).toHaveLength(5);
  expect([document.refused, written(document.plates)]).toEqual([
    "Hooks has changed since",
    "A:a5 b4",
  ]);
  await pass(5000);
  expect([kept(), document.refused]).toEqual(["A:a5 b7", ""]);
});

test("a bed's name is not read as the reason of a refusal", async () => {
  const title = "Hooks changed since May";
  const { server, document, editor, kept } = await open(plates("A:a0 B:b0", { title }));
  // The title puts "changed since" into the refusal, much like the message for plates that others
  // changed. Taken for that, the edit would be tried again, so a single save after a minute shows
  // that it was not.
  const why = `${title} is printing: delete it once its print has ended`;
  server.refuses = () => why;
  await editor.edits.deletePlate("B");
  await pass(60_000);
  expect([kept(), server.saves.length, document.refused]).toEqual(["A:a0 B:b0", 1, why]);
});

test("only the edit that the server refuses is lost, and it says why", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0 c0"));
  // While the edits of b and c go out together, b9 stops c7 as well. For c7 to be kept, the two
  // must be sent apart.
  server.refuses = ({ sets }) =>
    written(sets[0]?.beds ?? []).includes("b9") ? "No room for b" : undefined;
  server.before = () => wait(100);
  await move(editor, "a", 5);
  await move(editor, "b", 9);
  await move(editor, "c", 7);
  // Listens before the clock moves: the promise rejects during `pass`, and with no handler by then
  // it would count as an unhandled rejection.
  const said = expect(document.allSaved()).rejects.toThrow("No room for b");
  await pass(1000);
  await said;
  expect([kept(), document.refused]).toEqual(["A:a5 b0 c7", "No room for b"]);
  await document.undo();
  expect(written(document.plates)).toBe("A:a5 b0 c0");
  // It is no step to take back.
  await document.undo();
  await pass(1000);
  expect([kept(), document.refused]).toEqual(["A:a0 b0 c0", ""]);
});

test("what a broken server cannot save stays until it can, or until it is taken back", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0"));
  const full = new ConnectError("The disk is full", Code.ResourceExhausted);
  server.refuses = () => full;
  await move(editor, "a", 5);
  await pass();
  await move(editor, "b", 6);
  await pass(60_000);
  expect([written(document.plates), document.refused]).toEqual(["A:a5 b6", "The disk is full"]);
  // Who knows it is not told again at every try.
  document.dismissRefusal();
  await pass(60_000);
  expect([document.refused, document.saving]).toEqual(["", true]);
  await move(editor, "b", 7);
  await pass();
  expect(document.refused).toBe("The disk is full");
  await document.undo();
  // The first undo turned b7 back into b6, which is still refused. The second makes it b0, and
  // then a5, waiting since the start, gets through too.
  server.refuses = ({ sets }) => (written(sets[0]?.beds ?? []).includes("b6") ? full : undefined);
  await document.undo();
  await pass(5000);
  expect([kept(), document.refused]).toEqual(["A:a5 b0", ""]);
});

test("a save whose answer was lost is asked for again, not made twice", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0"));
  let drops = 2;
  server.after = async () => {
    if (drops-- > 0) throw dropped();
  };
  await move(editor, "a", 5);
  const said = expect(document.allSaved()).rejects.toThrow("The connection dropped");
  await pass(100);
  await said;
  await move(editor, "a", 6);
  expect([document.saving, document.refused]).toEqual([true, ""]);
  const inTheEnd = document.savedInTheEnd();
  await pass(6000);
  await inTheEnd;
  expect(kept()).toBe("A:a6");
  const ids = server.saves.map(({ requestId }) => requestId);
  // Three tries for a5 share one request id: two whose answers were lost and one that was
  // answered. Then a6 goes out under an id of its own.
  expect([ids.length, new Set(ids).size]).toEqual([4, 2]);
  // Nobody needs to wait for it.
  drops = 1;
  await move(editor, "a", 7);
  await pass(6000);
  expect(kept()).toBe("A:a7");
});

test("a read that was asked for before a save does not take it back", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0"));
  const { beds } = server;
  // The read starts before the edit and is awaited after the save, so it may bring a0 when the
  // server already has a5. Shown as it came, it would undo the edit.
  const reading = document.load();
  await move(editor, "a", 5);
  await document.allSaved();
  await reading;
  expect(kept()).toBe("A:a5");
  // A page that asks after each change comes to rest.
  const before = document.plates;
  await document.load();
  expect(document.plates).toBe(before);
  expect(beds).not.toBe(server.beds);
});

test("what others do to other sets while a save is out is read once it is in", async () => {
  const beds = [...plates("A:a0"), ...plates("B:", { groupId: "other" })];
  const { server, document, editor } = await open(beds, { view: ["set", "other"] });
  server.before = () => wait(100);
  await move(editor, "a", 5);
  server.change("other", plates("B:n1"));
  await document.load();
  expect(written(document.plates)).toBe("A:a5 B:");
  await pass(1000);
  expect([document.settled, written(document.plates)]).toEqual([true, "A:a5 B:n1"]);
});

test("a bed at the top that gets a second plate takes all it ever held into its folder", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0", { groupId: "top" }));
  server.change("top", plates("A:a0 b0"));
  await document.load();
  const made = await editor.edits.createPlate("A");
  server.before = () => wait(100);
  // Made while the set is still the bed's own.
  await editor.edits.createPlate("A");
  await pass(1000);
  kept();
  const folders = () => new Set(server.beds.map(({ groupId }) => groupId));
  expect([server.beds.length, folders()]).toEqual([3, new Set(["folder of top"])]);
  await document.undo();
  await document.undo();
  await pass(1000);
  expect(kept()).toBe("A:a0 b0");
  await document.redo();
  await pass(1000);
  // Redo brings the plate back under the id that `createPlate` gave, so whoever holds that id
  // still finds it.
  expect(server.beds.map(({ id }) => id)).toEqual(["A", made]);
  expect(folders()).toEqual(new Set(["folder of top"]));
  // What was there before comes back as well.
  await document.undo();
  await pass(1000);
  // The document's own edits are used up, so this undo goes back further, to the plate before
  // others added b0. It is awaited only after the clock has moved, as the server waits 100 ms
  // before a save.
  const further = document.undo();
  await pass(1000);
  await further;
  expect(kept()).toBe("A:a0");
});

test.each([
  ["leaves out", false],
  ["refuses for it", true],
])("a bed that others delete or move away, which a list of beds %s", async (_, missesGone) => {
  const { server, document } = await open(plates("A:a0 B:b0"));
  server.missesGone = missesGone;
  server.change("set", plates("B:b0"));
  await document.load();
  expect([document.id, document.gone]).toEqual(["B", false]);
  // With no edit pending, the document follows its open plate B into the other folder and shows
  // what else lies there, here C.
  server.beds = plates("B:b0 C:", { groupId: "elsewhere" });
  await document.load();
  expect([written(document.plates), document.id]).toEqual(["B:b0 C:", "B"]);
  server.beds = [];
  await document.load();
  expect([document.gone, document.error]).toEqual([true, ""]);
  const unknown = new Editor("nobody");
  await unknown.document.load();
  expect(unknown.document.gone).toBe(true);
});

test("an edit follows its plate into another folder", async () => {
  const { server, document, editor } = await open(plates("A:a0 B:b0"));
  // Once "other" exists, a save that still names "set" is refused as moved away. The edit must
  // find where B is now and be done there, so b5 lands beside C.
  server.refuses = ({ sets }) =>
    sets.some(({ groupId }) => groupId === "set") && server.version("other") > 0
      ? movedAway("B is in another folder now")
      : undefined;
  server.before = () => wait(100);
  await move(editor, "b", 5);
  server.beds = [...plates("A:a0"), ...plates("B:b0 C:", { groupId: "other" })];
  await pass(1000);
  expect([written(server.beds), document.settled]).toEqual(["A:a0 B:b5 C:", true]);
});
