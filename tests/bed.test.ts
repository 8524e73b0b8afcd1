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
