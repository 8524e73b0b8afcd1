/*
 * Follows a bed from opening it to quitting the application, with the server made to refuse or
 * hold calls at chosen moments. The tests share one application and depend on their order: the bed
 * with a phone stand made in the second test gets its further parts in later ones, and the last
 * test ends the process. A held call keeps a change unsaved for as long as a test needs, until
 * release() lets it through. Results are read from the page, from the server's lists and from the
 * questions the desktop was told to ask.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { block, stlOf } from "../geometry/test-stl";
import { type Application, openApplication } from "./application";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app?.close());

const button = (name: string) => app.window.getByRole("button", { name, exact: true });
const plate = () => app.window.getByRole("tab", { selected: true });

test("a bed is led to by its address, and a file to its plate, whichever is open beside it", async () => {
  type Bed = { id: string; title: string; items?: { name: string }[] };
  const { list } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
  const hooks = list.find(({ title }) => title === "Hooks") as Bed;
  const beside = app.window.getByRole("tab", { name: "Shelf brackets" });
  const isOpen = (title: string) => expect.poll(() => plate().textContent()).toContain(title);
  await app.go(`/bed/${hooks.id}`);
  await isOpen("Hooks");
  await beside.click();
  await isOpen("Shelf brackets");
  // The same address as two steps before, while another tab is selected. It has to lead back to
  // Hooks although the route itself was already visited.
  await app.go(`/bed/${hooks.id}`);
  await isOpen("Hooks");
  await app.desktop({ do: "menu", item: "View/Back" });
  await isOpen("Shelf brackets");

  await button("See every plate together in the 3D view, and move parts between them").click();
  const label = app.window.locator(".label", { hasText: "Plate 3" });
  // The label moves while the view changes to show all plates. Its place is measured only once it
  // stands still, or the drop would miss.
  await (await label.elementHandle())?.waitForElementState("stable");
  const { x = 0, y = 0, width = 0 } = (await label.boundingBox()) ?? {};
  const file = join(app.data, "Doorstop.stl");
  writeFileSync(file, stlOf(block([0, 0, 0], [40, 20, 10])));
  // A page's script cannot drag a file in from the disk, so the drag goes through the browser's
  // own debugging protocol, with the file's path in the data.
  const drag = await app.window.context().newCDPSession(app.window);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  // The point is the middle of the label and 30 pixels above it, which lies on the third plate.
  // With a label at x 200, y 400 and 80 wide, the drop is at 240, 370.
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await drag.send("Input.dispatchDragEvent", { type, x: x + width / 2, y: y - 30, data });
  // Lists every bed that has the part, so the comparison also fails if the file landed on the open
  // plate as well.
  const holding = async () => {
    const { list } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
    const isThere = ({ items }: Bed) => items?.some(({ name }) => name === "Doorstop.stl");
    return list.filter(isThere).map(({ title }) => title);
  };
  await expect.poll(holding).toEqual(["Screwdriver rack"]);
});

test("a part is put on a new bed and queued by keys alone, and a refused print is not lost", async () => {
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await app.window.getByText("Put parts on the bed").waitFor();
  await app.window.getByRole("radio", { name: "Library" }).press("Enter");
  const parts = app.window.getByRole("grid", { name: "Parts quarn has" });
  const part = parts.getByRole("row").filter({ hasText: "Phone stand" });
  await part.waitFor();
  // The letter jumps to a row in the list and Enter puts that part on the bed, without the mouse.
  await parts.press("p");
  await parts.press("Enter");
  await expect.poll(() => plate().textContent()).toContain("1 part");
  await app.window.getByRole("progressbar", { name: /^Slicing for/ }).waitFor();

  const message = "The queue is being put in order";
  await app.refuse("QueueService.Enqueue", message);
  await button("Queue").press("Enter");
  await app.window.getByRole("alert").filter({ hasText: message }).waitFor();
  await button("Queue").press("Enter");
  await app.window.getByText("Queued for later: Phone stand").waitFor();
  await button("Queue again").waitFor();
  type Job = { name: string; later?: boolean };
  const { list } = await app.simulation<{ list: Job[] }>({ list: "jobs" });
  // Exactly one job, although Queue was pressed twice: the refused attempt must not leave one
  // behind.
  expect(list.filter(({ name, later }) => name === "Phone stand" && later)).toHaveLength(1);
});

test("a part that comes while the layout engine fails is told of, and gets its place once that works", async () => {
  // Breaks the layout engine from within the page. Messages with an "action" field are not
  // delivered but reported to the worker's error handler, while others pass to the original
  // function.
  await app.window.evaluate(() => {
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function (message: object, ...more: []) {
      if ("action" in message) this.onerror?.(new ErrorEvent("error"));
      else postMessage.call(this, message, ...more);
    };
    const mend = () => {
      Worker.prototype.postMessage = postMessage;
    };
    // The listener keeps hold of the original function, so a later evaluate() can restore it by
    // sending this event.
    addEventListener("mend", mend, { once: true });
  });
  // A quarn that has the part would find it a place as it slices the bed.
  await app.hold("BedService.SaveSets");
  await app.window.getByRole("grid", { name: "Parts quarn has" }).press("Enter");
  const told = app.window.getByRole("button", { name: "1 part has no place on the plate yet" });
  await told.waitFor();
  await button("Queue again").click();
  const asked = app.window.getByRole("dialog", { name: "Queue it anyway?" });
  await asked.getByText("Phone stand has no place on the plate yet").waitFor();
  await button("Cancel").click();
  await app.window.evaluate(() => dispatchEvent(new Event("mend")));
  await told.waitFor({ state: "detached" });
  // The save is let through only after the notice has gone, so the place must have come from the
  // page and not from the server.
  await app.release();
  type Bed = { title: string; items?: { placement?: object }[] };
  // Gives undefined while no bed has that title, so the poll goes on until the bed is saved with
  // both parts and each has a placement.
  const isPlaced = async () => {
    const { list } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
    const bed = list.find(({ title }) => title === "Phone stand × 2");
    return bed?.items?.every(({ placement }) => placement);
  };
  await expect.poll(isPlaced).toBe(true);
  const { calls } = await app.simulation<{ calls: [] }>({ calls: "QueueService.Enqueue" });
  // The two calls are the refused one and the accepted one from the test before. Cancelling the
  // question must not add a third.
  expect(calls).toHaveLength(2);
});

const quit = { do: "tray", item: "Quit quarn" };
const endSession = { do: "session" };

/** Chooses a command and answers what it asks, if there is an answer. */
async function asks(
  command: Record<string, string>,
  answer?: string,
  question = "Your last changes to a bed are not saved yet",
) {
  // What was asked so far is read and dropped before the command. After it, the calls are read
  // repeatedly until the question appears in them.
  await app.desktop({ do: "calls" });
  await app.desktop(command);
  const asked = async () => JSON.stringify(await app.desktop({ do: "calls" })).includes(question);
  await expect.poll(asked).toBe(true);
  if (answer) await app.desktop({ do: "answer", dialog: "question", value: answer });
}

test("parts on their way hold up quitting, and take nothing from what is typed meanwhile", async () => {
  await app.hold("LibraryService.BringParts");
  await app.window.getByRole("grid", { name: "Parts quarn has" }).press("Enter");
  await button("Bringing in Phone stand").waitFor();
  const canvas = app.window.getByRole("application", { name: "The bed in 3D" }).locator("canvas");
  // The parts are selected from the canvas first, because the line under the id belongs to the
  // selected parts.
  await canvas.focus();
  await app.desktop({ do: "menu", item: "Edit/Select All" });
  const line = app.window.getByRole("textbox", { name: "The line cut under the id" });
  await line.click();
  await app.window.keyboard.type("Happy birthday Paola, f");
  // What was typed may not be saved yet either, and is named first.
  await asks(quit, "Keep open", "if the application stays open until then");
  await app.release();
  // The new part arrives in the middle of the sentence. The rest is typed without clicking the
  // field again, so losing the focus or the text would show in the full line.
  await expect.poll(() => plate().textContent()).toContain("3 parts");
  await app.window.keyboard.type("rom all of us");
  expect(await line.inputValue()).toBe("Happy birthday Paola, from all of us");
  await line.press("Enter");
});

async function rename(name: string) {
  await app.window.getByRole("heading", { level: 1 }).getByRole("button").click();
  await app.window.getByRole("textbox", { name: "Name", exact: true }).fill(name);
  await app.window.keyboard.press("Enter");
}

const reload = { do: "menu", item: "View/Reload" };
const bedNames = async () => {
  const { list } = await app.simulation<{ list: { name: string }[] }>({ list: "beds" });
  return list.map(({ name }) => name);
};

test("a name that is still being typed is kept when the page is loaded anew", async () => {
  await app.window.getByRole("heading", { level: 1 }).getByRole("button").click();
  await app.window.keyboard.type("For the fair");
  // The wait for the load starts before the reload is asked for, otherwise the event could pass
  // unnoticed.
  const loaded = app.window.waitForEvent("load");
  await app.desktop(reload);
  await loaded;
  // Read once and not polled: by the time the page has loaded again, the name must already be with
  // the server.
  expect(await bedNames()).toContain("For the fair");
});

test("quitting and reloading ask before they lose what the server could not save", async () => {
  await app.desktop({ do: "menu", item: "View/New Bed" });
  // Holds the save of the name that follows, so the change is still unsaved when quitting, ending
  // the session and reloading each ask about it.
  await app.hold("BedService.SaveSets");
  await rename("For the shop");
  await asks(quit, "Keep open");
  await asks(endSession, "Keep open");
  await asks(reload, "Keep the page");
  await app.release();
  await expect.poll(bedNames).toContain("For the shop");

  await app.window.getByRole("radio", { name: "Library" }).click();
  await app.window.getByRole("row").filter({ hasText: "Phone stand" }).dblclick();
  await expect.poll(() => plate().textContent()).toContain("1 part");
  await app.hold("QueueService.Enqueue");
  await button("Queue").click();
  // Who leaves the bed and comes back cannot queue it twice.
  await app.go("/printers");
  await app.desktop({ do: "menu", item: "View/Back" });
  // The enqueue call is still held, and the button has to stay disabled even though the page was
  // left and opened again.
  expect(await button("Queue").isDisabled()).toBe(true);
  await asks(quit, "Keep open", "What you asked for last has not reached quarn yet");
  await app.release();
  await app.window.getByText("Queued for later: For the shop").waitFor();

  await app.hold("BedService.SaveSets");
  await rename("For nobody");
  const loaded = app.window.waitForEvent("load");
  await asks(reload, "Reload and lose them");
  await loaded;

  // The question goes as soon as nothing is left to ask about.
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await app.hold("BedService.SaveSets");
  await rename("For the road");
  // No answer is given here. Releasing the save removes the reason for the question, and quitting
  // goes on by itself.
  await asks(quit);
  await app.release();
  // Settles when the process has ended. If the question stayed open, this would wait until the
  // test runs out of time.
  await app.ended;
});
