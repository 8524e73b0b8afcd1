/*
 * Drives one running application from outside, through its window and its tray panel, and checks
 * what a person would see there. The simulation behind it is read for ids and names, and changed
 * to bring about pauses, notifications and lost connections. The tests share that application and
 * run in order, so what one leaves open or changed is there for the next. The second test begins
 * by closing the inbox that the first leaves open, and the panel shown by the tray click in the
 * fourth is used again in the fifth.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app.close());

const popped = () => app.window.getByRole("region", { name: "New notifications" });
/** What pops out stays for as long as the pointer is on it. */
async function keepPopped() {
  const bell = app.window.getByRole("button", { name: /^Notifications, \d+ waiting/ });
  // Without a box to measure, the pointer goes to (0, 60). With a bell at (900, 10) it goes to
  // (900, 70), just below it, where the notifications pop out.
  const { x = 0, y = 0 } = (await bell.boundingBox()) ?? {};
  await app.window.mouse.move(x, y + 60);
}

test("a question pops out, and an answer that is refused comes back to it with the reason", async () => {
  const { window } = app;
  // The pointer has to be in place before anything pops out, or the notification could go again
  // before the test gets to it.
  await keepPopped();
  const { list } = await app.simulation<{ list: { slice?: { thumbnailSha256?: string } }[] }>({
    list: "jobs",
  });
  // A job may have no slice, and a slice no thumbnail, so the first hash that is really there is
  // taken.
  const picture = list.map(({ slice }) => slice?.thumbnailSha256).find(Boolean);
  const choices = [{ id: "keep", label: "Keep it" }];
  await app.simulation({
    notify: { id: "lamp", title: "Is the lamp fine?", choices, pictureSha256: [picture] },
  });
  // Newer ones stand above it under the bell, and fill what can be seen there.
  const body = "It is dark.\n".repeat(20);
  // Twenty lines of text in each of these two push the lamp's question out of sight, so opening it
  // has to scroll the inbox.
  for (const id of ["roof", "door"])
    await app.simulation({ notify: { id, title: `Is the ${id} shut?`, body, choices } });
  // A key press focuses the button without moving the mouse. A click would take the pointer off
  // the spot that keeps the notifications open.
  await popped().getByRole("button", { name: "Is the lamp fine?" }).press("Enter");

  const inbox = window.getByRole("dialog", { name: "Notifications" });
  const card = inbox.getByRole("article").filter({ hasText: "Is the lamp fine?" });
  // A card that has no box yet gives NaN. NaN is not less than 60, so the poll below goes on until
  // both boxes can be measured.
  const top = async (of: typeof card) => (await of.boundingBox())?.y ?? Number.NaN;
  // With the inbox at 100 and the card at 150 the difference is 50, which passes: the card has
  // been brought to the top, though newer ones stand above it in the list.
  await expect.poll(async () => (await top(card)) - (await top(inbox))).toBeLessThan(60);
  await card.getByRole("button", { name: "Sent with: Is the lamp fine?" }).click();
  const large = window.getByRole("dialog", { name: "Picture" });
  await large.waitFor();
  await window.keyboard.press("Escape");
  // The picture lies over the inbox. Escape must take away the picture alone, as the card below is
  // used next.
  await large.waitFor({ state: "detached" });

  // The refusal is spent on the first click. The same button has to be there again for the second,
  // which goes through.
  await app.refuse("NotificationService.AnswerNotification", "Alder is away");
  await card.getByRole("button", { name: "Keep it" }).click();
  await card.getByText("Alder is away").waitFor();
  await card.getByRole("button", { name: "Keep it" }).click();
  await inbox.getByText('Chose "Keep it"').first().waitFor();
  // Counting does not wait, so it comes after the line that tells of the answer has appeared.
  expect(await card.count()).toBe(0);
});

test("a print that stands still asks for its person, and goes on at the answer", async () => {
  const { window } = app;
  await window.keyboard.press("Escape");
  const birch = window.getByRole("article", { name: "Birch" });
  // Birch has to be seen printing first, so that what follows is a change from printing to paused.
  await birch.getByText("Printing").first().waitFor();
  await keepPopped();
  type Printer = { id: string; name: string };
  const { list } = await app.simulation<{ list: Printer[] }>({ list: "printers" });
  const errors = [{ code: "0300_8004", message: "The reel is tangled." }];
  await app.simulation({
    printer: list.find(({ name }) => name === "Birch")?.id,
    set: { status: "PRINTER_STATUS_PAUSED", errors },
  });
  await popped()
    .getByRole("button", { name: /Birch paused .* The reel is tangled/ })
    .press("Enter");
  const inbox = window.getByRole("dialog", { name: "Notifications" });
  const card = inbox.getByRole("article").filter({ hasText: "Birch paused" });
  // The notification came from the printer's change alone, with no picture named here, and still
  // has to carry one.
  await card.getByRole("button", { name: /^Sent with/ }).waitFor();
  await card.getByRole("button", { name: "Resume" }).click();
  await inbox.getByText('Chose "Resume"').waitFor();
  await window.keyboard.press("Escape");
  // The answer has to reach the printer itself: its card in the window stops saying that it is
  // paused, and the error goes with it.
  await birch.getByText("Paused").first().waitFor({ state: "detached" });
  expect(await birch.getByText("The reel is tangled").count()).toBe(0);
});

test("the search leads to a bed, over whatever is open", async () => {
  const { window } = app;
  const { list } = await app.simulation<{ list: { id: string; title: string }[] }>({
    list: "beds",
    limit: 1,
  });
  const [bed] = list;
  const jobs = window.getByRole("dialog", { name: "Jobs" });
  await window.getByRole("button", { name: /^Jobs: / }).click();
  await jobs.waitFor();
  await window.keyboard.press("Control+k");
  const search = window.getByRole("dialog", { name: "Search quarn" });
  await search.waitFor();
  await window.keyboard.press("Escape");
  await search.waitFor({ state: "detached" });
  // The Escape that closed the search must not also reach the jobs dialog below it.
  expect(await jobs.isVisible()).toBe(true);

  await window.keyboard.press("Control+k");
  // Nothing is clicked before typing, so the search has to take the keyboard when it opens.
  await window.keyboard.type(bed?.title ?? "");
  // Enter takes what has been found, so the option must be there before the key is pressed.
  await search.getByRole("option", { name: bed?.title }).first().waitFor();
  await window.keyboard.press("Enter");
  await window.getByRole("heading", { level: 1, name: bed?.title }).waitFor();
  expect(await search.count()).toBe(0);
});

test("the panel is as tall as what it shows, and says why a plate could not be marked clear", async () => {
  const { panel } = app;
  await app.desktop({ do: "tray", event: "click" });
  // True when the space inside the main element is as high as its content: 420 against 420 passes,
  // while 500 would leave a gap and 300 would cut something off. It is polled, since the height
  // follows the content a moment later.
  const fits = () =>
    panel.evaluate(() => {
      const main = document.querySelector("main") as HTMLElement;
      return main.clientHeight === (main.firstElementChild as HTMLElement).offsetHeight;
    });
  type Printer = { name: string; status: string; online: boolean; plateClear: boolean };
  const { list } = await app.simulation<{ list: Printer[] }>({ list: "printers", limit: 20 });
  // The expected names are worked out from the simulation's own state. The pattern finds its words
  // anywhere in a status, so PRINTER_STATUS_FINISHED passes and PRINTER_STATUS_PAUSED does not.
  const waiting = list.filter(
    ({ status, online, plateClear }) =>
      online && !plateClear && /FINISHED|IDLE|FAILED/.test(status),
  );
  const clear = panel.getByRole("button", { name: "Plate is clear", exact: true });
  // This wait and the click further down accept exactly one such button, so just one printer may
  // be waiting to be cleared.
  await clear.waitFor();
  const asked = panel.locator(".printer").filter({ has: clear });
  expect(await asked.locator(".name").allTextContents()).toEqual(waiting.map(({ name }) => name));
  await expect.poll(fits).toBe(true);
  await app.refuse("PrinterService.SetPlateClear", "Somebody else is at it");
  await clear.click();
  await panel.getByRole("alert").getByText("Somebody else is at it").waitFor();
  await clear.waitFor();
  // The reason for the refusal takes up room of its own, so the height is checked again with it
  // showing.
  await expect.poll(fits).toBe(true);

  const taken = async () => {
    const method = "PrinterService.SetPlateClear";
    return (await app.simulation<{ calls: unknown[] }>({ calls: method })).calls.length;
  };
  // The refused click counts as a call. The reading after the second click is 1 again, not 2,
  // which holds only if a reading starts the count anew.
  expect(await taken()).toBe(1);
  await clear.click();
  await clear.waitFor({ state: "detached" });
  await expect.poll(taken).toBe(1);
});

test("the panel tells of a print on a printer that dropped off the network as it was last seen", async () => {
  const { panel } = app;
  // This looks for "done at" afresh at each use, so it would land on another printer once that
  // text goes. It serves to get a name, and the rows below are then found by that name.
  const printing = panel.locator(".printer").filter({ hasText: "done at" }).first();
  const name = (await printing.getByRole("button").first().textContent()) ?? "";
  type Printer = { id: string; name: string };
  const { list } = await app.simulation<{ list: Printer[] }>({ list: "printers", limit: 20 });
  const id = list.find((printer) => printer.name === name)?.id;
  const away = panel.locator(".printer").filter({ hasText: name });
  // Nobody knows either when a print will be over that is paused.
  await app.simulation({ printer: id, set: { status: "PRINTER_STATUS_PAUSED" } });
  // Reading the text does not wait, so the new state has to show before the check that no time is
  // given.
  await away.getByText("Paused").waitFor();
  expect(await away.textContent()).not.toContain("done at");
  await app.simulation({ printer: id, set: { status: "PRINTER_STATUS_PRINTING" } });
  await away.getByText("done at").waitFor();
  await app.simulation({ printer: id, set: { online: false } });
  await away.getByText("Offline").waitFor();
  await away.getByText("As last seen").waitFor();
  expect(await away.textContent()).not.toContain("done at");
  // Being back on the network brings the time back too, and leaves the printer as it was for what
  // follows.
  await app.simulation({ printer: id, set: { online: true } });
  await away.getByText("done at").waitFor();

  // Its page comes in front of whatever is open in the window.
  const { window } = app;
  await window.getByRole("button", { name: /^Notifications/ }).click();
  // The search now lies over the notifications, so two dialogs stand in the way of the page that
  // the panel asks for.
  await window.keyboard.press("Control+k");
  await window.getByRole("dialog", { name: "Search quarn" }).waitFor();
  await away.getByRole("button").first().click();
  await window.getByRole("heading", { level: 1, name }).waitFor();
  await expect.poll(() => window.getByRole("dialog").count()).toBe(0);
});

test("the list of printers that gave way to their gauges stays closed in a narrower window", async () => {
  const { window } = app;
  const wide = (width: number) => window.setViewportSize({ width, height: 700 });
  await wide(860);
  const list = window.getByRole("button", { name: /printers printing$/ });
  await list.click();
  await window.getByRole("dialog", { name: "Printers" }).waitFor();
  // The window is widened while the dialog is open, and the button that opened it goes.
  await wide(1600);
  await list.waitFor({ state: "detached" });
  await wide(860);
  // The button's return shows that the narrow layout is back. A count taken before that could miss
  // a dialog that opens again with it.
  await list.waitFor();
  expect(await window.getByRole("dialog").count()).toBe(0);
});
