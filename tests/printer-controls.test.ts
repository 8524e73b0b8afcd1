/*
 * Works the page of a printer and checks each change twice: in what the page shows and in what the
 * simulation has stored. Calls to the server are refused or held back and then released, so that
 * the tests can look at the page while an answer is outstanding, or leave it before the answer
 * comes. The tests share one application and run in order, so what one leaves on Cedar or Alder is
 * there for the next; several put back what they changed.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

/**
 * Names only the fields that these tests read. The type is not checked at run time, so a field
 * that is spelled wrongly here just reads as undefined.
 */
interface PrinterRecord {
  id: string;
  name: string;
  /**
   * Absent when no plate is set, which the test of the build plates relies on for Alder.
   */
  buildPlate?: { name: string; sideName: string };
  plateChanger?: { kindId: string; settings?: { key: string; values?: string[] }[] };
  /**
   * In the order of the slots, counted from 0: slot 3 is `trays[2]`.
   */
  trays: { filament: string; color: string; colorName: string }[];
  plateClear?: boolean;
  current?: { jobId: string };
}

let folder: string;
let app: Application;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "quarn-controls-"));
  app = await openApplication();
  await app.window.setViewportSize({ width: 1300, height: 900 });
  // Waits until the printers are listed, so that no test starts on an empty page.
  await app.window.getByRole("article", { name: "Cedar" }).waitFor();
});
afterAll(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

/**
 * Asks the simulation anew at each call and gives what is stored at that moment. After a change it
 * has to be called again, which is why many checks poll it.
 */
async function printer(name: string): Promise<PrinterRecord> {
  const { list } = await app.simulation<{ list: PrinterRecord[] }>({ list: "printers" });
  const found = list.find((one) => one.name === name);
  if (!found) throw new Error(`There is no printer ${name}.`);
  return found;
}

async function open(name: string) {
  const { id } = await printer(name);
  await app.go(`/printers/${id}`);
  // The heading with the printer's name shows that the new page is there; without this, a locator
  // could still find something on the former one.
  await app.window.getByRole("heading", { level: 1, name }).waitFor();
}

test("a printer is homed before it moves, and its log tells of each move", async () => {
  const { window } = app;
  await app.simulation({ speed: 20 });
  await open("Cedar");
  const pad = window.getByRole("toolbar", { name: /^Move Cedar/ });
  await pad.focus();
  // Pressed before homing, this has to bring up the hint and send nothing; the list of calls at
  // the end of the test proves it.
  await window.keyboard.press("ArrowUp");
  await window.getByText("Home it first.").waitFor();
  await pad.getByRole("button", { name: "Home the printer" }).click();
  await window.getByRole("dialog").getByRole("button", { name: "Home the printer" }).click();
  await pad.getByRole("button", { name: "Head left 10 mm" }).click();
  await window.getByRole("radio", { name: "Log" }).click();
  await window.getByText("Moved X by -10 mm").waitFor();
  // Else prints would be over before the tests that need them.
  await app.simulation({ speed: 1 });

  await app.refuse("PrinterService.Jog", "The head is stuck");
  await pad.focus();
  await window.keyboard.press("Shift+PageUp");
  await window.getByText("The head is stuck").waitFor();
  // The arrow pressed before it was homed moved nothing.
  const { calls } = await app.simulation<{ calls: { request: unknown }[] }>({
    calls: "PrinterService.Jog",
  });
  // The length has to match too, so exactly two moves were sent. The refused one counts as a call,
  // and the early arrow would have made a third.
  expect(calls).toMatchObject([
    { request: { axis: "AXIS_X", millimeters: -10 } },
    { request: { axis: "AXIS_Z" } },
  ]);
});

test("a printer that a print is being sent to says so, and is left alone", async () => {
  const { window } = app;
  const { list } = await app.simulation<{ list: { id: string; name: string; state: string }[] }>({
    list: "jobs",
  });
  const job = list.find(({ state }) => state === "JOB_STATE_QUEUED");
  const { id: printerId } = await printer("Cedar");
  await open("Cedar");
  // Matches both "Mark clear" and "Mark not clear", so a count of 0 means that neither is offered.
  const clear = window.getByRole("button", { name: /^Mark (not )?clear$/ });
  // Seen here first, so that its absence below comes from the print being sent and not from a page
  // still loading.
  await clear.waitFor();
  await app.simulation({ job: job?.id, set: { state: "JOB_STATE_STARTING", printerId } });
  await window.getByText(`Sending ${job?.name}`).waitFor();
  expect(await clear.count()).toBe(0);
  // The button stays on the page and gives the reason in its name, so it is found by that reason.
  const left = window.getByRole("button", { name: /: A print is being sent to Cedar/ }).first();
  expect(await left.getAttribute("aria-disabled")).toBe("true");
  // The print goes back to the queue, and Cedar is free again for the tests that follow.
  await app.simulation({ job: job?.id, set: { state: "JOB_STATE_QUEUED", printerId: "" } });
  await clear.waitFor();
});

test("a build plate shows before the server has taken it, and jumps back when refused", async () => {
  const { window } = app;
  await open("Cedar");
  const plates = window.getByRole("combobox", { name: "Build plate on Cedar" });
  const side = window.locator("dd", { hasText: "rough side" });
  const rough = { label: "C · rough side up (Textured PEI Plate) · now on Alder" };
  // "held" keeps the refusal back until `release`, which leaves time to see the choice on the page
  // before it is undone.
  await app.refuse("PrinterService.SetBuildPlate", "It lies elsewhere", "held");
  await plates.selectOption(rough);
  await side.waitFor();
  await app.release();
  await window.getByText("It lies elsewhere").waitFor();
  await side.waitFor({ state: "detached" });
  expect(await plates.locator("option:checked").textContent()).toMatch(/^Blue tag/);

  // The refusal was used up by the first try, so the same choice goes through now.
  await plates.selectOption(rough);
  await expect.poll(async () => (await printer("Cedar")).buildPlate?.sideName).toBe("rough side");
  // The label said that this plate was on Alder. It lies on one printer at a time, so setting it
  // on Cedar takes it from there.
  expect((await printer("Alder")).buildPlate).toBeUndefined();

  // One that was just added, too.
  const add = async (why: string) => {
    // Only the setting is refused: the plate is first created, which succeeds, and then put on the
    // printer, which fails.
    await app.refuse("PrinterService.SetBuildPlate", why);
    await plates.selectOption({ label: "Add another build plate…" });
    // Typed without going to a field, so the dialog has to put the focus into the name by itself.
    await window.keyboard.type("Spare");
    await window.getByRole("button", { name: "Add", exact: true }).click();
  };
  await add("It is in the wash");
  await window.getByText("It is in the wash").waitFor();
  // `count` does not wait. It is read after the message, when the dialog has to be closed already.
  expect(await window.getByRole("dialog").count()).toBe(0);

  // Who has left the page by then is told where they are.
  const leave = async (why: string) => {
    // The page is left before the answer is let through, so the refusal arrives elsewhere and has
    // to say what it is about.
    await app.go("/queue");
    await app.release();
    await window.getByText(`The build plate could not be set: ${why}`).waitFor();
  };
  await app.refuse("PrinterService.SetBuildPlate", "It is hot", "held");
  await plates.selectOption({ index: 0 });
  await leave("It is hot");
  await open("Cedar");
  // With the creation held, the sheet can be closed and the page left before the plate exists.
  // `release` then lets it be created, and only the setting after it fails.
  await app.hold("PrinterService.CreateBuildPlate");
  await add("It is bent");
  await window.keyboard.press("Escape");
  await leave("It is bent");
});

test("a tray is set to another filament, whose colour is chosen anew", async () => {
  const { window } = app;
  await open("Cedar");
  await window.getByRole("button", { name: "Set what AMS slot 3 holds" }).click();
  const sheet = window.getByRole("dialog", { name: "What AMS slot 3 holds" });
  // A reel that is taken out meanwhile is not there any more.
  const { id, trays } = await printer("Cedar");
  // `with` makes a copy, so `trays` still has the reel and can be put back two lines on. The slot
  // keeps only its index, as one that has told nothing of its filament.
  await app.simulation({ printer: id, set: { trays: trays.with(2, { index: 2 } as never) } });
  await sheet.getByText("Not known: the printer has not said").waitFor();
  await app.simulation({ printer: id, set: { trays } });
  await sheet.getByRole("button", { name: "Filament PLA Basic" }).click();
  await window.keyboard.type("pla matte");
  await window.keyboard.press("Enter");
  const set = sheet.getByRole("button", { name: "Set filament" });
  // Another filament drops the former colour, so nothing can be set until one is chosen.
  expect(await set.isDisabled()).toBe(true);
  await sheet.getByRole("button", { name: "Color" }).click();
  await window.keyboard.type("ivory");
  await window.keyboard.press("Enter");
  await set.click();
  await sheet.waitFor({ state: "detached" });
  // Also what the end of the test expects: the refused colours in between must leave no trace.
  const now = { filament: "PLA Matte", colorName: "Ivory White" };
  expect((await printer("Cedar")).trays[2]).toMatchObject(now);

  // Nobody has to wait for a printer that does not answer, nor misses what it says in the end.
  const ask = async (color: string) => {
    // Opens the sheet again and changes just the colour; the filament stays the PLA Matte that was
    // set above.
    await window.getByRole("button", { name: "Set what AMS slot 3 holds" }).click();
    await sheet.getByRole("button", { name: "Color" }).click();
    await window.keyboard.type(color);
    await window.keyboard.press("Enter");
    await set.click();
  };
  const askAndLeave = async () => {
    await ask("charcoal");
    await sheet.getByRole("button", { name: "Waiting for the printer…" }).waitFor();
    // Closes the sheet while the request goes on, so its answer comes when the sheet is gone.
    await window.keyboard.press("Escape");
    await sheet.waitFor({ state: "detached" });
  };
  await app.refuse("PrinterService.SetTray", "Cedar says nothing", "held");
  await askAndLeave();
  await app.release();
  await window.getByText("The filament was not set: Cedar says nothing").waitFor();

  // Whatever is asked for next comes after it.
  const { color } = (await printer("Cedar")).trays[2] ?? {};
  // Two calls were made above already. They are read off here, so that the reading below finds
  // just the two that follow.
  await app.simulation({ calls: "PrinterService.SetTray" });
  await app.hold("PrinterService.SetTray");
  await askAndLeave();
  // Asked while charcoal is still held. The sheet closes once both are through, and the last call
  // has to carry ivory, the colour stored before.
  await ask("ivory");
  await app.release();
  await sheet.waitFor({ state: "detached" });
  const { calls } = await app.simulation<{ calls: { request: { color: string } }[] }>({
    calls: "PrinterService.SetTray",
  });
  expect([calls.length, calls.at(-1)?.request.color]).toEqual([2, color]);

  await app.refuse("PrinterService.SetTray", "Cedar says nothing", "held");
  await askAndLeave();
  // The same refusal once more, but with the whole page left and not only the sheet.
  await app.go("/queue");
  await app.release();
  await window.getByText("The filament was not set: Cedar says nothing").waitFor();
  expect((await printer("Cedar")).trays[2]).toMatchObject(now);
});

test("what is written for a changer stays when it is refused, and while another kind is looked at", async () => {
  const { window } = app;
  await open("Alder");
  const end = window.getByRole("textbox", { name: "End G-code" });
  const save = window.getByRole("button", { name: "Save as its own" });
  const kind = window.getByRole("combobox", { name: "Plate changer" });
  // The kind that Alder has from the start. The test comes back to it three times, and it has to
  // be the one stored at the end.
  const before = await kind.inputValue();
  await end.fill("G28");
  const corners = window.getByRole("textbox", { name: "Corners kept clear" });
  await window.getByRole("button", { name: "Change…" }).click();
  await corners.fill("0x0, 9x0, 9x9");
  // Both drafts are unsaved here, and have to outlast a visit to another page.
  await app.go("/queue");
  await open("Alder");
  await kind.selectOption({ label: "Plate clearer" });
  await expect.poll(() => end.inputValue()).toMatch(/pushes the parts off/);
  // The other kind has no such field, yet what was written in it has to be back with the first
  // kind.
  expect(await corners.count()).toBe(0);
  await kind.selectOption(before);
  await expect.poll(() => end.inputValue()).toBe("G28");
  expect(await corners.inputValue()).toBe("0x0, 9x0, 9x9");
  await corners.press("Escape");
  await window.getByText("Not saved").waitFor();
  // Counts for the first press on Save only; the second one, with the same text, is taken.
  await app.refuse("PrinterService.SetPlateChanger", "The kit is busy");
  await save.click();
  await window.getByText("The kit is busy").waitFor();
  expect(await end.inputValue()).toBe("G28");
  await save.click();
  // Offered once the printer has settings of its own, so it shows that the save went through.
  await window.getByRole("button", { name: "Use the kind’s" }).waitFor();

  // A new kind starts without settings of the printer's own.
  await kind.selectOption({ label: "None" });
  await end.waitFor({ state: "detached" });
  await kind.selectOption(before);
  await expect.poll(() => end.inputValue()).toMatch(/pushed out/);

  // However late the answers come, the last choice holds.
  await app.hold("PrinterService.SetPlateChanger");
  // Listened for before the choice is made, as the request could otherwise be gone before anyone
  // waits for it.
  const asked = window.waitForRequest(/SetPlateChanger/);
  await kind.selectOption({ label: "None" });
  // The first request has to be on its way before the second choice, so that two of them are
  // really under way at once.
  await asked;
  await kind.selectOption(before);
  await app.release();
  // While the mark is there an answer is still due; the stored kind is final only after that.
  await expect.poll(() => kind.getAttribute("aria-busy")).toBeNull();
  expect((await printer("Alder")).plateChanger?.kindId).toBe(before);
});

test("a printer's own corners are kept clear, and its prints saved as a CSV", async () => {
  const { window } = app;
  await open("Alder");
  await window.getByRole("button", { name: "Change…" }).click();
  const corners = window.getByRole("textbox", { name: "Corners kept clear" });
  await corners.press("Escape");
  await corners.waitFor({ state: "detached" });
  // Enter opens the field again only if Escape gave the focus back to its button.
  await window.keyboard.press("Enter");
  // Eight bare numbers are taken as four pairs, so the corners are kept as 0x0, 100x0, 100x40 and
  // 0x40.
  await corners.fill("0 0 100 0 100 40 0 40");
  await app.refuse("PrinterService.SetPlateChanger", "The plate is off");
  await corners.press("Enter");
  await window.getByText("The plate is off").waitFor();
  await app.hold("PrinterService.SetPlateChanger");
  // Pressed in the same field again: after the refusal it has to be open still, with the corners
  // in it.
  await corners.press("Enter");
  // Whoever writes elsewhere by then goes on there.
  const end = window.getByRole("textbox", { name: "End G-code" });
  await end.focus();
  await app.release();
  await window.getByText("0x0, 100x0, 100x40, 0x40").waitFor();
  // The field for the corners closes when the answer comes, and must not draw the focus away from
  // here.
  expect(await end.evaluate((field) => field === document.activeElement)).toBe(true);
  const kept = async () => (await printer("Alder")).plateChanger?.settings?.[0]?.values;
  await expect.poll(kept).toEqual(["0x0", "100x0", "100x40", "0x40"]);

  const file = join(folder, "prints.csv");
  // The answer to the save dialog is laid ready before the press that opens it.
  await app.desktop({ do: "answer", dialog: "save", value: file });
  await window.getByRole("button", { name: "CSV" }).click();
  await expect
    .poll(() => {
      try {
        return readFileSync(file, "utf8").split("\r\n")[1];
      } catch {
        // Until the file is there it reads as "", which does not match, so the poll goes on. The
        // second line is the first print, below the headings.
        return "";
      }
    })
    .toMatch(/,Alder,A1,/);
});

test("loading fresh plates clears only the plate that a person saw asked about", async () => {
  const { window } = app;
  await open("Alder");
  const sheet = window.getByRole("dialog", { name: "Plates loaded on Alder" });
  const clear = sheet.getByRole("switch", { name: "A clear plate is on the printer" });
  const load = window.getByRole("button", { name: "Loaded plates…" });
  const isClear = async () => Boolean((await printer("Alder")).plateClear);
  await load.click();
  // Held so that the print can fail while the save is under way; only then does the question about
  // a clear plate come up.
  await app.hold("PrinterService.LoadPlates");
  await sheet.getByRole("button", { name: "Save" }).click();
  const { current } = await printer("Alder");
  await app.simulation({ job: current?.jobId, set: { state: "JOB_STATE_FAILED" } });
  // It shows now, and says nothing of its own accord.
  await clear.waitFor();
  expect(await clear.isChecked()).toBe(false);
  await app.release();
  await sheet.waitFor({ state: "detached" });
  // The save was sent before the question was there, so it must not answer it.
  expect(await isClear()).toBe(false);

  // `false` comes first because it leaves the plate as it was, so the second round finds the same
  // question.
  for (const isOn of [false, true]) {
    await load.click();
    // Opened with the question already there, the switch starts on, unlike above, where it came up
    // in an open sheet.
    expect(await clear.isChecked()).toBe(true);
    if (!isOn) await clear.click();
    await sheet.getByRole("button", { name: "Save" }).click();
    await sheet.waitFor({ state: "detached" });
    expect(await isClear()).toBe(isOn);
  }
});
