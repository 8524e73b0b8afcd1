/*
 * Two people start quarn on an empty computer: one gets from the welcome to a finished print, the
 * other meets a start that fails and is mended. A new folder serves each test as both data and
 * home, and what lies in it before the application opens decides what is found. That is why the
 * tests open it themselves and not a hook. Opening again in the same test goes on with the same
 * folder, and the newest application is the one closed at the end.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { block, stlOf } from "../geometry/test-stl";
import { removeFolder } from "../tools/remove-folder";
import { type Application, openApplication } from "./application";

const JUNIPER = "01P00A431500882";

let data: string;
let app: Application;

/**
 * Whatever is passed here goes along as launch arguments, such as the path of a file to open.
 */
const open = async (...launch: string[]) => {
  app = await openApplication({ fresh: true, seed: "empty", data, env: { HOME: data }, launch });
};
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "quarn-first-"));
});
afterEach(async () => {
  // The folder goes after the application that works in it has closed.
  await app.close();
  await removeFolder(data);
});

/**
 * Looks inside the dialog alone and takes the whole name, so buttons of the page behind it need a
 * locator of their own.
 */
const press = (name: string) =>
  app.window.getByRole("dialog").getByRole("button", { name, exact: true }).click();
const titled = (name: string) => app.window.getByRole("heading", { name }).waitFor();
const says = (text: string) => app.window.getByText(text).waitFor();

test("someone with a new printer and a file gets from an empty computer to the first print", async () => {
  // Home is the data folder here, so this becomes the person's own Downloads, found by typing near
  // the end.
  mkdirSync(join(data, "Downloads"));
  writeFileSync(join(data, "Downloads", "Doorstop.stl"), stlOf(block([0, 0, 0], [40, 20, 10])));
  await open();
  await titled("Welcome to quarn");
  await press("Use standalone on this computer");
  // The page begins anew once quarn runs here.
  await says("Nothing to do here: quarn found it.");
  await press("Continue");

  const juniper = app.window.getByRole("option", { name: /^Juniper/ });
  await juniper.waitFor();
  // A long list scrolls in the card, also in the smallest window.
  await app.window.setViewportSize({ width: 860, height: 540 });
  const card = app.window.getByRole("dialog");
  // From 40 to 500 in a window 540 high, the card leaves 40 pixels free above and below.
  expect(await card.boundingBox()).toMatchObject({ y: 40, height: 460 });
  const within = async (name: string) => {
    const box = await card.getByRole("button", { name }).boundingBox();
    // The button must end above the card's lower edge: one at 450 that is 40 high ends at 490 and
    // passes. One that has no box fails.
    return box !== null && box.y + box.height < 500;
  };
  expect(await within("Can’t see it? Enter its address")).toBe(true);
  await juniper.click();
  await titled("LAN Only and Developer Mode");
  // However quickly it is pressed, it stops at the last part.
  const quickly = (name: string) =>
    card.getByRole("button", { name, exact: true }).click({ clickCount: 8 });
  await quickly("Next");
  await app.window.getByRole("img", { name: /^The end of the Important Notice/ }).waitFor();
  await quickly("Back");
  await app.window.getByRole("img", { name: /^The settings tab/ }).waitFor();
  // One step on from the first picture is neither the start nor the end, so finding it again after
  // the restart shows that the place was kept.
  await press("Next");
  await app.window.getByRole("img", { name: "The WLAN page, with LAN Only Mode chosen" }).waitFor();
  await app.close();
  await open();
  await app.window.getByRole("img", { name: "The WLAN page, with LAN Only Mode chosen" }).waitFor();
  await app.window.getByRole("button", { name: /Read to the end/ }).click();
  await press("Continue");

  await titled("Type Juniper’s access code");
  // Only this test turns anything on at the printer's screen.
  await app.simulation({ printer: JUNIPER, set: { lanOnly: false } });
  const code = app.window.getByRole("textbox", { name: "Access code" });
  // One character short, this is turned down for its form. The next try has the full length and
  // gets as far as being refused.
  await code.fill("0000000");
  await code.press("Enter");
  await says("That is not an access code");
  await code.fill("00000000");
  await press("Add Juniper");
  await says("refused the access code");
  await code.fill("90617294");
  await code.press("Enter");
  // The code is accepted by now, and what still stands in the way is a setting on the printer.
  await says("Juniper still has LAN Only off.");
  await app.simulation({ printer: JUNIPER, set: { lanOnly: true } });
  await press("Check again");
  await says("Developer Mode is not on yet");
  await press("Show me again");
  await app.window.getByRole("img", { name: /Developer Mode chosen/ }).waitFor();
  // What is ticked is what the printer says now.
  const ticked = () => app.window.getByRole("img", { name: "Done" }).count();
  // Three are ticked with LAN Only on and Developer Mode off. None is left once LAN Only goes off,
  // though nothing is pressed in the window.
  await expect.poll(ticked).toBe(3);
  await app.simulation({ printer: JUNIPER, set: { lanOnly: false } });
  await expect.poll(ticked).toBe(0);
  await app.simulation({ printer: JUNIPER, set: { lanOnly: true } });
  await app.simulation({ printer: JUNIPER, set: { developerMode: true } });
  await press("Next");
  await press("Continue");
  await says("quarn can start prints on Juniper.");

  await press("Continue");
  await titled("Onshape and notifications");
  await press("Continue");
  await titled("quarn is ready");
  await press("Make a bed");

  // The keyboard is led to the files beside the new bed.
  const files = app.window.getByRole("grid", { name: "Folders and parts" });
  // Typed keys go to whatever has the focus, so typing before the list has it would be lost.
  await expect.poll(() => files.evaluate((list) => list === document.activeElement)).toBe(true);
  // The letters lead to the Downloads folder in the list, and Enter opens it.
  await app.window.keyboard.type("down");
  await app.window.keyboard.press("Enter");
  await files.getByRole("row").filter({ hasText: "Doorstop.stl" }).dblclick();
  await app.window.getByRole("heading", { level: 1, name: "Doorstop" }).waitFor();
  await app.window.getByRole("button", { name: "Queue", exact: true }).click();
  await app.window.getByText("Queued for later: Doorstop").click();
  // The print was put aside for later. This move is all that is done to it before it is expected
  // among the printed ones.
  await app.window.getByLabel("Move Doorstop in the queue").press("ArrowUp");

  // Makes simulated time run fast enough for a whole print to end while the test waits.
  await app.simulation({ speed: 1000 });
  await app.window.getByText("A plate waits to be cleared").click();
  await app.window.getByRole("button", { name: "Mark clear" }).click();
  await app.desktop({ do: "menu", item: "View/History" });
  const prints = app.window.getByRole("listbox", { name: "Prints", exact: true });
  await prints.getByRole("option", { name: /^Doorstop.*Printed/ }).waitFor();
});

test("someone whose quarn cannot start is told why, tries again, and still has the file opened first", async () => {
  // No folder can be made where a file of that name lies, so the start fails until the file is
  // removed.
  writeFileSync(join(data, "host"), "a file where its folder should be");
  const part = join(data, "Doorstop.stl");
  writeFileSync(part, stlOf(block([0, 0, 0], [40, 20, 10])));
  await open(part);
  await press("Use standalone on this computer");
  await says("quarn did not start on this computer.");
  // The application stays open, so the next try has to succeed without a new launch.
  rmSync(join(data, "host"));
  await press("Try again");
  // The page begins anew once quarn runs here.
  await says("Nothing to do here: quarn found it.");
  // The file given at launch has its tab by now, though another is in front.
  await app.window.getByRole("tab", { name: "Doorstop.stl", selected: false }).click();
  await app.window.getByRole("button", { name: "New bed with it" }).waitFor();
});
