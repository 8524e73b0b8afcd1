/*
 * Works through the history of prints in one application shared by all tests: filtering and
 * saving, searching, marking as failed, noting, and printing again. Small helpers find things by
 * role and name at the moment of use, so they stay valid as the lists change. Answers of the quarn
 * are refused or held back at chosen moments to see what the page says meanwhile. A search or
 * filter may last from one test to the next, so the tests set or empty the search field
 * themselves.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";
import { doubleClick } from "./double-click";

let app: Application;
const folder = mkdtempSync(join(tmpdir(), "quarn-history-"));

beforeAll(async () => {
  app = await openApplication();
});
afterAll(async () => {
  // The application is closed before the folder that it saved into is removed.
  await app.close();
  rmSync(folder, { recursive: true });
});

const list = (name: string) => app.window.getByRole("listbox", { name, exact: true });
const prints = () => list("Prints").getByRole("option");
/**
 * Both texts must be in the same row. An empty name leaves out no row, which gives every print
 * marked "Printed".
 */
const printed = (name: string) => prints().filter({ hasText: name }).filter({ hasText: "Printed" });
/**
 * A plain name has to match whole. With a pattern, exact has no effect and the pattern alone
 * decides.
 */
const button = (name: string | RegExp) => app.window.getByRole("button", { name, exact: true });
const heading = (name: string) => app.window.getByRole("heading", { level: 1, name });
const press = (key: string) => app.window.keyboard.press(key);

test("the prints that a filter finds are saved, all of them", async () => {
  await app.go("/history");
  await button("Filter").click();
  await app.window.getByLabel("Outcome").selectOption("Failed or stopped");
  await press("Escape");
  // The saving must not begin before the filter has taken hold, which shows in no "Printed" row
  // being left.
  await expect.poll(() => prints().filter({ hasText: "Printed" }).count()).toBe(0);
  const file = join(folder, "failed.csv");
  // The answer is laid ready first, because the click on the button is what opens the save dialog.
  await app.desktop({ do: "answer", dialog: "save", value: file });
  await button("CSV").click();
  await expect.poll(() => button("CSV").isEnabled()).toBe(true);
  // The lines end in CRLF. Trimming drops the empty one at the end, and the slice drops the
  // header.
  const lines = readFileSync(file, "utf8").trim().split("\r\n").slice(1);
  // The page may show just a part of what the filter finds, so the file may have more rows than
  // the list, but never fewer.
  expect(lines.length).toBeGreaterThanOrEqual(await prints().count());
  // The outcome has to fill a field between two commas. Lines that break this are collected, so a
  // failure shows them.
  expect(lines.filter((line) => !/,(Failed|Stopped),/.test(line))).toEqual([]);
});

test("a search that is on its way is not said to find nothing", async () => {
  const search = app.window.getByRole("searchbox", { name: /^Name, note/ });
  const none = app.window.getByText("No prints match.");
  await search.fill("no such print");
  await none.waitFor();
  // The refusal is held until the release below. In between, the search has no answer, and "No
  // prints match." must go.
  await app.refuse("HistoryService.ListJobs", "the drive is away", "held");
  await search.fill("clips");
  await none.waitFor({ state: "detached" });
  await app.release();
  // The page also reads them again by itself, as prints go on.
  await app.hold("HistoryService.ListJobs");
  await app.window.getByText("The prints could not be read").waitFor();
  await button("Try again").click();
  await app.release();
  await prints().filter({ hasText: "Cable clips" }).first().waitFor();
  await search.fill("");
});

test("a print that looked to fail tells what was seen, and is printed again once", async () => {
  await prints().first().click();
  await button(/Looks like it is failing/).click();
  await app.window.getByText(/^Answered by ida, /).waitFor();
  await app.window.getByRole("figure").first().getByRole("img").waitFor();
  // Two quick clicks must queue the print once, which the count of Enqueue calls confirms.
  await doubleClick(button("Print again"));
  await app.window.getByText("Queued ready: ").waitFor();
  const { calls } = await app.simulation<{ calls: [] }>({ calls: "QueueService.Enqueue" });
  expect(calls).toHaveLength(1);
});

test("a print is marked failed and noted by keyboard, and a refusal loses nothing typed", async () => {
  await app.go("/history");
  await app.window.getByRole("searchbox").fill("Gears");
  await printed("Gears").first().click();
  await button("Mark failed…").press("Enter");
  // The text is typed without a click, so the sheet has to put the keyboard into its field when it
  // opens.
  await app.window.keyboard.type("warped");
  // Who closes the sheet before the answer has come hears it too.
  await app.refuse("QueueService.MarkFailed", "Somebody else is at it", "held");
  await press("Enter");
  // The order matters: sent, closed, and only then answered. The refusal finds no sheet to appear
  // in and has to come as an alert.
  await press("Escape");
  await app.release();
  const why = { hasText: "Somebody else is at it" };
  await app.window.getByRole("alert").filter(why).waitFor();
  await button("Mark failed…").press("Enter");
  // Opened again, the sheet still tells why the first try failed. Enter then sends it without
  // anything being typed anew.
  await app.window.getByRole("dialog").filter(why).waitFor();
  await press("Enter");
  await list("Attempts").getByText("Failed").waitFor();
  await app.window.getByText("Queued again: Gears").waitFor();

  await app.refuse("HistoryService.SetJobNote", "The disk is full");
  const note = app.window.getByRole("textbox", { name: "Note" });
  await note.fill("Squeaks in the attic");
  await note.press("Control+Enter");
  await app.window.getByRole("alert").filter({ hasText: "The disk is full" }).waitFor();
  // The same note is sent again as it stands in the field, so the refusal must not have emptied
  // it.
  await note.press("Control+Enter");
  await button("Save note").waitFor({ state: "detached" });
  await button("Back").click();
  // The words stand in another order than in the note, "Squeaks in the attic", and have to find it
  // all the same.
  await app.window.getByRole("searchbox").fill("attic squeaks");
  await expect.poll(() => prints().count()).toBe(1);
  await prints().click();
  expect(await note.inputValue()).toBe("Squeaks in the attic");
});

test("an earlier print says that it failed once it is marked so", async () => {
  await app.go("/history");
  await app.window.getByRole("searchbox").fill("");
  const earlier = button("Show earlier prints");
  await earlier.click();
  await expect.poll(() => prints().count()).toBeGreaterThan(60);
  // What is queued again comes on top and pushes the very last one out.
  const row = printed("").nth(60);
  // Only a print of another year tells its year.
  const when = /\w+ \d+(, \d{4})?, \d+:\d+ [ap]m/.exec((await row.textContent()) ?? "");
  // The time was read before this click because the row is found by its place among the printed
  // ones. Once marked failed, it is no longer one of them, and the same place would give another
  // print.
  await row.click();
  await button("Mark failed…").press("Enter");
  await press("Enter");
  await list("Attempts").getByText("Failed").waitFor();
  await button("Back").click();
  // The time, such as "Mar 4, 9:05 am" or "Mar 4, 2023, 9:05 am", finds the print again in the
  // list.
  await prints().filter({ hasText: when?.[0] }).filter({ hasText: "Failed" }).waitFor();
});

test("an id read off a part leads to its copy, which goes onto a new bed", async () => {
  await app.go("/history");
  const search = app.window.getByRole("searchbox");
  await search.fill("Drawer handles");
  await printed("Drawer handles").first().click();
  const uid = (await app.window.locator(".copies button").first().textContent()) ?? "";
  await app.go("/history");
  // Four characters are enough to search by: "A1B2C3D4" is sought as "A1B2". Others may begin
  // alike, so the whole uid picks the row.
  await search.fill(uid.slice(0, 4));
  await list("Copies by their uid").getByRole("option").filter({ hasText: uid }).click();
  await heading(uid).waitFor();

  // It comes as it was printed, whatever the part has become since.
  type Part = { id: string; name: string; latest: { id: string } };
  const { list: parts } = await app.simulation<{ list: Part[] }>({ list: "entries" });
  const { id, latest } = parts.find(({ name }) => name.startsWith("Drawer handle")) ?? {};
  // The part gets a newer revision here, while latest still holds the one read before. The new bed
  // must have exactly one item, with that older id.
  await app.simulation({ part: id, set: { latest: { ...latest, id: "newer" } } });
  await button("Print again").click();
  await heading("Drawer handle").waitFor();
  type Bed = { title: string; items: { revisionId: string }[] };
  const { list: beds } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
  const made = beds.find(({ title }) => title === "Drawer handle");
  expect(made?.items.map(({ revisionId }) => revisionId)).toEqual([latest?.id]);
});
