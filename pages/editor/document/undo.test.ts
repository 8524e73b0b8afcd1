// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Bed } from "../../../protocol";
import { Editor } from "../editor";
import { move, open, part, plates, wait, written } from "../test-editor";
import { movedAway } from "./fake-beds";

// Undo starts saves without awaiting them, and some tests hold the server back for 100 ms. With
// fake timers the test decides how far each of these has got.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Even with 0 ms this lets waiting promise callbacks run, so a save that undo has started but not
 * awaited can get its answer before the test looks.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

// Steps are done anew on the plates as they are now, not swapped for a stored copy. That is why n1
// and m2, which others added, outlast every undo and redo here.
test("undo takes back what was done here, not what others did to the same plates", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0 B:"));
  await move(editor, "a", 5);
  await editor.edits.remove(["b"]);
  await document.allSaved();
  server.change("set", plates("A:a5 n1 B:m2"));
  await document.load();
  await document.undo();
  await document.undo();
  // Two edits were made, so this third undo finds no step. There is no version before the first
  // one either, so it returns without changing anything.
  await document.undo();
  await document.allSaved();
  expect(kept()).toBe("A:a0 b0 n1 B:m2");
  expect([document.canUndo, document.canRedo]).toEqual([false, true]);
  await document.redo();
  await document.redo();
  expect(written(document.plates)).toBe("A:a5 n1 B:m2");
  await document.undo();
  await move(editor, "n", 3);
  // Undoing the removal of b left it to be done again. The new edit to n discards that, as it may
  // not fit what has been done since.
  expect(document.canRedo).toBe(false);
  // Once nothing is left to take back, the server is not asked for more.
  server.versionsFail = true;
  // Two steps are left: the move of a and the move of n. The third round finds none and sees that
  // the version before is 0, so it returns ahead of reading the versions, which would now throw.
  for (const left of [true, true, false]) {
    expect(document.canUndo).toBe(left);
    await document.undo();
    await document.allSaved();
  }
});

// This makes 103 edits, a2 to a104, so the first three drop out of the steps. A hundred undos lead
// from a104 to a4 and no further.
test("of very many edits the last hundred can be undone, and nothing that was before them", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0"));
  // Gives the bed an older version on the server, so that there is something undo could wrongly
  // jump to once its steps run out.
  server.change("set", plates("A:a1"));
  await document.load();
  for (let x = 2; x <= 104; x++) await move(editor, "a", x);
  await document.allSaved();
  await document.readVersions();
  for (let steps = 0; steps < 99; steps++) await document.undo();
  expect([written(document.plates), document.canUndo]).toEqual(["A:a5", true]);
  await document.undo();
  await document.allSaved();
  // Once an edit is added to full steps, the plates from before are set to an empty list. No
  // version is then offered, as going from a4 to a0 would skip the three edits that were dropped.
  expect([kept(), document.canUndo]).toEqual(["A:a4", false]);
});

// A refused undo goes back among the steps to undo, and a refused redo among those to redo, so
// pressing again tries the same step.
test("what could not be undone or done again stays the next to be", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0"));
  await move(editor, "a", 5);
  await move(editor, "b", 6);
  await document.allSaved();
  const refuse = () => "Not now";
  server.refuses = refuse;
  await document.undo();
  // Undo is over once the edit is shown, while its save is still on its way. The refusal arrives
  // here, and with it b returns from b0 to b6.
  await pass();
  expect([kept(), document.canRedo]).toEqual(["A:a5 b6", false]);
  server.refuses = () => undefined;
  await document.undo();
  await pass();
  expect(kept()).toBe("A:a5 b0");
  server.refuses = refuse;
  await document.redo();
  await pass();
  expect([kept(), document.canRedo]).toEqual(["A:a5 b0", true]);
});

// The first refusal leaves the step where it was, as it may be a passing one. The second takes it
// out, so that it cannot block the older steps for good.
test("undo passes by a step that is refused again and again, and says so", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0"));
  await move(editor, "a", 5);
  await editor.edits.remove(["b"]);
  await document.allSaved();
  // Another bed has its id by now.
  server.refuses = ({ sets }) =>
    written(sets[0]?.beds ?? []).includes("b0") ? "Hooks already has the id" : undefined;
  const undo = async () => {
    await document.undo();
    await pass();
    return [kept(), document.refused];
  };
  expect(await undo()).toEqual(["A:a5", "Hooks already has the id"]);
  const passed = "Hooks already has the id. That step is passed by from now on.";
  expect(await undo()).toEqual(["A:a5", passed]);
  // The third press reaches the move of a. Saving that does not bring b0 back, so the server
  // accepts it and the message is cleared.
  expect(await undo()).toEqual(["A:a0", ""]);
});

// A step that no longer changes anything shown is skipped within the same press, and it must not
// turn up among the steps to redo.
test("what undo has passed by, as others had taken it elsewhere, is not done again", async () => {
  const { server, document, editor } = await open(plates("A:a0 B:b0"));
  await move(editor, "a", 5);
  const more = (now: Bed[]) =>
    now.map((one) => (one.id === "B" ? { ...one, items: [...one.items, part("n1")] } : one));
  await document.act("", more);
  await document.allSaved();
  const [a, b] = server.beds;
  // Plate B now belongs to a set that this document does not show, so the step that put n1 on it
  // has nothing left to work on.
  server.change("set", a ? [a] : []);
  server.change("other", b ? [b] : []);
  await document.load();
  // One press passes the step on B and takes back the move of a, from a5 to a0.
  await document.undo();
  expect(written(document.plates)).toBe("A:a0");
  await document.redo();
  await document.redo();
  expect([written(document.plates), document.canRedo]).toEqual(["A:a5", false]);
});

test("undo goes back a version while nothing was done here, and no further after", async () => {
  const { server, document, kept } = await open(plates("A:a0"));
  const other = new Editor("A");
  await other.document.load();
  await move(other, "a", 5);
  await other.document.allSaved();
  await Promise.all([document.load(), document.readVersions()]);
  expect(document.canUndo).toBe(true);
  await document.undo();
  // Going back does not rewind the number: a0 was version 1, a5 version 2, and restoring version 1
  // makes version 3.
  expect([kept(), server.version("set")]).toEqual(["A:a0", 3]);
  await document.undo();
  await document.allSaved();
  // The restore was recorded as a step, so the second undo takes it back. No version is offered
  // after that, or undo would swing between a0 and a5 for ever.
  expect([kept(), document.canUndo]).toEqual(["A:a5", false]);
  await document.goBack(1);
  expect(kept()).toBe("A:a0");

  // Whichever of its plates that was about; the versions of another bed are others.
  server.change("set", plates("A:a0 B:b0"));
  server.change("other", plates("C:c0"));
  server.change("other", plates("C:c5"));
  const beside = new Editor("A", ["set", "other"]).document;
  await beside.load();
  await beside.readVersions();
  // Undo notes the plate that is open as it is pressed. When its turn comes C is open, whose set
  // has other versions, so it throws rather than change a bed that nobody asked about.
  const undone = beside.undo();
  beside.open("C");
  await expect(undone).rejects.toThrow("Another plate is open by now");
  expect(written(beside.plates)).toBe("A:a0 B:b0 C:c5");
  beside.open("A");
  await beside.undo();
  expect(written(beside.plates)).toBe("A:a0 C:c5");

  // Others have done more since the versions were last told.
  const fresh = new Editor("A").document;
  await fresh.load();
  await fresh.readVersions();
  // The versions read above end before these two changes. Undo reads them again before it picks
  // one. From the old list it would have gone back past a8.
  server.change("set", plates("A:a8"));
  server.change("set", plates("A:a9"));
  await fresh.load();
  await fresh.undo();
  expect(written(fresh.plates)).toBe("A:a8");
});

// The versions here are a0, a1 and a2, numbered 1 to 3. Undo takes back the steps made here, then
// goes from version 3, where they began, to version 2.
test("undo goes on to the version from before the first edit here, unless others did more since", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0"));
  server.change("set", plates("A:a1"));
  server.change("set", plates("A:a2"));
  await document.load();
  const undo = async () => {
    await document.undo();
    await document.allSaved();
    await document.readVersions();
    return [kept(), document.canUndo];
  };
  await move(editor, "a", 5);
  await move(editor, "a", 6);
  expect([await undo(), await undo()]).toEqual([
    ["A:a5", true],
    ["A:a2", true],
  ]);
  // The first undo restores a1 and records that as a step. The second takes that step back, which
  // gives a2, and then nothing older is offered.
  expect([await undo(), await undo()]).toEqual([
    ["A:a1", true],
    ["A:a2", false],
  ]);

  const other = new Editor("A");
  await other.document.load();
  await move(other, "a", 7);
  await other.document.allSaved();
  server.change("set", plates("A:a7 n1"));
  await other.document.load();
  await other.document.undo();
  await other.document.allSaved();
  await other.document.readVersions();
  // The versions since a2 are not all by the same one: n1 came from others. Going back to a1 would
  // lose it, so undo stops here.
  expect([written(server.beds), other.document.canUndo]).toEqual(["A:a2 n1", false]);
});

// The version before is counted from the first edit made here just for sets that were changed
// here. For another set it is counted from the current version.
test("of beds opened together one that nothing was done to here goes back one version at most", async () => {
  const beds = [...plates("A:a0"), ...plates("B:b0", { groupId: "other" })];
  const { server, document, editor } = await open(beds, { view: ["set", "other"] });
  server.change("other", plates("B:b1"));
  await document.load();
  await move(editor, "a", 5);
  for (const there of ["B:b2", "B:b3"]) server.change("other", plates(there));
  await document.allSaved();
  await document.load();
  // The move of a sent its own set alone, so B's set counts as untouched here.
  expect(server.saves.map(({ sets }) => sets.length)).toEqual([1]);
  document.open("B");
  await document.readVersions();
  // The first undo takes back the move of a, though B is open. The second takes B from b3 to b2;
  // counted from when the first edit was made, at b1, it would have aimed at b0. The third takes
  // that restore back.
  for (const there of ["A:a0 B:b3", "A:a0 B:b2", "A:a0 B:b3"]) {
    await document.undo();
    await document.allSaved();
    expect(written(document.plates)).toBe(there);
  }
});

// In both cases the others act after undo has chosen a version and before the server restores it,
// so the version number sent along is out of date and the server reports a conflict.
test.each([
  ["goes back a version", plates("A:a5"), "Others have changed this bed meanwhile"],
  ["brings back what was deleted", [], ""],
])("what others do while undo %s is not lost", async (_, changed, said) => {
  const { server, document, kept } = await open(plates("A:a0"));
  const other = new Editor("A");
  await other.document.load();
  server.change("set", changed);
  await Promise.all([document.load(), other.document.load(), document.readVersions()]);
  server.beforeRestore = async () => {
    // The hook removes itself first, as the other editor's own undo restores a version too and
    // would otherwise run it again.
    server.beforeRestore = async () => {};
    if (other.document.gone) await other.document.undo();
    await other.document.act("", ([plate]) => [
      { ...(plate as Bed), items: [...(plate?.items ?? []), part("n1")] },
    ]);
    await other.document.allSaved();
  };
  const why = await document.undo().then(
    () => "",
    (failure) => failure.message,
  );
  // After a change the conflict is told and nothing is restored. After a deletion it counts as
  // success, as the others have already brought the bed back, with n1 on it.
  expect([why, kept()]).toEqual([said, changed.length > 0 ? "A:a5 n1" : "A:a0 n1"]);
});

// Version 1 holds a0 b0. The move of b is made at 50 ms, while the restore is still waiting, and
// must end up on the restored plates: a0 from the version, b6 from the edit.
test("what is done while the bed goes back a version is done on that", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0"));
  await move(editor, "a", 5);
  await document.allSaved();
  server.beforeRestore = () => wait(100);
  const gone = document.goBack(1);
  await pass(50);
  await move(editor, "b", 6);
  await pass(1000);
  await gone;
  expect(kept()).toBe("A:a0 b6");
});

test("a folder that the bed was moved to meanwhile does not go back in its place", async () => {
  const { server, document, editor } = await open(plates("A:a0"));
  server.change("other", plates("B:b0"));
  // This gives the other folder versions of its own with the same numbers as the bed's, so a
  // number alone does not tell whose version is meant.
  server.change("other", plates("B:b5"));
  await move(editor, "a", 5);
  await document.allSaved();
  await document.readVersions();
  server.before = () => wait(100);
  await move(editor, "a", 7);
  // The rejection comes while the timers advance below, so it is caught at once. Otherwise it
  // would count as unhandled before the test awaits it.
  const gone = document.goBack(document.current - 1).catch(String);
  await pass(50);
  const { beds } = server;
  server.change("set", []);
  server.change("other", beds);
  await pass(1000);
  expect(await gone).toBe("Error: This bed is in another folder now");
  expect(written(server.beds)).toBe("B:b5 A:a7");
});

// Undo and redo wait for a restore that is under way, then travel in the order pressed: back to a5
// b6, again to a0 b0, and back to a5 b6.
test("undo pressed while the bed goes back a version takes that back, and nothing older", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0"));
  await move(editor, "a", 5);
  await move(editor, "b", 6);
  await document.allSaved();
  server.beforeRestore = () => wait(100);
  const gone = document.goBack(1);
  await pass(50);
  // Neither does what was undone before come again.
  const pressed = [document.undo(), document.redo(), document.undo()];
  await pass(1000);
  await Promise.all([gone, ...pressed]);
  expect(kept()).toBe("A:a5 b6");
  // The two moves made before the restore are still steps of their own, so these presses take back
  // b and then a.
  await document.undo();
  await document.undo();
  await pass();
  expect([kept(), document.canUndo]).toEqual(["A:a0 b0", false]);
});

test("undo takes back what was done before it was pressed, however quickly more is done", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b0"));
  const other = new Editor("A");
  await other.document.load();
  await move(other, "a", 5);
  await other.document.allSaved();
  await Promise.all([document.load(), document.readVersions()]);
  // The second one takes back what the first did, as it does a moment later.
  await Promise.all([document.undo(), document.undo()]);
  await document.allSaved();
  // The two presses made versions 3 and 4: the first restored version 1, and the second found that
  // restore as a step and took it back.
  expect([kept(), server.version("set")]).toEqual(["A:a5 b0", 4]);

  const layout = document.act("arranged", async () => {
    await wait(1000);
    return plates("A:a5 b9");
  });
  // With no restore under way, undo takes its turn at once, without awaiting anything. If it
  // awaited even nothing, the move to a7 would get its turn first and be taken back in place of
  // the layout.
  const edits = [layout, document.undo(), move(editor, "a", 7)];
  await pass(1000);
  await Promise.all(edits);
  expect(written(document.plates)).toBe("A:a7 b0");
});

test("of two answers on the versions the newer counts, whichever comes first", async () => {
  const { server, document } = await open(plates("A:a0"));
  const answers: (() => void)[] = [];
  server.beforeVersions = () => new Promise((resolve) => answers.push(resolve));
  const read = [document.readVersions()];
  await pass();
  server.change("set", plates("A:a1"));
  await document.load();
  // The bed is at another version by now, so this is a new request and does not share the one
  // still waiting.
  read.push(document.readVersions());
  await pass();
  // The newer request is answered first. When the older answer follows, it is no longer the newest
  // reading and is dropped.
  for (const answer of answers.reverse()) {
    answer();
    await pass();
  }
  await Promise.all(read);
  expect(document.current).toBe(2);
});

test("the last plate that was deleted comes back with what was on it", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b1"));
  await editor.edits.deletePlate("A");
  await document.allSaved();
  await document.load();
  // The deletion was done here, so it is an ordinary step to take back, not a bed deleted by
  // others that needs a version restored.
  expect([kept(), document.gone, document.canUndo]).toEqual(["", true, true]);
  await document.undo();
  await document.allSaved();
  expect([kept(), document.gone, document.id]).toEqual(["A:a0 b1", false, "A"]);

  // Also when others delete the folder that it was in.
  await editor.edits.deletePlate("A");
  await document.allSaved();
  server.refuses = ({ sets }) =>
    sets[0]?.groupId === "set" ? movedAway("That folder is no longer there") : undefined;
  await document.undo();
  await document.allSaved();
  // The old set is refused, so the plate comes back in a set that bears its own id.
  expect([kept(), document.setId]).toEqual(["A:a0 b1", "A"]);
});

test("a bed that others delete comes back whole, whatever was done here before", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b1 c2 B:d3"));
  await move(editor, "a", 5);
  await editor.edits.remove(["c"]);
  await document.allSaved();
  server.change("set", []);
  await document.load();
  // The two steps made here are set aside while the bed is gone, as they say little of what was
  // deleted. Undo leads to the last version instead.
  expect([document.gone, document.canUndo]).toEqual([true, true]);
  // Which version was the last is not known: an older one would do harm.
  server.versionsFail = true;
  await expect(document.undo()).rejects.toThrow("The connection dropped");
  server.versionsFail = false;
  await document.undo();
  expect([kept(), document.gone]).toEqual(["A:a5 b1 B:d3", false]);
  // And what was done here can be undone again.
  await document.undo();
  // Bringing back what others deleted is not recorded as a step. The next undo therefore reaches
  // the removal of c, the last edit made here.
  expect(written(document.plates)).toBe("A:a5 b1 c2 B:d3");

  // Others may just have brought it back themselves, and gone on.
  await document.allSaved();
  server.change("set", []);
  await document.load();
  // The document has not loaded this yet and still takes the bed for deleted. Undo reads the
  // plates again before restoring, finds the bed there and leaves it alone.
  server.change("set", plates("A:a7 n8"));
  await document.undo();
  expect([kept(), document.gone]).toEqual(["A:a7 n8", false]);
});

test("all beds that were open together come back when others have deleted them", async () => {
  const beds = [...plates("A:a0"), ...plates("B:b0 C:", { groupId: "other" })];
  const { server, document, kept } = await open(beds, { view: ["set", "other"] });
  for (const id of ["set", "other"]) server.change(id, []);
  await document.load();
  // No versions have been read yet, so none is known to go back to, and undo is not offered until
  // they have been.
  expect([document.gone, document.canUndo]).toEqual([true, false]);
  await document.readVersions();
  await document.undo();
  // The set of the plate open is restored first, then each other set that was open with it, each
  // to the version before its own last one.
  expect([kept(), document.gone]).toEqual(["A:a0 B:b0 C:", false]);
});

test("a bed that others delete while an edit is on its way can be brought back", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0 b1"));
  server.before = () => wait(100);
  await move(editor, "a", 5);
  server.change("set", []);
  await pass(1000);
  expect([kept(), document.gone, document.canUndo]).toEqual(["", true, true]);
  await document.undo();
  // The server never kept the move to a5, so the version from before the deletion has a0.
  expect([kept(), document.gone]).toEqual(["A:a0 b1", false]);
});

test("a plate comes back to the top though it was made in a folder", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0", { groupId: "top" }));
  const id = await editor.edits.createPlate("A");
  document.open(id);
  await document.allSaved();
  server.beds = plates(`${id}:`, { groupId: id, version: 3 });
  await document.load();
  // Any save that still names a folder is turned down, so the plate can be kept again after the
  // redo just if it is sent without one.
  server.refuses = ({ sets }) =>
    sets.some(({ beds }) => beds.some(({ folderId }) => folderId))
      ? movedAway("That folder is no longer there")
      : undefined;
  await document.undo();
  await document.allSaved();
  await document.redo();
  await document.allSaved();
  expect(kept()).toBe(`${id}:`);
});

test("a deletion is taken back though others have put a part on the bed meanwhile", async () => {
  const { server, document, editor, kept } = await open(plates("A:a0"));
  const other = new Editor("A");
  await other.document.load();
  await editor.edits.deletePlate("A");
  await document.allSaved();
  // This editor has not loaded since the deletion, so it still shows the plate and can put a part
  // on it. The server ends up with the plate holding n1 alone.
  await other.document.act("", ([plate]) => {
    if (!plate) throw new Error("This bed is gone");
    return [{ ...plate, items: [...plate.items, part("n1")] }];
  });
  await other.document.allSaved();
  expect(written(server.beds)).toBe("A:n1");
  await document.undo();
  await pass(60_000);
  expect([kept(), document.refused]).toEqual(["A:a0 n1", ""]);
  // Unlike a plate whose folder is refused, this one goes back into the set it was deleted from.
  expect(server.beds[0]?.groupId).toBe("set");
});
