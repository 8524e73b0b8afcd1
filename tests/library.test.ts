/*
 * Uses the library as a person does, by mouse, keys and menus: folders, names, imports, and parts
 * that become beds. One application serves all the tests, and its home folder is a temporary one
 * into which they write files made here, a cube as STL and a project with one cube to a plate.
 * Held and refused calls stretch the moments in which a slow or failed answer could disturb what
 * somebody is doing. Beds renamed or moved by one test stay so for the next.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;
const folder = mkdtempSync(join(tmpdir(), "quarn-parts-"));

beforeAll(async () => {
  // With this folder as home, files written into it are what the page shows under "Home".
  app = await openApplication({ env: { HOME: folder } });
  // A drag goes by positions measured beforehand and does not scroll on its way, so both its ends
  // have to be in view. A tall window makes room for the list.
  await app.window.setViewportSize({ width: 1200, height: 1500 });
  await app.go("/library/beds");
});
afterAll(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

const list = () => app.window.locator("[data-files][aria-label=Beds]");
const item = (name: string) => list().getByRole("row").filter({ hasText: name });
const crumb = (name: string) =>
  app.window.getByRole("navigation", { name: "Where" }).getByText(name);
/** Where a row shows its name: in its middle there may be a button. */
const NAME = { position: { x: 60, y: 12 } };
const heading = (name: string) => app.window.getByRole("heading", { level: 1, name });
const press = (key: string) => app.window.keyboard.press(key);

/** Takes an item with the mouse and lets it go over another place. */
async function drag(from: ReturnType<typeof item>, to: ReturnType<typeof item>) {
  // Both places are measured before the button goes down, as the list may change its look once
  // something is being dragged.
  const [a, b] = [await from.boundingBox(), await to.boundingBox()];
  if (!a || !b) throw new Error("There is nothing to drag, or nowhere to put it.");
  const { mouse } = app.window;
  await from.hover({ position: { x: 60, y: a.height / 2 } });
  await mouse.down();
  // A short move comes first, so that the press is taken for a drag and not for a click: from 60
  // to 80 across and 8 down, in three steps. The long way to the target follows.
  await mouse.move(a.x + 80, a.y + a.height / 2 + 8, { steps: 3 });
  await mouse.move(b.x + b.width / 4, b.y + b.height / 2, { steps: 6 });
  await mouse.up();
}

/**
 * The three bits of n are x, y and z. For n = 5, binary 101, they are 1, 0 and 1, which gives the
 * corner [20, 0, 20].
 */
const CORNERS = [0, 1, 2, 3, 4, 5, 6, 7].map((n) =>
  [n & 1, (n >> 1) & 1, n >> 2].map((v) => v * 20),
);
/**
 * Three corner numbers to a triangle and two triangles to a side, twelve in all. The order of the
 * corners makes every triangle face outward, so changing it would turn a side inside out.
 */
const FACES = "0 2 1 1 2 3 4 5 6 5 7 6 0 1 4 1 5 4 2 6 3 3 6 7 0 4 2 2 4 6 1 3 5 3 7 5".split(" ");
/**
 * Starts a group at every third place and nothing at the others: six entries give the groups from
 * 0 and from 3.
 */
const threes = <T>(list: readonly T[]) =>
  list.flatMap((_, i) => (i % 3 ? [] : [list.slice(i, i + 3)]));

/** A slicer's project with a cube on each of its plates. */
function project(plates: string[]): Uint8Array {
  const vertices = CORNERS.map(([x, y, z]) => `<vertex x="${x}" y="${y}" z="${z}"/>`).join("");
  const triangles = threes(FACES)
    .map(([v1, v2, v3]) => `<triangle v1="${v1}" v2="${v2}" v3="${v3}"/>`)
    .join("");
  const objects = plates.map(
    (_, i) =>
      `<object id="${i + 1}"><mesh><vertices>${vertices}</vertices><triangles>${triangles}</triangles></mesh></object>`,
  );
  const items = plates.map((_, i) => `<item objectid="${i + 1}"/>`);
  // The number ties a plate's name to its object, so it has to be counted as in the objects and
  // items above. With "Left side" and "Right side", the second plate names object 2.
  const settings = plates.map(
    (name, i) =>
      `<plate><metadata key="plater_name" value="${name}"/><model_instance><metadata key="object_id" value="${i + 1}"/></model_instance></plate>`,
  );
  return zipSync({
    "3D/3dmodel.model": strToU8(
      `<model unit="millimeter"><resources>${objects.join("")}</resources><build>${items.join("")}</build></model>`,
    ),
    "Metadata/model_settings.config": strToU8(`<config>${settings.join("")}</config>`),
  });
}

/** The same cube as an STL file. */
function cube(): Uint8Array {
  // The normal is left at zero, and the side that a facet faces follows from the order of its
  // corners.
  const facets = threes(FACES).map((corners) => {
    // Corner "5" becomes "vertex 20 0 20". The numbers are kept as text for the project's XML, so
    // they are converted here to look up a corner.
    const points = corners.map((corner) => `vertex ${CORNERS[Number(corner)]?.join(" ")}`);
    return `facet normal 0 0 0 outer loop ${points.join(" ")} endloop endfacet`;
  });
  return strToU8(`solid cube\n${facets.join("\n")}\nendsolid`);
}

test("a folder is made, filled by the mouse and by keys, and emptied when it goes", async () => {
  await item("Little rockets").click(NAME);
  await press("Control+Shift+N");
  await app.window.getByRole("textbox", { name: "Name" }).fill("Presents");
  await press("Enter");
  await item("Presents").waitFor();
  await drag(item("Little rockets"), item("Presents"));
  await item("Presents").filter({ hasText: "1 bed" }).waitFor();
  await item("Presents").dblclick(NAME);
  await item("Little rockets").waitFor();
  // Letting go over the path above the list moves the bed out of the folder that is open. No row
  // at all may then be left in it.
  await drag(item("Little rockets"), crumb("Beds"));
  await list().getByRole("row").waitFor({ state: "detached" });

  // By the keyboard alone: back, a bed taken along, into the folder, and put there.
  await list().focus();
  await press("Control+ArrowUp");
  // Letters typed while the list has the keyboard pick the row that begins with them, so the cut
  // takes this bed.
  await app.window.keyboard.type("little");
  await press("Control+x");
  await app.window.keyboard.type("presents");
  await press("Enter");
  await press("Control+v");
  await item("Little rockets").waitFor();
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await app.window.getByRole("tab", { name: /^Empty bed/ }).waitFor();
  // The new bed was made while "Presents" was open, so going back has to show it in that folder.
  await app.desktop({ do: "menu", item: "View/Back" });
  await item("Empty bed").waitFor();

  await press("Control+ArrowUp");
  await item("Presents").click({ ...NAME, button: "right" });
  // The deletion is held so that the sign of work can be seen. Unheld, it could be over before the
  // test looks.
  await app.hold("FolderService.DeleteFolder");
  await app.window.getByRole("menuitem", { name: "Delete folder" }).click();
  const working = app.window.getByRole("main").getByRole("img", { name: "Working" });
  await working.waitFor();
  await app.release();
  await item("Presents").waitFor({ state: "detached" });
  await working.waitFor({ state: "detached" });
  // The bed was in the folder when that was deleted, and has to turn up again in the list above
  // it.
  await item("Little rockets").waitFor();
});

test("Escape closes the menu in a line, and only then lets go of what is picked", async () => {
  const picked = list().getByRole("row", { selected: true });
  await item("Hooks for the hall").click(NAME);
  await item("Hooks for the hall").getByRole("button", { name: "More ways to queue" }).click();
  await app.window.getByRole("menuitem", { name: "Queue ready" }).waitFor();
  await press("Escape");
  // Both counts are taken after the first Escape: no menu is left, and one row is still picked.
  // The second Escape then clears that.
  expect([await app.window.getByRole("menu").count(), await picked.count()]).toEqual([0, 1]);
  await press("Escape");
  expect(await picked.count()).toBe(0);
});

test("a bed's new name stays when it is taken, and the old one when it is refused", async () => {
  const rename = async (name: string) => {
    await press("F2");
    await app.window.getByRole("textbox", { name: "Name" }).fill(name);
    await press("Enter");
  };
  await item("Oven knobs").click(NAME);
  await rename("Stove knobs");
  await item("Stove knobs").waitFor();
  // This applies to the second renaming. The name given by the first was accepted, and is the one
  // that has to come back.
  await app.refuse("BedService.SaveSets", "Names are kept by the office");
  await rename("Knobs");
  await app.window.getByRole("alert").filter({ hasText: "Names are kept by the office" }).waitFor();
  await item("Stove knobs").waitFor();
});

test("a name and a search go on being typed, whatever others do to the list", async () => {
  const { keyboard } = app.window;
  const field = app.window.getByRole("textbox", { name: "Name" });
  type Listed = { list: { id: string; title: string }[] };
  const { list: beds } = await app.simulation<Listed>({ list: "beds" });
  // Changes a bed in the simulation, as if somebody else had done it. The time is set a minute
  // ahead, so the change counts as later than what was done here.
  const others = (bed: string, title: string) => {
    const id = beds.find((one) => one.title === bed)?.id;
    return app.simulation({ bed: id, set: { title, updatedAt: String(Date.now() + 60_000) } });
  };
  await item("Phone stands").click(NAME);
  await press("F2");
  await keyboard.type("Gar");
  await others("Phone stands", "Tablet stands");
  await others("Next market", "The fair");
  // Once this row shows, the changes have reached the list, and the name field has lived through
  // them half typed.
  await item("The fair").waitFor();
  await keyboard.type("den");
  // "Gar" and "den" must meet in one field. Losing the keyboard in between, or taking over the
  // name given by others, would spoil the word.
  expect(await field.inputValue()).toBe("Garden");
  await press("Enter");
  await list()
    .getByRole("row", { name: /^Garden / })
    .waitFor();

  // The new folder is asked for but not yet there when the search is opened. When it comes, it
  // must not open its name field and draw the keyboard away.
  await app.hold("FolderService.CreateFolder");
  await press("Control+Shift+N");
  await press("Control+f");
  await keyboard.type("new f");
  await app.release();
  await item("New folder").waitFor();
  await keyboard.type("old");
  const search = app.window.getByRole("searchbox", { name: "Search Beds" });
  // The rest of the word went into the search, giving "new fold", and no name field is open.
  expect([await search.inputValue(), await field.count()]).toEqual(["new fold", 0]);
  // The search is left, as the tests that follow look for rows that it would hide.
  await search.press("Escape");
});

test("a project's plates become beds in a folder of their own, which is queued whole", async () => {
  const file = join(folder, "Shelf.3mf");
  writeFileSync(file, project(["Left side", "Right side"]));
  // The dialog's answer has to be ready before the import button opens it.
  await app.desktop({ do: "answer", dialog: "open", value: [file] });
  await app.window.getByRole("button", { name: "Import 3MF" }).click();
  await crumb("Shelf").waitFor();
  await item("Left side").waitFor();
  await crumb("Beds").click();
  // The folder stands in the list as one row and offers its two beds together. Both are then
  // reported as "Later ×2".
  await item("Shelf").getByText("Queue 2").click();
  await item("Shelf").getByText("Later ×2").waitFor();
  // Nor does a bed that is queued alone start by itself.
  await item("Hooks for the hall").getByRole("button", { name: "Queue", exact: true }).click();
  await item("Hooks for the hall").getByText("Later", { exact: true }).waitFor();
});

test("beds picked together are opened with all of their plates", async () => {
  await item("Hooks for the hall").click(NAME);
  // The Control key adds this row to the one already picked, and Enter opens both.
  await item("Fluted vase").click({ ...NAME, modifiers: ["Control"] });
  await press("Enter");
  for (const name of ["Hooks for the hall", "Fluted vase"])
    await app.window.getByRole("tab", { name }).waitFor();
});

test("a file of this computer comes onto a bed, and has a page with its versions and beds", async () => {
  const downloads = join(folder, "Downloads", "cad");
  mkdirSync(downloads, { recursive: true });
  writeFileSync(join(downloads, "Cube.stl"), cube());
  await app.go("/library/parts");
  const pane = app.window.getByRole("region", { name: "Add to the library" });
  const file = pane.getByRole("row").filter({ hasText: "Cube.stl" });
  await pane.getByText("Home", { exact: true }).dblclick();
  await pane.getByRole("radio", { name: "As a tree" }).click();
  for (const name of ["Downloads", "cad"])
    await pane.getByRole("button", { name: `Open ${name}` }).click();
  await file.waitFor();
  // The search reaches into folders below, so the row found has to say where its file lies.
  await pane.getByRole("searchbox", { name: "Search Home" }).fill("cube");
  // Held, the import stays at "0 of 1 brought in", long enough to see its progress and the button
  // that stops it.
  await app.hold("LibraryService.BringParts");
  await file.filter({ hasText: "in Home › Downloads › cad" }).dblclick();
  await pane.getByRole("progressbar", { name: "0 of 1 brought in" }).waitFor();
  await pane.getByRole("button", { name: /^Stop: / }).waitFor();
  await app.release();
  const parts = app.window.getByRole("grid", { name: "Parts", exact: true });
  const part = parts.getByRole("row").filter({ hasText: "Cube.stl" });
  const make = app.window.getByRole("button", { name: "New bed with it" });
  // Who has gone elsewhere meanwhile stays there, and is told; who comes back cannot ask for it twice.
  const goAway = async () => {
    await part.click();
    await make.click();
    await app.go("/history");
    await app.go("/library/parts");
    await part.click();
    expect(await make.isDisabled()).toBe(true);
    await app.go("/history");
    await app.release();
  };
  await part.waitFor();
  // The first round ends in a refusal, which has to be told on the history page as well. The
  // second is held without one and goes through.
  await app.refuse("LibraryService.BringParts", "The disk is full", "held");
  await goAway();
  await app.window.getByRole("alert").filter({ hasText: "The disk is full" }).waitFor();
  await app.go("/library/parts");
  await app.hold("LibraryService.BringParts");
  await goAway();
  const told = app.window.getByText("On a new bed: Cube.stl");
  await told.waitFor();
  // The bed is ready, but the page stays where the person went. Its message is what leads there
  // when clicked.
  await heading("History").waitFor();
  await told.click();
  await heading("Cube").waitFor();
  await app.go("/library/parts");
  await part.dblclick();
  await heading("Cube.stl").waitFor();
  const { window: page } = app;
  await page
    .getByRole("group", { name: "Revisions of this part" })
    .getByText("Revision 1")
    .waitFor();
  // The size comes from the cube's corners, which lie 20 apart along each axis.
  await page.getByRole("main").getByText("20 × 20 × 20 mm").first().waitFor();
  // The click accepts exactly one bed in this list, so the refused round must not have left one
  // behind.
  await page.getByRole("listbox", { name: "Beds that hold this part" }).getByRole("option").click();
  await expect.poll(() => heading("Cube").count()).toBe(1);
});
