/*
 * Parts are dropped, turned, labelled, dragged and pasted with real mouse, key and drag events,
 * and the simulation is asked what became of them. The tests share one application and build on
 * each other: the Doorstop of the first is used up to the switch test, and the Tag is later
 * copied. Looking up a part reads the last bed in the list, so a new bed made on the way moves all
 * later lookups to it. Clicks on a part are aimed by the yellow of its engraving.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { block, stlOf } from "../geometry/test-stl";
import { type Application, openApplication } from "./application";
import { middleOfYellow } from "./drawn";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app?.close());

interface Part {
  name: string;
  engrave?: boolean;
  placement?: { x?: number; yawDegrees?: number };
  textMarks?: { text: string }[];
}

const button = (name: string) => app.window.getByRole("button", { name, exact: true });
/**
 * Waits for the count on the selected tab, such as "1 part", which shows that the open bed has
 * taken in the last change.
 */
const holds = (words: string) =>
  app.window.getByRole("tab", { selected: true }).filter({ hasText: words }).waitFor();
const view = () => app.window.getByRole("application", { name: "The bed in 3D" }).locator("canvas");

/** A part of the bed that was made here. */
async function part(name: string): Promise<Part | undefined> {
  const { list } = await app.simulation<{ list: { items?: Part[] }[] }>({ list: "beds" });
  // The newest bed is expected at the end of the list. Of several parts whose names begin alike,
  // the first is returned.
  return list.at(-1)?.items?.find((one) => one.name.startsWith(name));
}

/**
 * Writes a block of this size as an STL file and lets it fall on the middle of the view. It
 * returns once the events are sent, so callers wait for the part themselves.
 */
async function drop(name: string, ...size: [number, number, number]) {
  const file = join(app.data, `${name}.stl`);
  writeFileSync(file, stlOf(block([0, 0, 0], size)));
  const { x, y, width, height } = (await view().boundingBox()) as DOMRect;
  const at = { x: x + width / 2, y: y + height / 2 };
  const drag = await app.window.context().newCDPSession(app.window);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await drag.send("Input.dispatchDragEvent", { type, ...at, data });
}

/** The part's middle, where its id is engraved, once that stands still. */
async function middleOfPart() {
  // No distance from NaN is less than 1, so the first look can never pass and at least two are
  // compared. The same holds while nothing yellow is drawn, as the middle is then 0 / 0.
  let last = { x: Number.NaN, y: Number.NaN };
  const moved = async () => {
    const { x, y } = last;
    last = await middleOfYellow(view());
    return Math.hypot(last.x - x, last.y - y);
  };
  // Two looks in a row must lie less than a pixel apart: from 400 to 400.5 passes, from 400 to 412
  // is looked at again.
  await expect.poll(moved, { interval: 300 }).toBeLessThan(1);
  return last;
}

async function clickPart() {
  const { x, y } = await middleOfPart();
  await app.window.mouse.click(x, y);
}

test("a new part is turned at once, clicked in its middle and deleted, and comes back", async () => {
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await app.window.getByText("Put parts on the bed").waitFor();
  await drop("Doorstop", 60, 60, 20);
  await holds("1 part");
  await button("Turn").waitFor();
  // Nothing has clicked the part yet, so this key works only if a new part is selected by itself.
  await app.window.keyboard.press("r");
  await expect.poll(async () => (await part("Doorstop"))?.placement?.yawDegrees).toBe(90);
  await clickPart();
  await app.window.keyboard.press("Delete");
  await holds("0 parts");
  await app.desktop({ do: "menu", item: "Edit/Undo" });
  await holds("1 part");
});

test("a text is added and typed at once", async () => {
  await clickPart();
  // The text typed below has several an "r" in it, the key that turns a selected part. An
  // unchanged placement shows that none of them went to the bed.
  const before = (await part("Doorstop"))?.placement;
  await button("Add text").click();
  await app.window.keyboard.type("For the door of room 12, upstairs");
  const texts = async () => (await part("Doorstop"))?.textMarks?.map(({ text }) => text);
  await expect.poll(texts).toEqual(["For the door of room 12, upstairs"]);
  await app.window.getByText("On the top, smaller to fit").waitFor();
  expect((await part("Doorstop"))?.placement).toEqual(before);
});

test("a part that arrives while another is turned leaves the keys to that one", async () => {
  // Held until the release below, so the Doorstop is clicked while it is alone. With two engraved
  // parts in view, the middle of all yellow could lie between them.
  await app.hold("LibraryService.BringParts");
  await drop("Wedge", 30, 20, 10);
  await clickPart();
  await app.release();
  await holds("2 parts");
  const turns = async () => [
    (await part("Doorstop"))?.placement?.yawDegrees ?? 0,
    (await part("Wedge"))?.placement?.yawDegrees ?? 0,
  ];
  // The Doorstop was turned in an earlier test, so its angle is compared with what it was and not
  // with a fixed number.
  const [doorstop, wedge] = await turns();
  await app.window.keyboard.press("r");
  await expect.poll(async () => (await turns())[0]).not.toBe(doorstop);
  // Checked after the Doorstop's turn has arrived, since before that an unturned Wedge would say
  // nothing.
  expect((await turns())[1]).toBe(wedge);
});

test("a switch is pressed off and on again at one place", async () => {
  const cut = app.window.getByRole("switch", { name: "Cut an engraved id into it" });
  // The pointer is placed once and stays. A click by locator would aim anew and hide a switch that
  // moves away under it.
  await cut.hover();
  for (const state of ["false", "true"]) {
    await app.window.mouse.down();
    await app.window.mouse.up();
    // The next press waits until this state is shown, so the two can't melt into one.
    await cut.and(app.window.locator(`[aria-checked=${state}]`)).waitFor();
  }
  await expect.poll(async () => (await part("Doorstop"))?.engrave).toBe(true);
});

test("a part that is found and added by mouse is turned at once, and that is taken back", async () => {
  await app.window.getByRole("radio", { name: "Library" }).click();
  const search = app.window.getByRole("searchbox", { name: "Search Library" });
  await search.pressSequentially("phone");
  await app.window.locator("[data-item]", { hasText: "Phone stand" }).click();
  // Many people press everything twice.
  await button("Add 1").dblclick();
  await app.window.getByRole("heading", { name: "Phone stand" }).waitFor();
  // A part without an angle counts as 0, so undoing may either set it back or leave it out.
  const yaw = async () => (await part("Phone stand"))?.placement?.yawDegrees ?? 0;
  await app.window.keyboard.press("r");
  await expect.poll(yaw).toBe(90);
  await app.window.keyboard.press("ControlOrMeta+z");
  await expect.poll(yaw).toBe(0);
  // The undo key took back the turn and left alone what was typed in the search.
  expect(await search.inputValue()).toBe("phone");
});

test("a small part is dragged by its middle", async () => {
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await app.window.getByText("Put parts on the bed").waitFor();
  await drop("Tag", 24, 14, 4);
  await holds("1 part");
  const { x, y } = await middleOfPart();
  const before = (await part("Tag"))?.placement?.x;
  await app.window.mouse.move(x, y);
  await app.window.mouse.down();
  // Five moves of 12 pixels each, as a drag passes through places on its way.
  await app.window.mouse.move(x + 60, y, { steps: 5 });
  await app.window.mouse.up();
  await expect.poll(async () => (await part("Tag"))?.placement?.x).not.toBe(before);
});

test("a copied part is pasted once, however long the keys are held down", async () => {
  const { keyboard } = app.window;
  await keyboard.press("ControlOrMeta+a");
  await keyboard.press("ControlOrMeta+c");
  await keyboard.down("ControlOrMeta");
  // Without a release between them, the first is a fresh press and the other three are repeats, as
  // from a key held down.
  for (let times = 0; times < 4; times++) await keyboard.down("v");
  await keyboard.up("v");
  await keyboard.up("ControlOrMeta");
  await holds("2 parts");
  // Further copies would be taken back first.
  await app.desktop({ do: "menu", item: "Edit/Undo" });
  await holds("1 part");
});

test("a plate that waits to be cleared is cleared", async () => {
  await app.window.getByText("A plate waits to be cleared").click();
  await button("Mark clear").first().click();
  await app.window.getByText("A plate waits to be cleared").waitFor({ state: "detached" });
});
