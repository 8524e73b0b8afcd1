/*
 * Drives the printer pages of one running application and checks what its window shows. The app
 * object from ./application works both ends: it clicks and types in the window, and it changes the
 * simulated printers or refuses and holds back replies of a named service method. A refusal or
 * hold has to be set before the click that sends the request. The tests share the application and
 * run in order, so names, faults and the window size carry over from one to the next.
 */
import type { Locator } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

interface Listed {
  id: string;
  name: string;
  plateClear?: boolean;
}

// One application for all: each test has printers of its own.
let app: Application;
// The first card is awaited here, so no test starts on a page that is still empty.
beforeAll(async () => {
  app = await openApplication();
  await app.window.setViewportSize({ width: 1300, height: 900 });
  await card("Alder").waitFor();
});
afterAll(() => app.close());

/**
 * Without exact, Playwright takes part of a name in either case, so "Clear" would also find "Mark
 * clear".
 */
const button = (name: string) => app.window.getByRole("button", { name, exact: true });
const card = (name: string) => app.window.getByRole("article", { name });
/**
 * The same words may stand in several places; first() keeps Playwright from failing on more than
 * one match.
 */
const says = (text: string | RegExp) => app.window.getByText(text).first().waitFor();

/**
 * Looks the printer up by the name it has now, so a renamed one is found under its new name only.
 * An unknown name gives an empty string.
 */
async function idOf(name: string): Promise<string> {
  const { list } = await app.simulation<{ list: Listed[] }>({ list: "printers", limit: 20 });
  return list.find((printer) => printer.name === name)?.id ?? "";
}

/**
 * Asks the browser what lies on top at the middle of the element's lower edge, one pixel inside.
 * With left 100, width 40 and bottom 300 that is the point 120, 299. Outside the window
 * elementFromPoint gives null, and under something else it gives that other element; both count as
 * not seen.
 */
const isSeen = (words: Locator) =>
  words.evaluate((element) => {
    const { left, width, bottom } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(left + width / 2, bottom - 1));
  });

test("a print is paused, resumed and stopped, and a refusal is said in the server's words", async () => {
  await app.go("/printers");
  await says("5 of 5 online");
  await card("Alder")
    .getByRole("button", { name: /^Alder/ })
    .click();
  await app.refuse("PrinterService.ControlPrint", "the lid is open");
  await button("Pause").click();
  await says("the lid is open");

  // The refusal was used up by the first press, so this one goes through.
  await button("Pause").click();
  await button("Resume").click();
  await button("Pause").waitFor();
  // count() does not wait. It is read after Pause has come back, when the resume is known to have
  // worked.
  expect(await app.window.getByText("The printer did not take that").count()).toBe(0);

  await button("See the plate large").click();
  await button("Open the bed").click();
  await app.window.getByRole("dialog").waitFor({ state: "detached" });
  await app.desktop({ do: "menu", item: "View/Back" });

  await button("Stop").click();
  const question = app.window.getByRole("dialog", { name: "Stop the print on Alder?" });
  const sure = question.getByRole("button", { name: "Stop", exact: true });
  await app.refuse("PrinterService.ControlPrint", "the door is open");
  // press() puts the focus on the button itself. The Enter after the refusal goes to the bare
  // keyboard instead, and so lands on whatever has the focus by then.
  await sure.press("Enter");
  await says("the door is open");
  // Whoever works by keyboard is still at the button.
  await app.window.keyboard.press("Enter");
  // Holding the reply makes the time between click and answer last, so that isDisabled(), which
  // does not wait, can look at it.
  await app.hold("PrinterService.ControlPrint");
  await sure.click();
  expect(await button("Stop").isDisabled()).toBe(true);
  await app.release();
  await says("Not printing");
});

test("a printer is renamed, marked broken and mended, and removed", async () => {
  await app.go(`/printers/${await idOf("Rowan")}`);
  const rename = async (name: string) => {
    await app.window.getByRole("heading", { level: 1 }).getByRole("button").click();
    await app.window.getByRole("textbox", { name: "Name" }).fill(name);
    await app.window.keyboard.press("Enter");
  };
  const titled = (name: string) => app.window.getByRole("heading", { level: 1, name }).waitFor();
  await app.refuse("PrinterService.RenamePrinter", "another printer is called Oak");
  await rename("Oak");
  await says("another printer is called Oak");
  await titled("Rowan");
  // What is typed counts for who goes elsewhere, and so does what comes of it.
  await app.refuse("PrinterService.RenamePrinter", "another printer is called Elm");
  // The steps of rename without its Enter: the field is left by going to another page, and that
  // has to send the name too.
  await app.window.getByRole("heading", { level: 1 }).getByRole("button").click();
  await app.window.getByRole("textbox", { name: "Name" }).fill("Elm");
  await app.window.getByRole("option", { name: "Queue" }).click();
  await says("The new name was not taken: another printer is called Elm");
  // Both names were refused, so the printer is still found as Rowan.
  await app.go(`/printers/${await idOf("Rowan")}`);
  await rename("Willow");
  await titled("Willow");

  // Saving goes on while the keys are pressed again.
  await app.hold("PrinterService.SetBroken");
  await button("Mark broken…").click();
  await app.window.getByRole("textbox", { name: "What is wrong" }).fill(" The fan is loud ");
  // The first press sends the note and its reply is held; the second comes while that request is
  // under way and must not send another.
  await app.window.keyboard.press("Meta+Enter");
  await app.window.keyboard.press("Meta+Enter");
  await app.release();
  await button("Mark mended").waitFor();
  const { calls } = await app.simulation<{ calls: { request: object }[] }>({
    calls: "PrinterService.SetBroken",
  });
  // One entry in the list shows that a single request was sent, and its note that the spaces
  // around the typed text were cut off.
  expect(calls.map(({ request }) => request)).toEqual([
    expect.objectContaining({ broken: true, note: "The fan is loud" }),
  ]);
  await says("The fan is loud");
  // A late answer leaves the sheet that was opened since.
  const mending = app.window.getByRole("dialog");
  await app.hold("PrinterService.SetBroken");
  await button("Mark mended").click();
  // The request of this sheet is held, the sheet is closed and a second one opened before the
  // reply is let go.
  await mending.getByRole("button", { name: "Mark mended" }).click();
  await mending.getByRole("button", { name: "Cancel" }).click();
  await button("Mark mended").click();
  await app.release();
  await button("Mark broken…").waitFor();
  // The locator is looked up anew at each use, so this is the second sheet. The click works only
  // if the late reply left it open.
  await mending.getByRole("button", { name: "Cancel" }).click();

  const remove = async () => {
    await button("Remove printer…").click();
    await button("Remove the printer").click();
  };
  await app.refuse("PrinterService.RemovePrinter", "it is being updated");
  await remove();
  await says("it is being updated");
  // Once it is under way nobody can ask for it again, and be told that there is no such printer.
  await app.hold("PrinterService.RemovePrinter");
  await remove();
  expect(await button("Remove printer…").isDisabled()).toBe(true);
  await app.release();
  // Removing leads back to the list. Cedar's card shows that the list is drawn, so that a count of
  // zero for Willow means something.
  await card("Cedar").waitFor();
  expect(await card("Willow").count()).toBe(0);
});

test("a printer is added by its address, and one that is heard by its access code", async () => {
  // Puts the queue into the history before the sheet is opened. The last step goes back once and
  // must land there, so adding printers may leave no further entries behind.
  await app.go("/queue");
  await app.go("/printers?add=1");
  const type = (name: string, text: string) =>
    app.window.getByRole("textbox", { name, exact: true }).fill(text);
  await button("Can’t see it? Enter its address").click();
  await type("Address", "192.168.1.46");
  await type("Serial number", " 0300ca510400273");
  await type("Access code", "00000000");
  await button("Add printer").click();
  await says(/refused the access code/);
  // Only the code is typed again; the address and serial number have to outlast the refusal.
  await type("Access code", "90617294");
  await app.window.keyboard.press("Enter");
  const added = app.window.getByRole("dialog", { name: "Printer added" });
  await added.getByText("Hazel").waitFor();
  await button("Done").click();
  await card("Hazel").waitFor();

  // One that is added after its sheet was closed changes nothing in the next sheet.
  await button("Add a printer").click();
  await app.window.getByRole("option", { name: /^Juniper/ }).click();
  await app.hold("PrinterService.AddPrinter");
  await type("Access code", "90617294");
  await button("Add printer").click();
  expect(await button("Show me how").isDisabled()).toBe(true);
  await button("Close").click();
  await button("Add a printer").click();
  await app.release();
  // The card shows that the late reply has arrived. The sheet must still be the empty "Add a
  // printer", not the "Printer added" of the closed one.
  await card("Juniper").waitFor();
  await app.window.getByRole("dialog", { name: "Add a printer" }).waitFor();
  await button("Cancel").click();

  await app.desktop({ do: "menu", item: "View/Back" });
  await app.window.getByRole("heading", { level: 1, name: "Queue" }).waitFor();
});

test("a printer that turns away its access code takes the new one", async () => {
  const id = await idOf("Birch");
  // Changes the code on the simulated printer alone, so the one the server has kept no longer
  // fits.
  await app.simulation({ printer: id, set: { accessCode: "New4code" } });
  await app.go("/printers");
  await card("Birch")
    .getByRole("button", { name: /turns away/ })
    .click();
  await button("Type the new code").click();
  // No field is chosen first, so the text arrives only if the sheet has put the focus into its
  // field. The line break at the end presses Enter.
  await app.window.keyboard.type("New4code\n");
  await app.window.getByRole("dialog").waitFor({ state: "detached" });
  await card("Birch")
    .getByRole("button", { name: /turns away/ })
    .waitFor({ state: "detached" });
});

test("whether a plate is clear is seen without scrolling, however wide the cards are", async () => {
  await app.go("/printers");
  for (const [width, height] of [
    [1800, 1000],
    [1200, 780],
    [860, 540],
  ] as const) {
    await app.window.setViewportSize({ width, height });
    const plate = card("Alder").getByText("Plate", { exact: true });
    // Polled because the cards take their new places some time after the resize; the message names
    // the size that failed.
    await expect.poll(() => isSeen(plate), { message: `${width} × ${height}` }).toBe(true);
  }

  // A fault stands below that, and its card may say no more than "Finished".
  const id = await idOf("Alder");
  await app.window.setViewportSize({ width: 1200, height: 780 });
  await app.simulation({ printer: id, set: { errors: [{ code: "0500_4003", message: "Jam." }] } });
  await expect.poll(() => isSeen(card("Alder").getByRole("button", { name: "Jam" }))).toBe(true);
  // Takes the fault away again, since the application is shared with the tests that follow.
  await app.simulation({ printer: id, set: { errors: [] } });

  // Wherever the page is scrolled to, the sidebar leads to the first one that waits.
  const clear = button("Mark clear").first();
  await app.window.getByRole("article").last().scrollIntoViewIfNeeded();
  // Makes sure the button is really out of sight; otherwise finding it after the click would prove
  // nothing.
  await expect.poll(() => isSeen(clear)).toBe(false);
  await app.window.getByText(/waits? to be cleared/).click();
  await expect.poll(() => isSeen(clear)).toBe(true);
  // The first button of the first card that waits. It must be in sight as well, so that one can
  // tell whose plate is meant.
  const whose = app.window.getByRole("article").filter({ has: clear }).getByRole("button").first();
  expect(await isSeen(whose)).toBe(true);
  await app.window.setViewportSize({ width: 1300, height: 900 });
});

test("however many filaments a printer holds, its camera's picture can be made out", async () => {
  const id = await idOf("Cedar");
  const trays = Array.from({ length: 16 }, (_, index) => ({ index, material: "PLA" }));
  await app.simulation({ printer: id, set: { trays } });
  await app.go("/printers");
  // The picture is measured once the 16 filaments are drawn, as they are what could squeeze it.
  await expect.poll(() => card("Cedar").getByText("PLA", { exact: true }).count()).toBe(16);
  const picture = await card("Cedar").getByRole("img", { name: "camera" }).boundingBox();
  expect(picture?.height).toBeGreaterThan(75);
});

test("a plate is marked clear at once, and a fault is cleared, from the card", async () => {
  await app.go("/printers");
  const cedar = card("Cedar");
  const id = await idOf("Cedar");
  await app.refuse("PrinterService.SetPlateClear", "its camera sees a print");
  await cedar.getByRole("button", { name: "Mark clear" }).click();
  await says("its camera sees a print");

  await app.simulation({ printer: id, set: { errors: [{ code: "0500_4003", message: "Jam." }] } });
  const alarm = cedar.getByRole("alert").filter({ hasText: "Jam" });
  await alarm.waitFor();
  // Whoever comes back has heard of it.
  await app.go("/queue");
  await app.go("/printers");
  await cedar.getByRole("button", { name: "Jam" }).click();
  // The click before this waited for the card, so the alert had its chance to appear. A fault
  // already heard of stays on the card as a button alone.
  expect(await alarm.count()).toBe(0);
  await app.simulation({ printer: id, set: { errors: [{ code: "0500_4004", message: "Hot." }] } });
  await cedar.getByRole("alert").filter({ hasText: "Hot" }).waitFor();
  await cedar.getByRole("button", { name: "Clear", exact: true }).click();
  await cedar.getByRole("button", { name: "Hot" }).waitFor({ state: "detached" });

  // With such a nozzle no print starts on the plate as soon as that is clear.
  await app.simulation({ printer: id, set: { nozzle: "0.8" } });
  // With the reply held, "Clear" can come only from the page itself, which must not wait for the
  // server.
  await app.hold("PrinterService.SetPlateClear");
  await cedar.getByRole("button", { name: "Mark clear" }).click();
  await cedar.getByText("Clear", { exact: true }).waitFor();
  await app.release();

  // Asks the simulation, not the page, whether the mark has arrived. A printer without the field
  // counts as not clear.
  const isClear = async () => {
    const { list } = await app.simulation<{ list: Listed[] }>({ list: "printers" });
    return list.find((printer) => printer.id === id)?.plateClear ?? false;
  };
  await expect.poll(isClear).toBe(true);
  await app.go(`/printers/${id}`);
  await button("Mark not clear").click();
  await expect.poll(isClear).toBe(false);
});
