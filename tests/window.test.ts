/*
 * Follows a person through the main window: the welcome on a new computer, going back and forth, a
 * file shown in its own tab and put on a bed, and a server program that ends and comes back. Each
 * test opens its own application, new, with a file or as it comes, and the helpers read the shared
 * variable when they are called. What is drawn in 3D cannot be found by role or text, so it is
 * judged by counting pixels.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let folder: string;
let app: Application;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "quarn-window-"));
});
afterEach(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

/** A tetrahedron that stands on its tip, as the text form of an STL. */
function part(name: string): string {
  // The first corner is the lowest and the sides rise from it by 5 over a length of 20, so the
  // underside hangs flat over the ground and needs supports. A facet such as [0, 2, 1] names its
  // corners by their place in this list.
  const corners = ["0 0 0", "20 0 5", "0 20 5", "0 0 20"];
  const facets = [
    [0, 2, 1],
    [0, 1, 3],
    [0, 3, 2],
    [1, 2, 3],
  ].map(
    (facet) =>
      `facet normal 0 0 0\nouter loop\n${facet.map((i) => `vertex ${corners[i]}`).join("\n")}\nendloop\nendfacet`,
  );
  const file = join(folder, name);
  writeFileSync(file, `solid part\n${facets.join("\n")}\nendsolid part\n`);
  return file;
}

/** How many pixels of the file's view are as blue as supports. */
const blue = () => {
  const drawn = app.window.getByRole("region", { name: "The file in 3D" }).locator("canvas");
  return drawn.evaluate((view: HTMLCanvasElement) => {
    // The pixels are read from a copy, since a canvas that is drawn on in 3D gives no 2D context.
    const copy = new OffscreenCanvas(view.width, view.height);
    const pen = copy.getContext("2d") as OffscreenCanvasRenderingContext2D;
    pen.drawImage(view, 0, 0);
    const { data } = pen.getImageData(0, 0, view.width, view.height);
    let count = 0;
    // Four bytes make a pixel: red, green, blue and opacity. Grey has as much blue as red and does
    // not count, while a red of 80 and a blue of 220 differ by 140 and do.
    for (let i = 0; i < data.length; i += 4) {
      if ((data[i + 2] ?? 0) - (data[i] ?? 0) > 60) count++;
    }
    return count;
  });
};

/**
 * Exact, so that the bed "Bracket" is not taken for the file "Bracket.stl".
 */
const heading = (name: string) => app.window.getByRole("heading", { level: 1, name, exact: true });

test("a new computer is welcomed, and its window goes where it is sent, and back", async () => {
  app = await openApplication({ fresh: true });
  const { window } = app;
  await window.getByRole("dialog", { name: "Set up quarn" }).waitFor();
  await window.getByRole("button", { name: "Not now" }).click();
  await heading("Settings").waitFor();

  await window.getByRole("option", { name: "Queue" }).click();
  await heading("Queue").waitFor();
  // Opening and leaving the setup here must add no step to the history: going back from History
  // leads to Queue further down.
  await window.getByRole("button", { name: "Set up quarn" }).click();
  await window.getByRole("button", { name: "Not now" }).click();
  await app.desktop({ do: "menu", item: "View/History" });
  await heading("History").waitFor();
  await app.desktop({ do: "menu", item: "View/Back" });
  await heading("Queue").waitFor();
  await app.desktop({ do: "menu", item: "View/Forward" });
  await heading("History").waitFor();
  const button = (event: "backward") => app.desktop({ do: "side", event });
  // The side button walks the same history as the menu: from History to Queue, then to Settings.
  await button("backward");
  await heading("Queue").waitFor();
  await button("backward");
  await heading("Settings").waitFor();
  // Nothing is tried that needs a quarn.
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await window.getByRole("button", { name: "Set up quarn" }).waitFor();
});

test("a launch's file is in front, shows its part in 3D, and goes on a new bed", async () => {
  app = await openApplication({ launch: [part("Bracket.stl")] });
  const { window } = app;
  // Finds a tab only while it is the one in front.
  const tab = (name: string) => window.getByRole("tab", { name, selected: true });
  await tab("Bracket.stl").waitFor();
  // Who goes on by keyboard begins there, not on the page behind it.
  await window.locator("h1:focus", { hasText: "Bracket.stl" }).waitFor();
  const supports = window.getByRole("button", { name: "Show where supports will go" });
  await supports.waitFor();
  // Without the supports nothing in the view is blue enough, so what is counted afterwards comes
  // from them.
  expect(await blue()).toBe(0);
  await supports.click();
  await expect.poll(blue).toBeGreaterThan(1000);

  await window.getByRole("button", { name: "New bed with it" }).click();
  // The bed opens in quarn's own tab and takes its name from the file, without the ending.
  await tab("quarn").waitFor();
  await heading("Bracket").waitFor();

  await window.getByRole("tab", { name: "Bracket.stl" }).click();
  // News that come meanwhile wait for whoever goes back.
  await window.clock.install();
  // The page lies hidden behind the file's tab, and hidden elements are found only when asked for.
  const bell = window.getByRole("button", { name: /^Notifications/, includeHidden: true });
  const waiting = () => bell.getAttribute("aria-label");
  const before = await waiting();
  const choices = [{ id: "yes", label: "Yes" }];
  await app.simulation({ notify: { id: "lamp", title: "Is the lamp fine?", choices } });
  await expect.poll(waiting).not.toBe(before);
  // Ten seconds by the page's clock. A notice whose time ran while nobody could see it might be
  // gone by now, but it has to be there after the return.
  await window.clock.fastForward(10_000);
  await app.desktop({ do: "menu", item: "View/Queue" });
  await tab("quarn").waitFor();
  await heading("Queue").waitFor();
  await window.getByRole("region", { name: "New notifications" }).waitFor();

  // The key that closes a file is not for the bed behind it.
  await app.desktop({ do: "menu", item: "View/Back" });
  await heading("Bracket").waitFor();
  // Selects the bed's part, so that a Delete that went astray would take it away.
  await window.keyboard.press("ControlOrMeta+a");
  await window.getByRole("radio", { name: "1 part" }).waitFor();
  await window.getByRole("tab", { name: "Bracket.stl" }).click();
  await window.keyboard.press("Delete");
  await tab("Bracket").waitFor();
  // The file's tab was closed, and the bed behind it still has its part.
  expect(await tab("Bracket").textContent()).toContain("1 part");
});

test("the server program ends and starts again, and what is being typed stays", async () => {
  app = await openApplication();
  const { window } = app;
  await app.go("/settings");
  await window.getByRole("option", { name: "Watching prints", exact: true }).press("Enter");
  const key = window.getByRole("textbox", { name: "A new OpenRouter key" });
  await key.fill("sk-or-v1-half");
  // The waiting begins together with the crash, so that a short "Not connected" is not missed. The
  // request may fail, as the server that would answer it is the one that ends.
  await Promise.all([
    window.getByText("Not connected").waitFor(),
    app.simulation({ crash: true }).catch(() => {}),
  ]);
  await window.getByText("Not connected").waitFor({ state: "detached" });
  expect(await key.inputValue()).toBe("sk-or-v1-half");
  // The refusal can only arrive through the new server program, which shows that the page is
  // connected to it again.
  await app.refuse("SettingsService.SetVision", "That key is used up");
  await key.press("Enter");
  await window.getByText("That key is used up").waitFor();
});
