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

test("quitting asks before it loses what the server could not save", async () => {
  await app.hold("BedService.SaveSets");
  await app.window.getByRole("heading", { level: 1 }).getByRole("button").click();
  await app.window.getByRole("textbox", { name: "Name", exact: true }).fill("For the shop");
  await app.window.keyboard.press("Enter");
  await app.desktop({ do: "calls" });
  await app.desktop({ do: "tray", item: "Quit quarn" });
  const asked = async () =>
    JSON.stringify(await app.desktop({ do: "calls" })).includes("showMessageBox");
  await expect.poll(asked).toBe(true);
  await app.desktop({ do: "answer", dialog: "question", value: "Keep open" });
  await app.release();
  type Bed = { name: string };
  const saved = async () =>
    (await app.simulation<{ list: Bed[] }>({ list: "beds" })).list.map(({ name }) => name);
  await expect.poll(saved).toContain("For the shop");
});
