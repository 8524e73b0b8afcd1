/*
 * Takes orders through the application as a person would: models are opened from STL files written
 * on the spot, copied, spread over plates and queued. The first test follows one plate on through
 * its print, a failed copy and the repeat, while the second looks at parts that no longer fit.
 * Both share one application and one folder, and each begins with a new bed. The simulation's
 * speed is raised to get past waiting and lowered to keep things still.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { block, stlOf } from "../geometry/test-stl";
import { type Application, openApplication } from "./application";

let app: Application;
const folder = mkdtempSync(join(tmpdir(), "quarn-order-"));

beforeAll(async () => {
  app = await openApplication();
});
afterAll(async () => {
  // The optional call lets the folder be removed even when the application could not be opened.
  await app?.close();
  rmSync(folder, { recursive: true });
});

const button = (name: string) => app.window.getByRole("button", { name, exact: true });
const press = (key: string) => app.window.keyboard.press(key);
const chosen = (name: string) => app.window.getByRole("heading", { level: 2, name, exact: true });
const list = (name: string) => app.window.getByRole("listbox", { name, exact: true });

test("an order in three colours is laid out, hurried, printed, repeated and found by an engraved id", async () => {
  // Slices take their seconds, but no print ends meanwhile.
  await app.simulation({ speed: 10 });
  await app.desktop({ do: "menu", item: "View/New Bed" });
  // The keys become file names, and their order is that of the codes expected below: Red is 10200,
  // Black 10101 and Sunflower Yellow 10402.
  const order = { Hinge: "Red", Latch: "Black", Plaque: "Sunflower Yellow" };
  for (const [i, [name, color]] of Object.entries(order).entries()) {
    const file = join(folder, `${name}.stl`);
    // The index makes the blocks 20, 21 and 22 deep, so that no two files hold the same mesh.
    writeFileSync(file, stlOf(block([0, 0, 0], [30, 20 + i, 10])));
    // The dialog's answer is laid ready before the press that opens it.
    await app.desktop({ do: "answer", dialog: "open", value: [file] });
    await button("Open…").click();
    await chosen(name).waitFor();
    await app.window.getByLabel("Color", { exact: true }).selectOption("Its own");
    await app.window.getByRole("radio", { name: color, exact: true }).click();
  }
  // With its maker's code no near shade is taken for it.
  type Bed = { items?: { name: string; colorCode?: string }[] };
  const codes = async () => {
    // The list may hold other beds too. Cutting the last four characters off "Hinge.stl" leaves a
    // key of the order, which picks out the parts of this test.
    const { list: beds } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
    const parts = beds
      .flatMap(({ items = [] }) => items)
      .filter(({ name }) => name.slice(0, -4) in order);
    return parts.map(({ colorCode }) => colorCode);
  };
  await expect.poll(codes).toEqual(["10200", "10101", "10402"]);
  const plates = app.window.getByRole("tablist", { name: "The plates" }).getByRole("tab");
  // Selecting all and duplicating turns 3 parts into 6 and those into 12. The heading with half
  // the number, first 3 and then 6, proves that the whole selection stands before it is copied.
  for (const parts of [6, 12]) {
    await press("Control+a");
    await chosen(`${parts / 2} parts`).waitFor();
    await press("Control+d");
    await plates.filter({ hasText: `${parts} parts` }).waitFor();
  }
  await button("More").click();
  await app.window.getByRole("menuitem", { name: /^Arrange each part/ }).click();
  // The 12 parts are 4 of each kind, so a plate for each kind makes 3 plates of 4.
  await expect.poll(() => plates.filter({ hasText: "4 parts" }).count()).toBe(3);

  await button("Queue all 3").click();
  await app.window.getByText("Queued for later: 3 plates").click();
  const queue = app.window.getByRole("grid", { name: "The queue" });
  const latches = queue.getByRole("row").filter({ hasText: "Latch × 4" });
  const handle = app.window.getByLabel("Move Latch × 4 in the queue");
  await handle.focus();
  const place = () => queue.locator(".title").allTextContents();
  // The title's index sets the number of presses, one more than the places above it: from index 2
  // there are three. A title that is missing gives -1 and no press at all, and the check below
  // then fails.
  for (let at = (await place()).indexOf("Latch × 4"); at >= 0; at--) await press("ArrowUp");
  await expect.poll(async () => (await place())[0]).toBe("Latch × 4");
  await expect.poll(() => latches.textContent()).toContain("Next on Cedar");
  await app.window.getByText("A plate waits to be cleared").click();
  await button("Mark clear").click();

  // At this speed the print ends while the test waits for it in the history. The speed goes back
  // to 1 before the copies are dealt with.
  await app.simulation({ speed: 1000 });
  await app.desktop({ do: "menu", item: "View/History" });
  const prints = list("Prints").getByRole("option");
  await prints.filter({ hasText: "Latch × 4" }).filter({ hasText: "Printed" }).click();
  await app.simulation({ speed: 1 });
  // This copy's uid is kept so that the search at the end can lead from it back to the same print.
  const uid = (await app.window.locator(".copies button").first().textContent()) ?? "";
  await button("Mark failed…").click();
  await press("Enter");
  await app.window.getByText("Queued again: Latch × 4").waitFor();

  await app.desktop({ do: "menu", item: "View/History" });
  await app.window.getByRole("searchbox").fill(uid);
  await list("Copies by their uid").getByRole("option").filter({ hasText: uid }).click();
  // "Cedar" has to come before "Failed" in one and the same name, so a failed print on another
  // printer would not do.
  await list("Its prints")
    .getByRole("option", { name: /Cedar.*Failed/ })
    .waitFor();
});

test("parts that have no room beside the others any more stay in the queue", async () => {
  await app.desktop({ do: "menu", item: "View/New Bed" });
  const file = join(folder, "Tray.stl");
  writeFileSync(file, stlOf(block([0, 0, 0], [70, 70, 5])));
  await app.desktop({ do: "answer", dialog: "open", value: [file] });
  await button("Open…").click();
  await chosen("Tray").waitFor();
  const plates = app.window.getByRole("tablist", { name: "The plates" }).getByRole("tab");
  // A single part is doubled three times, and each round waits for its number so that the next
  // selection takes in all the copies.
  for (const parts of [2, 4, 8]) {
    await press("Control+a");
    await press("Control+d");
    await plates.filter({ hasText: `${parts} parts` }).waitFor();
  }
  await button("Queue").click();
  await plates.filter({ hasText: "Queued" }).waitFor();
  await app.window.getByRole("radio", { name: "1 plate" }).click();
  // The wider gap makes the plate too small for all 8: three trays in a row would need 3 × 70 + 2
  // × 15 = 240 mm. What is left over moves to a second plate.
  await app.window.getByLabel("Room between parts").selectOption("15 mm");
  await button("Auto arrange").click();
  await app.window
    .getByText(/^No room on this plate: \d parts lie on plate 2, for later$/)
    .waitFor();
  type Bed = { title: string; queued?: number; items: object[] };
  // Adds up the parts on all beds whose title begins with "Tray" and that are queued once, however
  // many plates they are spread over. The sum starts at 0, so the poll simply goes on while no bed
  // matches.
  const ordered = async () => {
    const { list: beds } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
    const queued = beds.filter(({ title, queued }) => title.startsWith("Tray") && queued === 1);
    return queued.map(({ items }) => items.length).reduce((sum, parts) => sum + parts, 0);
  };
  // Parts that had dropped out of the queue on their way to plate 2 would leave the sum below 8.
  await expect.poll(ordered).toBe(8);
});
