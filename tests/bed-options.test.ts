/*
 * Checks the options beside a bed by using them as a person would and then comparing what the page
 * shows with what the simulated server holds. The tests share one application, started once, so
 * beds changed by one test stay changed for those after it. Helpers find a plate by its name, lead
 * the window to it and read a choice. Changes reach the server some time after the click, so its
 * state is mostly polled. Where something must not happen, a fixed wait comes before a single
 * check.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { projectOf } from "../quarn/mesh/test-project";
import { type Application, openApplication } from "./application";

interface Part {
  uid?: string;
  uidCustom?: boolean;
  supports?: string;
  supportsOnlyMarked?: boolean;
  supportPaint?: { triangles: number[] };
}
interface Plate {
  id: string;
  name: string;
  settings: {
    process?: string;
    infillPercent?: number;
    supports?: string;
    overrides?: Record<string, string>;
  };
  items: Part[];
}

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app?.close());

/**
 * Asks the server anew on each call, so polling a function built on this sees later saves.
 */
const plates = async () => (await app.simulation<{ list: Plate[] }>({ list: "beds" })).list;

async function plate(name: string): Promise<Plate> {
  const found = (await plates()).find((one) => one.name === name);
  if (!found) throw new Error(`There is no ${name}.`);
  return found;
}

/**
 * Waits for the selected tab because the options belong to the selected plate. Without that, the
 * next step could change the plate that was open before.
 */
async function open(name: string) {
  await app.go(`/bed/${(await plate(name)).id}`);
  await app.window.getByRole("tab", { name, selected: true }).waitFor();
}

const choice = (name: string) => app.window.getByRole("combobox", { name, exact: true });
/**
 * Gives the text a person reads in the list, whereas inputValue() gives the option's value, such
 * as "off".
 */
const shown = (name: string) => choice(name).locator("option:checked").textContent();

/**
 * Control+a selects parts only while the plates have the keys, so the canvas is focused first. The
 * text "Engraved id" shows that the options of the selection have arrived.
 */
async function choosePart() {
  await app.window.getByRole("application", { name: "The bed in 3D" }).locator("canvas").focus();
  await app.window.keyboard.press("Control+a");
  await app.window.getByText("Engraved id", { exact: true }).waitFor();
}

test("plates that differ all get what is chosen for them and nothing else, and undo gives each its own back", async () => {
  const names = ["Hooks", "Shelf brackets", "Screwdriver rack"];
  const settings = async () => Promise.all(names.map(async (name) => (await plate(name)).settings));
  const before = await settings();
  // A plate without an infill of its own counts as 0 here, so the three read 0, 40 and 0. This mix
  // is what makes the choice say "Different on each".
  expect(before.map(({ infillPercent = 0 }) => infillPercent)).toEqual([0, 40, 0]);
  await open("Hooks");
  for (const name of names.slice(1))
    await app.window.getByRole("tab", { name }).click({ modifiers: ["Shift"] });
  expect(await shown("Infill")).toBe("Different on each");
  // What one of them has already goes to the others too.
  await choice("Infill").selectOption("40%");
  // Compares the whole settings, not just the infill, so a change to any other setting of the
  // three plates fails too.
  await expect.poll(settings).toEqual(before.map((one) => ({ ...one, infillPercent: 40 })));
  expect(await shown("Infill")).toBe("40%");
  await app.desktop({ do: "menu", item: "Edit/Undo" });
  await expect.poll(settings).toEqual(before);
});

test("an overhang is held up there alone, and is not said to be when that was refused", async () => {
  await open("Little rockets");
  const way = choice("How it is held up").first();
  // Refuses just the next save. The first "Normal" falls back to "off", and choosing the same
  // again goes through.
  await app.refuse("BedService.SaveSets", "The bed is being moved");
  await way.selectOption("Normal");
  await app.window.getByText("That change was not kept").waitFor();
  await expect.poll(() => way.inputValue()).toBe("off");
  await way.selectOption("Normal");
  const part = async () => (await plate("Little rockets")).items[0];
  await expect.poll(part).toMatchObject({ supports: "SUPPORTS_NORMAL", supportsOnlyMarked: true });
  expect((await part())?.supportPaint?.triangles.length).toBeGreaterThan(0);
});

test("an id of one's own is sent whole, and one that is taken stays where it was typed", async () => {
  const own = app.window.getByRole("textbox", { name: "An id of your own" });
  const vase = async () => (await plate("Fluted vase")).items[0];
  const taken = (await plate("Oven knobs")).items[0]?.uid ?? "";
  await open("Fluted vase");
  await choosePart();
  // Remembers the id the part has before anything is typed, to show that neither a half-typed nor
  // a refused id replaces it.
  const reserved = (await vase())?.uid;
  await own.fill("va");
  // That nothing was sent cannot be polled for, as the check would pass at once. The wait gives a
  // premature save time to show up.
  await app.window.waitForTimeout(700);
  expect((await vase())?.uid).toBe(reserved);
  await own.fill("Vase 1");
  await own.press("Enter");
  await app.window.getByText("Letters, digits and hyphens, up to 64 long").waitFor();
  await own.fill(taken);
  await own.press("Enter");
  await app.window.getByText("already has the id").waitFor();
  await own.blur();
  // Leaving the field must neither send the taken id again with success nor put the old one back
  // in its place.
  await app.window.waitForTimeout(1700);
  expect(await own.inputValue()).toBe(taken);
  expect((await vase())?.uid).toBe(reserved);
  await own.fill("Vase-1");
  // Leaving the field is enough to send the id, without Enter. It is kept in small letters:
  // "Vase-1" becomes "vase-1".
  await own.blur();
  await expect.poll(vase).toMatchObject({ uid: "vase-1", uidCustom: true });
});

test("a size that an id cannot have is refused with the reason, until another one is given", async () => {
  await open("Screwdriver rack");
  await choosePart();
  const size = app.window.getByRole("textbox", { name: "Size of their ids in mm" });
  const refusal = app.window.getByRole("alert").filter({ hasText: "from 2 to 15 mm" });
  await size.fill("1");
  // It may be the first digit of another one.
  await app.window.waitForTimeout(700);
  expect(await refusal.count()).toBe(0);
  await size.press("Enter");
  await refusal.waitFor();
  await size.fill("3");
  await size.press("Enter");
  await refusal.waitFor({ state: "detached" });
});

test("each bed's options are where they were left, and those of a new one at their beginning", async () => {
  // The position of one choice on the screen stands for how far the pane is scrolled. Turning the
  // wheel by 150 moves it up by 150 pixels, and a bed not yet scrolled shows it at the first
  // height again.
  const height = async () => Math.round((await choice("Infill").boundingBox())?.y ?? 0);
  await open("Shelf brackets");
  const first = await height();
  // The wheel acts on whatever is under the pointer, so the pointer has to be over the options
  // first.
  await choice("Infill").hover();
  await app.window.mouse.wheel(0, 150);
  await expect.poll(height).toBe(first - 150);
  await open("Screwdriver rack");
  await expect.poll(height).toBe(first);
  await open("Shelf brackets");
  await expect.poll(height).toBe(first - 150);
});

test("keys are for the plates from their heading and buttons, and for a list in that alone", async () => {
  const { keyboard } = app.window;
  const button = (name: string) => app.window.getByRole("button", { name, exact: true });
  const isOn = (name: string) => button(name).getAttribute("aria-pressed");
  await open("Screwdriver rack");
  await keyboard.press("p");
  expect(await isOn("Stop adding supports")).toBe("true");
  await keyboard.press("Escape");
  expect(await isOn("Move parts")).toBe("true");
  await button("See the slice").click();
  await keyboard.press("l");
  expect(await isOn("See the slice")).toBe("false");
  const edge = app.window.getByRole("separator", { name: "Resize the side pane" });
  const strip = app.window.getByRole("tablist", { name: "The plates" });
  // Two pixels from the corner of the strip, so the click lands on the strip itself and not on a
  // plate's tab.
  const besideCards = { position: { x: 2, y: 2 } };
  const lookAtChoices = async () => {
    await choice("Infill").click();
    await keyboard.press("Escape");
  };
  // After each of these the focus is somewhere other than the canvas, yet "p" must still start
  // adding supports and Escape must still return to moving parts.
  for (const press of [
    () => button("History").focus(),
    () => edge.click(),
    () => strip.click(besideCards),
    lookAtChoices,
  ]) {
    await press();
    await keyboard.press("p");
    expect(await isOn("Stop adding supports")).toBe("true");
    await keyboard.press("Escape");
    expect(await isOn("Move parts")).toBe("true");
  }
  // Opening and closing the list of Infill leaves the focus there, so Tab leads on to the next
  // choice, Walls.
  await keyboard.press("Tab");
  await choice("Walls").and(app.window.locator(":focus")).waitFor();

  const tab = app.window.getByRole("tab", { selected: true });
  await tab.filter({ hasText: "2 parts" }).waitFor();
  await app.window.getByRole("radio", { name: "Library" }).click();
  await app.window.getByRole("row").filter({ hasText: "Cable clip" }).click();
  await keyboard.press("Enter");
  await tab.filter({ hasText: "3 parts" }).waitFor();
  // In the library's list, Delete must not remove a part from the plate, and "s" jumps to a row
  // that begins with S instead of switching the supports view. The plate therefore still has 3
  // parts.
  await keyboard.press("Delete");
  await keyboard.press("s");
  const listed = app.window.getByRole("row", { selected: true });
  await expect.poll(() => listed.textContent()).toMatch(/^\s*S/);
  expect(await isOn("Show where supports will go")).toBe("false");
  expect(await tab.textContent()).toContain("3 parts");

  await app.window.getByRole("radio", { name: "1 plate" }).click();
  await button("Prints on: Any printer").click();
  await app.window.getByRole("menuitemcheckbox", { name: "Rowan" }).click();
  await keyboard.press("Escape");
  // With the menu closed the keys belong to the plates again, and the duplicate takes the plate
  // from 3 parts to 4.
  await keyboard.press("Control+d");
  await tab.filter({ hasText: "4 parts" }).waitFor();
});

test("a project's own infill and layers are told beside the choices, until one of these is made", async () => {
  const own = {
    print_settings_id: "Sturdy",
    sparse_infill_density: "35%",
    layer_height: "0.14",
    wall_loops: "0",
  };
  const file = join(app.data, "Sturdy.3mf");
  writeFileSync(file, projectOf([{}], own));
  await app.go("/library/beds");
  // The answer to the file dialog is set before the button that opens it is pressed.
  await app.desktop({ do: "answer", dialog: "open", value: [file] });
  await app.window.getByRole("button", { name: "Import 3MF" }).click();
  await app.window.getByText("35%", { exact: true }).waitFor();
  expect(await shown("Infill")).toBe("Its own");
  await choice("Infill").selectOption("100%");
  // Choosing an infill leaves the project's own walls as they were. Each of the project's values
  // gives way separately.
  expect(await shown("Walls")).toBe("Its own");
  await choice("Walls").selectOption("The preset's");
  const layers = app.window.getByText("With layers of 0.14 mm");
  await layers.waitFor();
  const process = "0.20mm Standard";
  // Picks the process that is already shown. Choosing it on purpose still replaces the project's
  // layers of 0.14 mm, so the note about them goes.
  await app.window.getByRole("button", { name: process }).click();
  await app.window.getByRole("option", { name: process }).click();
  await layers.waitFor({ state: "detached" });
  const settings = async () => (await plate("Sturdy")).settings;
  await expect.poll(settings).toMatchObject({ process, infillPercent: 100 });
  expect((await settings()).overrides).toBeUndefined();
});
