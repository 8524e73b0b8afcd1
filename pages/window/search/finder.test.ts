// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  BedSchema,
  FolderSchema,
  HistoryService,
  JobSchema,
  PrinterSchema,
  WatchService,
} from "../../../protocol";
import { router } from "../../data/router.svelte";
import { serve } from "../../server/fake-server";
import { live } from "../../server/live.svelte";
import { Finder } from "./finder.svelte";
import { bedsFound, best, jobFound, printersFound } from "./results";

beforeEach(() => {
  // The typing pause and the server's delays are stepped by hand, so the tests can stop between an
  // ask and its answer.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A server that finds a print and a copy named like the search; a text with "late" takes longer. */
function searching() {
  const asked: string[] = [];
  // The text is noted before any delay or failure, so the list tells what was asked even when no
  // answer is taken.
  const answer = async (text: string) => {
    asked.push(text);
    if (text.includes("late")) await new Promise((resolve) => setTimeout(resolve, 1000));
    if (text.includes("fail")) throw new Error("no");
  };
  serve((routes) =>
    routes.service(HistoryService, {
      async listJobs({ text }) {
        await answer(text);
        return { jobs: [{ id: "j", name: text }] };
      },
      async searchUids({ text }) {
        await answer(text);
        return { matches: [{ uid: text, name: "Clip.stl", copy: 1 }] };
      },
    }),
  );
  return asked;
}

/**
 * Both steps are needed: the query filters printers and beds and lets server results show at all,
 * while ask() starts the server's search.
 */
function type(finder: Finder, text: string) {
  finder.query = text;
  finder.ask(text);
}

const titles = (finder: Finder) => finder.results.map(({ title }) => title);

test("the server is asked once typing pauses, for copies by their letters", async () => {
  // The blank text asks nothing, and each later one cancels the timer before it, so only the last
  // reaches the server.
  const asked = searching();
  const finder = new Finder();
  for (const text of ["  ", "a", "a-b", "a-b c "]) type(finder, text);
  expect(finder.busy).toBe(true);
  await vi.advanceTimersByTimeAsync(160);
  // Prints are searched by the trimmed text, copies by its letters alone: "a-b c" becomes "abc".
  expect(asked).toEqual(["a-b c", "abc"]);
  expect(titles(finder)).toEqual(["a-b c", "ABC"]);
  // The server counts copies from 0 and people from 1, so copy 1 reads as "copy 2"; the file's
  // extension is dropped.
  expect(finder.results[1]?.where).toBe("History · Clip · copy 2");
  // Two letters are too few for a copy, so the copies found before are emptied and only the print
  // is left.
  type(finder, "ab");
  await vi.advanceTimersByTimeAsync(160);
  expect([titles(finder), finder.busy]).toEqual([["ab"], false]);
});

test("what belongs to another text is never shown", async () => {
  searching();
  const finder = new Finder();
  type(finder, "late");
  await vi.advanceTimersByTimeAsync(160);
  // The ask for "late" is under way and would answer 1000 ms after it was sent. Typing "clip"
  // raises the ask's number, so that answer is dropped when it comes.
  type(finder, "clip");
  await vi.advanceTimersByTimeAsync(2000);
  expect(titles(finder)).toEqual(["clip", "CLIP"]);
  // What has the new words too goes on standing there until the answer comes.
  type(finder, "clip late");
  // Neither the print nor the copy of "clip" holds "late", so both go at once, before the server
  // is asked.
  expect(titles(finder)).toEqual([]);
  type(finder, "cli");
  await vi.advanceTimersByTimeAsync(160);
  type(finder, "cl");
  // "cli" and "CLI" both hold "cl", so they stay through the typing pause.
  expect(titles(finder)).toEqual(["cli", "CLI"]);
  // So few letters are no copy's: nobody waits for an answer to see that.
  vi.advanceTimersByTime(160);
  // The timer has fired, but no answer has been taken yet: the copy is removed before the search
  // first awaits, while the old print waits for its successor.
  expect(titles(finder)).toEqual(["cli"]);
  type(finder, "late");
  await vi.advanceTimersByTimeAsync(1100);
  type(finder, "late clip");
  // The answer to "late" is due at 1160 ms and the next ask at 1260 ms; this stops at 1200 ms. The
  // old answer is refused although the new ask has not been sent, because the number rises on
  // typing.
  await vi.advanceTimersByTimeAsync(100);
  expect(titles(finder)).toEqual([]);
  type(finder, "fail");
  await vi.advanceTimersByTimeAsync(160);
  // An error thrown in the handler reaches the client as "internal error", without its own text.
  // The lists are empty and the search no longer counts as busy.
  expect([titles(finder), finder.busy, finder.problem]).toEqual([[], false, "internal error"]);
  type(finder, "late");
  await vi.advanceTimersByTimeAsync(160);
  // Closing while an answer is on its way must make that answer void, or it would fill a search
  // that is already blank.
  finder.close();
  await vi.advanceTimersByTimeAsync(2000);
  expect([finder.prints, finder.query, finder.busy, finder.problem]).toEqual([[], "", false, ""]);
});

test("a picked result is opened and the search starts blank again", () => {
  const finder = new Finder();
  finder.toggle();
  finder.query = "x";
  // The id has a colon of its own, so the route comes out right only if the result's id is cut at
  // its first colon.
  const [found] = printersFound([create(PrinterSchema, { id: "01:S", name: "X1" })], "x");
  if (found) finder.pick(found);
  expect([router.path, finder.open, finder.query]).toEqual(["/printers/01:S", false, ""]);
});

test("a printer's report draws no result again that it does not change", async () => {
  const report = (wifiDbm: number, name = "Alder") =>
    ({ event: { case: "printer", value: { id: "a", name, wifiDbm } } }) as const;
  serve((routes) =>
    routes.service(WatchService, {
      async *watch() {
        yield* [report(-40), { event: { case: "change", value: {} } } as const];
        // The first of these changes only the signal, which no result shows; the second changes
        // the name, which one does.
        for (const next of [report(-50), report(-50, "Alder 2")]) {
          await new Promise((resolve) => setTimeout(resolve, 1000));
          yield next;
        }
      },
    }),
  );
  const finder = new Finder();
  finder.query = "alder";
  live.start();
  await vi.advanceTimersByTimeAsync(500);
  const { results } = finder;
  expect(titles(finder)).toEqual(["Alder"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(live.printer("a")?.wifiDbm).toBe(-50);
  // The very same array is expected, not an equal one: that identity is what keeps the list from
  // being drawn again.
  expect(finder.results).toBe(results);
  await vi.advanceTimersByTimeAsync(1000);
  expect(titles(finder)).toEqual(["Alder 2"]);
});

test("names are ranked by where the words of the search stand", () => {
  const names = ["rex1", "Old Bench-X1", "X2", "x1 bench"];
  // "x1 bench" begins with the search, "Old Bench-X1" has a word that does, "rex1" merely holds
  // it, and "X2" drops out.
  expect(best(names, (name) => [name], " X1 ")).toEqual(["x1 bench", "Old Bench-X1", "rex1"]);
  // Both names have words beginning with "ben" and "x", so they rank the same and keep the order
  // they were given in.
  expect(best(names, (name) => [name], "ben x")).toEqual(["Old Bench-X1", "x1 bench"]);
  expect(best(names, (name) => [name], " ")).toEqual([]);
  // Accents are folded away before names are compared.
  expect(best(["Mill", "Müller"], (name) => [name], "muller")).toEqual(["Müller"]);
});

test("a print that nobody knows the printer or time of is found all the same", () => {
  expect(jobFound(create(JobSchema, { id: "j" }), [])).toMatchObject({
    title: "A print",
    where: "History · a printer · Not known",
  });
});

test("beds of one name are told apart by where they lie", () => {
  const folder = (id: string, name: string, parentId = "") =>
    create(FolderSchema, { id, name, parentId });
  // "Round" is its own parent: the walk up the folders has to end there and name it once.
  const folders = [folder("k", "Kitchen"), folder("v", "v2", "k"), folder("o", "Round", "o")];
  // The first bed lies in no folder and the last in one that does not exist; both leave the folder
  // out of the text.
  const beds = ["", "v", "o", "gone"].map((folderId) =>
    create(BedSchema, { id: folderId, title: "Hooks", folderId, target: { any: true } }),
  );
  expect(bedsFound(beds, folders, [], "hooks").map(({ where }) => where)).toEqual([
    "Beds · for any printer",
    "Beds · Kitchen › v2 · for any printer",
    "Beds · Round · for any printer",
    "Beds · for any printer",
  ]);
});
