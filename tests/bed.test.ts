import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app?.close());

const button = (name: string) => app.window.getByRole("button", { name, exact: true });
const plate = () => app.window.getByRole("tab", { selected: true });

test("a part is put on a new bed and queued by keys alone, and a refused print is not lost", async () => {
  await app.desktop({ do: "menu", item: "View/New Bed" });
  await app.window.getByText("Put parts on the bed").waitFor();
  await app.window.getByRole("radio", { name: "Library" }).press("Enter");
  const parts = app.window.getByRole("grid", { name: "Parts quarn has" });
  const part = parts.getByRole("row").filter({ hasText: "Phone stand" });
  await part.waitFor();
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
  expect(list.filter(({ name, later }) => name === "Phone stand" && later)).toHaveLength(1);
});

/** Chooses a command and answers what it asks. */
async function asks(command: Record<string, string>, answer: string) {
  await app.desktop({ do: "calls" });
  await app.desktop(command);
  const asked = async () =>
    JSON.stringify(await app.desktop({ do: "calls" })).includes("showMessageBox");
  await expect.poll(asked).toBe(true);
  await app.desktop({ do: "answer", dialog: "question", value: answer });
}

async function rename(name: string) {
  await app.window.getByRole("heading", { level: 1 }).getByRole("button").click();
  await app.window.getByRole("textbox", { name: "Name", exact: true }).fill(name);
  await app.window.keyboard.press("Enter");
}

test("quitting and reloading ask before they lose what the server could not save", async () => {
  const quit = { do: "tray", item: "Quit quarn" };
  const reload = { do: "menu", item: "View/Reload" };
  await app.hold("BedService.SaveSets");
  await rename("For the shop");
  await asks(quit, "Keep open");
  await asks(reload, "Keep the page");
  await app.release();
  type Bed = { name: string };
  const saved = async () =>
    (await app.simulation<{ list: Bed[] }>({ list: "beds" })).list.map(({ name }) => name);
  await expect.poll(saved).toContain("For the shop");

  await app.hold("BedService.SaveSets");
  await rename("For nobody");
  const loaded = app.window.waitForEvent("load");
  await asks(reload, "Reload and lose them");
  await loaded;
  // Nothing is left to ask about.
  const over = app.window.waitForEvent("close");
  await app.desktop(quit).catch(() => {});
  await over;
});
