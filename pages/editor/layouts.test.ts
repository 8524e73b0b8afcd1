// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type Bed,
  BedItemSchema,
  BedPlateSchema,
  BedState,
  LibraryService,
  PlacementSchema,
  SliceSettingsSchema,
} from "../../protocol";
import { entryParts } from "../incoming/asked-parts";
import { Editor } from "./editor";
import { pace } from "./engine-calls/fake-layouts";
import * as engine from "./engine-calls/layouts";
import { move, open, plates, wait, written } from "./test-editor";
import { platesShown } from "./view/plates-shown.svelte";

// Vitest hoists this call above the imports, so the factory loads the fake itself. Only put and
// arrange are wrapped in vi.fn: tests can replace one call of theirs, while the fake's other
// functions run as they are.
vi.mock("./engine-calls/layouts", async () => {
  const fake = await import("./engine-calls/fake-layouts");
  return { ...fake, put: vi.fn(fake.put), arrange: vi.fn(fake.arrange) };
});

beforeEach(() => {
  vi.useFakeTimers();
  // Shared by the whole module, and some tests set it to wait or to fail, so each starts again
  // with an engine that answers at once.
  pace.wait = async () => {};
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Moves the fake clock and lets promises settle in between; with 0 it runs only what is already
 * due.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const names = (list: readonly Bed[]) => list.map(({ items }) => items.map(({ name }) => name));
/**
 * With no mesh hash and without ownId, paste remembers no mesh and restores no uid for these.
 */
const pasted = (...names: string[]) =>
  names.map((name) => ({ item: create(BedItemSchema, { name }), mesh: "", ownId: false }));

test("a slow layout says that it works, and loses nothing that came meanwhile", async () => {
  const { server, editor, kept } = await open(plates("A:a5 b7"));
  server.before = () => wait(100);
  pace.wait = () => wait(1000);
  await move(editor, "a", 6);
  const layout = editor.layouts.arrange(["A"]);
  // Not awaited, so that the move is asked for while the layout still runs. It takes effect after
  // the layout: b would lie at 10, but ends at 55.
  const moved = move(editor, "b", 55);
  // The sign is due after QUIET_MS, 150 ms: at 140 it is still off, and 20 ms later, at 160, it is
  // on.
  await pass(140);
  expect(editor.layouts.working).toBe("");
  await pass(20);
  expect(editor.layouts.working).toBe("arranged");
  // The answer of the save came while the engine was at it, and so does what others save now.
  server.change("set", [...plates("A:a6 b7 n1"), ...plates("B:m2")]);
  // The clock has to move before the promises are awaited, as nothing else fires the fake timers
  // that they wait for.
  await pass(5000);
  await Promise.all([layout, moved]);
  expect([kept(), editor.layouts.working]).toEqual(["A:a0 b55 n20 B:m2", ""]);
});

test("plates chosen together are laid out as one, but for one that prints", async () => {
  const { server, document, editor, kept } = await open([
    ...plates("A:a5 B:b7"),
    ...plates("C:c8", { state: BedState.PRINTING }),
  ]);
  editor.selection.openPlate("B", true);
  editor.selection.openPlate("C", true);
  expect(editor.selection.acting).toEqual(["A", "B", "C"]);
  // Several plates and no named parts go through #layTogether, which takes only held and queued
  // ones. So b joins a on A, B is left out of the result, and C keeps its part at 8.
  await editor.layouts.arrange(editor.selection.acting);
  await document.allSaved();
  expect(kept()).toBe("A:a0 b10 C:c8");
  expect(server.saves[0]?.what).toBe("arranged");
  expect(editor.selection.picked).toEqual(["A", "C"]);
  // The whole layout is one step: taking it back also restores the plate that it removed.
  await document.undo();
  expect(written(document.plates)).toBe("A:a5 B:b7 C:c8");
});

test("only plates that print alike share parts", async () => {
  const settings = (filament: string, partGap = 0) => ({
    settings: create(SliceSettingsSchema, { filament, partGap }),
  });
  const beds = [
    ...plates("A:a5", settings("PLA")),
    ...plates("B:b7", settings("PETG")),
    ...plates("C:c8", settings("PLA", 2)),
  ];
  // The first way goes through #layAll and the second through #layTogether; both must split the
  // plates into the same pools. The filament keeps b apart, while a different partGap does not
  // keep c from A.
  const ways = [
    (editor: Editor) => editor.layouts.arrangeAll(),
    (editor: Editor) => editor.layouts.arrange(["A", "B", "C"]),
  ];
  for (const way of ways) {
    const { document, editor } = await open(beds);
    await way(editor);
    expect(written(document.plates)).toBe("A:a0 c10 B:b0");
  }
  // What has no room on its plate passes by those of another material, too.
  const { document, editor } = await open(beds);
  await editor.incoming.paste("A", pasted("1", "2", "3", "4", "5", "6"));
  // The parts from the test plates have empty names, so they vanish in the joined text. A holds a
  // and five new ones; the sixth skips B, which has another filament, and lands beside c on C.
  expect(names(document.plates).map((on) => on.join(""))).toEqual(["12345", "", "6"]);
  expect(editor.layouts.overflow).toEqual({
    on: ["A"],
    beside: document.plates[0]?.items.map(({ id }) => id),
    parts: document.plates[2]?.items.map(({ id }) => id).slice(-1),
  });
});

test("less room between parts is taken at once by a bed that has gone into a folder since", async () => {
  const settings = create(SliceSettingsSchema);
  const { server, document, editor } = await open(plates("A:a0 b0", { groupId: "top", settings }));
  // Replaces one call only, so that the layout after useCloser is the fake's own. The note is
  // needed as well: without one, #withLayout does not take over closer.
  vi.mocked(engine.arrange).mockImplementationOnce(async () => ({
    plates: plates("A:a0 B:b0", { groupId: "top", settings }),
    note: "One plate fewer would do.",
    closer: 2,
  }));
  await editor.layouts.arrange(["A"]);
  await document.allSaved();
  expect(server.beds.map(({ groupId }) => groupId)).toEqual(["folder of top", "folder of top"]);
  // The proposal is remembered by plate ids, and their groups are looked up now. Had it kept the
  // group "top", it would match no plate, since both are in "folder of top" by this time.
  await editor.layouts.useCloser();
  await document.allSaved();
  expect(server.beds.map((bed) => [written([bed]), bed.settings?.partGap])).toEqual([
    ["A:a0 b10", 2],
  ]);
});

test("less room between parts is proposed only where a plate would go with it", async () => {
  const proposed = async (state: BedState, other: string) => {
    const { editor } = await open([...plates("A:a0 b0", { state }), ...plates("B:c0")]);
    vi.mocked(engine.arrange).mockImplementationOnce(async (set) => ({
      plates: [
        ...plates("A:a0", { state }),
        ...plates("N:b0", { groupId: other }),
        ...set.slice(1),
      ],
      note: "One plate fewer would do.",
      closer: 2,
    }));
    await editor.layouts.arrange(["A"]);
    return editor.layouts.closer;
  };
  expect(await proposed(BedState.HELD, "set")).toBe(2);
  // These are not laid out with all others then, or only with those of their own set.
  expect(await proposed(BedState.QUEUED, "set")).toBe(0);
  // The new plate N is in another group than A, so #staysTogether finds two groups instead of one
  // and the proposal is dropped.
  expect(await proposed(BedState.HELD, "other")).toBe(0);
});

test("parts that others put on without a place get one, which is no step to take back", async () => {
  const { server, document, kept } = await open(plates("A:a5"));
  server.change("set", plates("A:a5 b"));
  // The next one comes while the first is given its place.
  const more = ["A:a5 b c"];
  server.before = async () => {
    // Emptying the list makes this change happen on the first call only; later calls find nothing
    // to send.
    for (const next of more.splice(0)) server.change("set", plates(next));
  };
  await document.load();
  await document.allSaved();
  // Only parts without a place are named to the engine, so a stays at 5 while b and c get the next
  // places, 10 and 20.
  expect([kept(), document.canUndo]).toEqual(["A:a5 b10 c20", false]);
});

test.each([
  ["finds new room", 20, false, 30],
  ["stays where a person has put it", 35, true, 35],
])("a part that others put theirs on meanwhile %s", async (_, there, byHand, place) => {
  const { server, document, editor } = await open(plates("A:a0"));
  // Others first take 10 and then also 20 or 35. In the first row that leaves 30 for x. In the
  // second x was moved to 35, which is no longer where the engine laid it, so placeMisplaced
  // leaves it there although m lies at 35 too.
  const others = ["A:a0 n10", `A:m${there} a0 n10`];
  server.before = async () => {
    const next = others.shift();
    if (next) server.change("set", plates(next));
  };
  await editor.incoming.paste("A", pasted("x"));
  if (byHand) await move(editor, editor.selection.chosen[0] ?? "", there);
  await pass(1000);
  expect(document.settled).toBe(true);
  const places = server.beds[0]?.items.map(({ placement }) => placement?.x);
  expect(places).toEqual([there, 0, 10, place]);
});

test("a part that finds no room on the smallest printer's plate is laid out again on the others'", async () => {
  const { server, document, editor, kept } = await open(plates("A:"));
  // The server answers a save with a plate of 256 by 256, or 65536 mm². That is more than the size
  // noted at the layout, which is what hasGrown looks for.
  server.kept = (bed) => ({ ...bed, plate: create(BedPlateSchema, { width: 256, depth: 256 }) });
  vi.mocked(engine.put).mockImplementationOnce(async ([plate], _, [item]) => {
    const placement = create(PlacementSchema, { x: -10 });
    return { plates: [{ ...plate, items: [{ ...item, placement }] } as Bed], note: "", closer: 0 };
  });
  await editor.incoming.paste("A", pasted("x"));
  await pass(1000);
  await document.allSaved();
  expect(kept()).toMatch(/^A:\w+0$/);
  // One undo removes the part altogether: finding it new room was no step of its own.
  await document.undo();
  expect(written(document.plates)).toBe("A:");
});

test("parts come where there is room, each as a part of its own", async () => {
  const { server, document, editor } = await open(plates("A:a5"));
  const textMarks = [{ id: "old", text: "Left" }];
  const item = create(BedItemSchema, { name: "red", uid: "lamp", uidCustom: true, textMarks });
  await editor.incoming.paste(
    "A",
    [false, true].map((ownId) => ({ item, mesh: "", ownId })),
  );
  await document.allSaved();
  expect(server.saves[0]?.what).toBe("pasted 2 parts");
  const [, first, second] = server.beds[0]?.items ?? [];
  // The copy that was not cut loses its uid. The cut one keeps "lamp", since no plate has a part
  // with that uid.
  expect([first?.uid, second?.uid, second?.uidCustom]).toEqual(["", "lamp", true]);
  expect(first?.textMarks[0]?.id).toMatch(/^[0-9a-f]{6}$/);
  expect(editor.selection.chosen).toEqual([first?.id, second?.id]);
  await editor.incoming.duplicate(["a"]);
  expect(new Set(document.plates[0]?.items.map(({ id }) => id)).size).toBe(4);
});

test("a part that comes is chosen unless the person has chosen or changed something since", async () => {
  const { document, editor } = await open(plates("A:a0 B:b0"));
  const { selection } = editor;
  selection.chosen = ["a"];
  const chosenAfter = async (meanwhile: () => void) => {
    pace.wait = () => wait(100);
    const done = editor.incoming.paste("A", pasted("x"));
    // Paste has already noted the selection when it was called, and the engine needs 100 ms more,
    // so this falls between asking for the part and its arrival.
    meanwhile();
    await pass(1000);
    await done;
    return selection.chosen;
  };
  const [made, ...others] = await chosenAfter(() => {});
  expect([others, made]).toEqual([[], document.plate("A")?.items.at(-1)?.id]);
  const choose = () => {
    selection.chosen = ["a"];
  };
  expect(await chosenAfter(choose)).toEqual(["a"]);
  expect(await chosenAfter(() => void editor.edits.change(["a"], { color: "#112233" }))).toEqual([
    "a",
  ]);

  // Nor is anything that is out of sight, also where every plate is drawn.
  platesShown.setIn(false, true);
  expect(await chosenAfter(() => selection.open("B"))).toEqual([]);
  // This setting outlives the editor, so it is put back for the tests that follow.
  platesShown.setIn(false, false);
});

test("parts on several plates are shown with all of them, until a plate is opened", async () => {
  const { editor } = await open(plates("A:a0 B:b0"));
  editor.selection.show(["a", "b"]);
  expect(editor.selection.chosen).toEqual(["a", "b"]);
  editor.selection.open("A");
  expect(written(editor.selection.drawn)).toBe("A:a0");
});

test("parts are brought in, and put on also when others fail or the engine does", async () => {
  const { server, document, editor } = await open(plates("A:a5"), {
    more: (router) =>
      router.service(LibraryService, {
        bringParts({ parts: [part] }) {
          const id = part?.source.case === "entryId" ? part.source.value : "";
          if (id === "bad") throw new Error("It has no faces");
          return { parts: [{ entry: { id, name: id }, revision: { id: "r" } }] };
        },
      }),
  });
  const entries = ["x", "bad", "y"].map((id) => ({ id, name: id }));
  await expect(editor.incoming.onto("A").addEntries(entries)).rejects.toThrow(
    "1 part of 3 could not be brought in, the rest are on the plate",
  );
  // The error comes only after x and y are put on, so the plate is already complete when the
  // rejection is seen.
  expect(names(document.plates)).toEqual([["", "x", "y"]]);
  const broken = new Error("The layout engine stopped. Try again.");
  pace.wait = () => Promise.reject(broken);
  await editor.incoming.onto("A").add(entryParts([{ id: "z", name: "z" }], 0), "z");
  await document.allSaved();
  expect(names(server.beds)).toEqual([["", "x", "y", "z"]]);
  const last = () => {
    const { placement, rotation } = document.plates[0]?.items.at(-1) ?? {};
    return [placement?.x, rotation?.x, editor.layouts.problem];
  };
  // Turning the part fails first, so it is put on without place or rotation and remembered as
  // unturned; then placeLoose fails too and keeps the message as the problem.
  expect(last()).toEqual([undefined, undefined, broken.message]);
  // It gets its place as soon as the engine works again, on the face that it prints best on.
  pace.wait = async () => {};
  // A second editor knows nothing of the first one's state, yet turns the part: which parts are
  // unturned is remembered outside the editor.
  const startedAnew = new Editor("A");
  await startedAnew.document.load();
  expect(startedAnew.document.plates[0]?.items.at(-1)?.rotation?.x).toBe(1);
  // The first editor tries again after AGAIN_MS, 5000 ms, and success clears its problem.
  await pass(5000);
  expect(last()).toEqual([30, 1, ""]);
  await document.undo();
  await document.redo();
  await document.load();
  await document.allSaved();
  await document.load();
  expect(last()).toEqual([30, 1, ""]);

  const stopped = expect(editor.incoming.onto("A").addEntries(entries)).rejects.toThrow("Stopped");
  // The batch joins the list before bring first waits, so it can be cancelled right after the
  // call. Nothing of it reaches the plate, which keeps its four parts.
  editor.incoming.coming[0]?.cancel();
  await stopped;
  expect([editor.incoming.coming, names(document.plates)[0]?.length]).toEqual([[], 4]);
});

test("an edit that the engine fails at changes nothing and stops no other", async () => {
  const { document, editor } = await open(plates("A:a5"));
  vi.mocked(engine.put).mockRejectedValueOnce(new Error("stopped"));
  // The expectation is attached before the move is awaited, so that the rejection has a handler
  // when it comes.
  const failed = expect(editor.incoming.paste("A", pasted("x"))).rejects.toThrow("stopped");
  await move(editor, "a", 6);
  await failed;
  await document.undo();
  // One undo takes back the move, and nothing is left after it: the failed paste added no step.
  expect([written(document.plates), document.canUndo]).toEqual(["A:a5", false]);
});
