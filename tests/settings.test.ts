/*
 * Drives the settings page of one running application, which the tests share and leave changed for
 * each other. They have to run in order: the key ending in 0042 that the restart test stores is
 * the one that a later test forgets, and the restart itself puts a new application into the shared
 * variable. Each test goes to a section through open, finds its controls by role and name, and
 * reads the result off the page. What the server answers is steered beforehand with refuse, hold
 * and release, and what it was asked is read back from the simulation.
 */
import { mkdirSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { removeFolder } from "../tools/remove-folder";
import { type Application, openApplication } from "./application";

/**
 * Holds the application's data in "quarn", and beside it the folder that the files are moved to
 * later.
 */
let folder: string;
/**
 * Replaced in the middle of the restart test, so the helpers below read it at each call and keep
 * nothing of the old window.
 */
let app: Application;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "quarn-settings-"));
  app = await openApplication({ data: join(folder, "quarn") });
});
// The application is closed first, so that it no longer writes into the folder being removed. It
// is undefined when opening it failed, hence the question mark.
afterAll(async () => {
  await app?.close();
  await removeFolder(folder);
});

const page = () => app.window.getByRole("main");
/**
 * The name is matched as a part of the accessible name and without regard to case, as Playwright
 * does unless told to be exact.
 */
const control = (role: "combobox" | "switch" | "slider" | "textbox" | "radio", name: string) =>
  page().getByRole(role, { name });

/**
 * Going to the settings anew each time makes this work from whatever page the step before has left
 * open.
 */
async function open(section: string) {
  await app.go("/settings");
  await page().getByRole("option", { name: section, exact: true }).press("Enter");
}

/** Gathers what the server was asked to set; each call is told once. */
function follow(method: string) {
  // The list lives as long as the returned function and grows with each call of it, so a poll that
  // comes too early loses nothing. Two followers of one method would share its calls between them,
  // as each call goes to whoever asks first.
  const asked: unknown[] = [];
  return async () => {
    const { calls } = await app.simulation<{ calls: { request: unknown }[] }>({
      calls: `SettingsService.${method}`,
    });
    asked.push(...calls.map(({ request }) => request));
    return asked;
  };
}

// Goes through a switch, a text box and a slider, since each has something else to put back or to
// keep when the server refuses.
test("a refused setting turns back and says why there, and what was typed stays", async () => {
  await open("Watching prints");
  const watching = control("switch", "Watch prints");
  // Held, the refusal arrives only at the release. That leaves time to see that the switch turns
  // at once, before any answer.
  await app.refuse("SettingsService.SetVision", "OpenRouter is away", "held");
  await watching.press("Space");
  await expect.poll(() => watching.getAttribute("aria-checked")).toBe("false");
  await app.release();
  await app.window.getByText("OpenRouter is away").waitFor();
  // Only now has the refusal arrived, and the switch is on again as it was before the press.
  await expect.poll(() => watching.getAttribute("aria-checked")).toBe("true");

  const key = control("textbox", "A new OpenRouter key");
  await key.click({ button: "right" });
  // Gives the entries of the first menu that the desktop was asked to show, or undefined while
  // there is none, so that the poll goes on.
  const offered = async () => {
    const calls = await app.desktop<{ name: string; args: unknown[] }[]>({ do: "calls" });
    return calls.find(({ name }) => name === "menu")?.args[0];
  };
  // An array has to match in length too, so a fourth entry would fail this.
  await expect
    .poll(offered)
    .toMatchObject([{ label: "Cut" }, { label: "Copy" }, { label: "Paste" }]);
  await key.fill("sk-or-v1-mine-0042");
  await app.refuse("SettingsService.SetVision", "That key is used up");
  await key.press("Enter");
  await app.window.getByText("That key is used up").waitFor();
  expect(await key.inputValue()).toBe("sk-or-v1-mine-0042");

  const often = control("slider", "How often a print is looked at");
  await app.refuse("SettingsService.SetCheckEvery", "That is too often");
  // Home asks for the slider's lowest value; the refusal takes it back to the 30 minutes that it
  // stood at.
  await often.press("Home");
  await app.window.getByText("That is too often").waitFor();
  await expect.poll(() => often.getAttribute("aria-valuetext")).toBe("Every 30 minutes");
});

// Changes something in one section after another, closes the application, opens it on the same
// data and reads everything back.
test("every setting is there again after a restart", async () => {
  await open("Watching prints");
  const watching = control("switch", "Watch prints");
  // Takes away the calls that the test before has left, or they would stand in front of the two
  // expected below.
  await follow("SetVision")();
  const asked = follow("SetVision");
  await watching.press("Space");
  await expect.poll(() => watching.getAttribute("aria-checked")).toBe("false");
  await watching.press("Space");
  // Left out, "off" would change nothing.
  await expect.poll(asked).toEqual([{ off: true }, { off: false }]);
  // The third press leaves the switch off, which is what the restarted application has to show.
  await watching.press("Space");
  await control("slider", "How often a print is looked at").press("End");
  await control("textbox", "A new OpenRouter key").fill("sk-or-v1-mine-0042");
  await app.window.keyboard.press("Enter");
  // Of a stored key only the last four characters are shown: "sk-or-v1-mine-0042" becomes "…0042".
  await page().getByText("…0042").waitFor();

  await open("Print defaults");
  await control("combobox", "The brim of PLA").selectOption("Every part");
  await app.window.getByText(/^Slicing \d+ beds? of PLA again$/).waitFor();
  await open("Notifications");
  // What is half typed goes when another section is opened.
  await control("textbox", "Your app’s key").fill("half a key");
  await open("Stats");
  await open("Notifications");
  expect(await control("textbox", "Your app’s key").inputValue()).toBe("");
  await control("textbox", "Your app’s address").fill(" https://app.example/in ");
  await control("textbox", "Your app’s key").fill("a-key-for-notices-77");
  await app.window.keyboard.press("Enter");
  await page().getByText("Also sent to your app").waitFor();
  await open("Onshape");
  await control("radio", "Eager").press("Enter");
  await control("switch", "Bring changes to parts in by themselves").press("Enter");
  await control("textbox", "The part registry's address").fill("https://versions.example");
  await app.window.keyboard.press("Enter");
  // The follower is made once and polled, so its list is the same one through all tries.
  await expect.poll(follow("SetRegistry")).toEqual([{ url: "https://versions.example" }]);
  await open("3D controls");
  await control("combobox", "3D controls").selectOption("Blender");
  await open("Plate changers");
  await page().getByRole("option", { name: "Plate clearer" }).press("Enter");
  await app.window.getByRole("textbox", { name: "Name" }).fill("Sweeper");
  await app.window.keyboard.press("Enter");
  await page().getByRole("option", { name: "Sweeper" }).waitFor();
  // Opens the question about joining and turns it down; the section that was open before has to be
  // there again.
  await app.go("/settings?join");
  await page().getByRole("button", { name: "Cancel" }).click();
  await page().getByRole("option", { name: "Sweeper" }).waitFor();

  // Closed before the next one opens, as both use the same data folder.
  await app.close();
  app = await openApplication({ data: join(folder, "quarn") });
  await open("Watching prints");
  await page().getByText("…0042").waitFor();
  // "false" comes from the third press of the switch, and "Every 4 hours" from the End key on the
  // slider.
  expect(await watchingState()).toEqual(["false", "Every 4 hours"]);
  await open("Print defaults");
  // A select gives the value of its option, not its label: "Every part" was chosen, and its value
  // is "on".
  expect(await control("combobox", "The brim of PLA").inputValue()).toBe("on");
  await open("Notifications");
  await page().getByText("https://app.example/in", { exact: true }).waitFor();
  // The last four characters of "a-key-for-notices-77".
  await page().getByText("…s-77").waitFor();
  await open("Onshape");
  await expect.poll(() => control("radio", "Eager").getAttribute("aria-checked")).toBe("true");
  expect(await control("textbox", "The part registry's address").inputValue()).toBe(
    "https://versions.example",
  );
  await open("3D controls");
  expect(await control("combobox", "3D controls").locator("option:checked").textContent()).toBe(
    "Blender",
  );
  await open("Plate changers");
  await page().getByRole("option", { name: "Sweeper" }).waitFor();
});

// Needs the key that the restart test has stored; run alone, it would find nothing to forget.
test("a key that is forgotten leaves the new one that is typed", async () => {
  await open("Watching prints");
  const key = control("textbox", "A new OpenRouter key");
  await key.fill("sk-or-v1-another");
  await page().getByRole("button", { name: "Forget it" }).click();
  await page().getByText("…0042").waitFor({ state: "detached" });
  // Matched as a part of the name, this finds the box whether or not its label still begins with
  // "A new".
  expect(await control("textbox", "OpenRouter key").inputValue()).toBe("sk-or-v1-another");
});

/**
 * Reads both values once without waiting, so the section has to be filled before this is called.
 */
async function watchingState() {
  return [
    await control("switch", "Watch prints").getAttribute("aria-checked"),
    await control("slider", "How often a print is looked at").getAttribute("aria-valuetext"),
  ];
}

test("quarn's files move to a folder, and a refused move keeps its question", async () => {
  await open("Files");
  await app.simulation({ speed: 20 });
  const depot = join(folder, "depot");
  mkdirSync(depot);
  // The answer to the folder dialog is laid ready before the button opens it.
  await app.desktop({ do: "answer", dialog: "open", value: [depot] });
  await page().getByRole("button", { name: "Change…" }).press("Enter");
  const question = app.window.getByRole("dialog", { name: "Keep quarn’s files in this folder?" });
  // The refusal counts for one call: the first press meets it, and the second press of the same
  // button goes through.
  await app.refuse("SettingsService.MoveStorage", "They are being counted");
  await question.getByRole("button", { name: "Move the files" }).press("Enter");
  await question.getByText("They are being counted").waitFor();
  await question.getByRole("button", { name: "Move the files" }).press("Enter");
  await page().getByText(join(depot, "quarn files")).waitFor();
  // Exact, because "Not connected" would otherwise match as well.
  await page().getByText("Connected", { exact: true }).waitFor();
  await page().getByRole("button", { name: "Keep them on this computer" }).waitFor();
});

test("an answer that was on its way when a setting was taken does not bring the old one back", async () => {
  await open("3D controls");
  const controls = control("combobox", "3D controls");
  // From now on the settings arrive 3 seconds after the server has answered.
  await app.window.evaluate(() => {
    // Keeps the real function, which the replacement below goes on calling.
    const { fetch } = window;
    window.fetch = async (...asking) => {
      const answer = await fetch(...asking);
      if (!String(asking[0]).endsWith("/GetSettings")) return answer;
      const body = await answer.arrayBuffer();
      await new Promise((done) => setTimeout(done, 3000));
      // The body has been read already, so the answer is built again from its bytes, with the
      // status and headers of the first.
      return new Response(body, answer);
    };
  });
  // Leaving and coming back makes the page ask for the settings again, so an answer with the old
  // value is under way when the new one is chosen.
  await app.go("/queue");
  await app.go("/settings");
  await controls.selectOption("Rhino");
  // Notes the chosen name at every frame for 7 seconds, well past the 3 that the answer is late.
  // Were the old value to come back for one frame, the set would hold two names.
  const seen = await controls.evaluate(async (menu: HTMLSelectElement) => {
    const names = new Set<string>();
    for (const end = Date.now() + 7000; Date.now() < end; ) {
      names.add(menu.selectedOptions[0]?.text ?? "");
      await new Promise(requestAnimationFrame);
    }
    return [...names];
  });
  expect(seen).toEqual(["Rhino"]);
});

test("statistics that could not be read are read again, and the keys go through their values", async () => {
  await app.refuse("StatsService.GetStats", "The records are being moved");
  // The page also reads them again by itself, as prints go on.
  await app.hold("StatsService.GetStats");
  await open("Stats");
  // The reason is not in view at first; the button in the alert brings it out.
  await page().getByRole("alert").getByRole("button").click();
  await page().getByText("The records are being moved").waitFor();
  await page().getByRole("button", { name: "Try again" }).click();
  await app.release();

  // The arrow moves by a day and keeps the hour, so it lands on Tuesday at 12 am.
  const week = control("slider", "Printing by hour of the week");
  await week.press("ArrowDown");
  expect(await week.getAttribute("aria-valuetext")).toMatch(/^Tuesday, 12 am: /);
  await page().getByText("Tuesday, 12 am", { exact: true }).waitFor();

  const ends = control("slider", "How each printer's prints ended");
  await control("combobox", "Printer").selectOption("Birch");
  await expect.poll(() => ends.getAttribute("aria-valuetext")).toMatch(/^Birch: /);
});
