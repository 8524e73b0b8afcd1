/*
 * Checks the queue page: its order, moving prints by keys and by mouse, the timeline, and the
 * controls of a print that cannot start. What the page shows is read with order, what the server
 * has with kept, and soon repeats a reading until it fits. The tests share one application and
 * build on each other: the order that the arrow keys leave is where the drag begins, and the last
 * test changes the printers for good.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
  await app.desktop({ do: "menu", item: "View/Queue" });
  await row("Shelf brackets").waitFor();
});
afterAll(() => app.close());

const list = () => app.window.getByRole("grid", { name: "The queue" });
const row = (title: string) => list().getByRole("row").filter({ hasText: title });
const handle = (title: string) => app.window.getByLabel(`Move ${title} in the queue`);
/** The prints and headings as they follow each other on the page. */
const order = () => list().locator("h2, .title").allTextContents();
/** The prints as the server has them. */
const kept = () =>
  app.window.evaluate(async () => {
    // The call is made inside the page, where the api: scheme is known. The result has names
    // without headings, unlike order.
    const headers = { "Content-Type": "application/json" };
    const asked = { method: "POST", headers, body: "{}" };
    const answer = await fetch("api://quarn/quarn.v1.QueueService/ListQueue", asked);
    return (await answer.json()).jobs.map(({ name }: { name: string }) => name);
  });
/** Notes the first print that the page shows as soon as the next drop was heard. */
const noteDrop = () =>
  list().evaluateHandle((rows) => {
    const drop = { first: "" };
    const note = () => {
      drop.first = rows.querySelector(".title")?.textContent ?? "";
    };
    // A bubbling event reaches the window last, so the page's own handlers nearer to the print
    // have run before the note is taken. The returned object is filled in later and read through
    // its handle.
    addEventListener("pointerup", note, { once: true });
    return drop;
  });
const soon = <T>(read: () => T) => expect.poll(read);

test("a print that could start says whose plate it waits for, though a busy printer could take it", async () => {
  const rooks = row("Rooks for the big board");
  await rooks.getByText("Next on Cedar").waitFor();
  await rooks.getByText("Waits for a clear plate on Cedar").waitFor();
  await rooks.getByText("Once the plate is clear").waitFor();
});

test("the arrow keys carry a print over the heading, and its handle keeps the focus", async () => {
  // Oven knobs is the last under Ready, so one step down takes it over the heading and to the top
  // of Later.
  await handle("Oven knobs").press("ArrowDown");
  await soon(order).toEqual([
    "Ready",
    "Shelf brackets",
    "Fluted vase",
    "Rooks for the big board",
    "Later",
    "Oven knobs",
    "Drawer handles",
    "Honeycomb coasters",
  ]);
  // These keys go to whatever has the focus, so they work only if the handle kept it. The first
  // takes the print back over the heading, the second past the rooks.
  await app.window.keyboard.press("ArrowUp");
  await app.window.keyboard.press("ArrowUp");
  const moved = [
    "Shelf brackets",
    "Fluted vase",
    "Oven knobs",
    "Rooks for the big board",
    "Drawer handles",
    "Honeycomb coasters",
  ];
  // The first four names stand under Ready and the other two under Later.
  await soon(order).toEqual(["Ready", ...moved.slice(0, 4), "Later", ...moved.slice(4)]);
  await soon(kept).toEqual(moved);
});

test("a print is dragged to its place, and goes back when the server refuses", async () => {
  const before = await order();
  const message = "Somebody else is putting the queue in order";
  // "held" keeps the refusal back until release(), so that the print can be seen in its new place
  // before it has to return.
  await app.refuse("QueueService.MoveJob", message, "held");
  // News of the queue ends a drag; then it takes another.
  const dragUp = async () => {
    let first = "";
    await soon(async () => {
      await handle("Honeycomb coasters").hover();
      await app.window.mouse.down();
      const top = await row("Shelf brackets").boundingBox();
      // Several steps make several move events, as a hand would, instead of one jump.
      await app.window.mouse.move(400, (top?.y ?? 0) + 40, { steps: 4 });
      // Has to listen before the button is let go, or the drop would be missed.
      const drop = await noteDrop();
      await app.window.mouse.up();
      first = (await drop.jsonValue()).first;
      // Place 0 is the heading "Ready", so place 1 is the first print.
      return (await order())[1];
    }).toBe("Honeycomb coasters");
    // The print must already be on top at the moment of the drop, without jumping back first.
    expect(first).toBe("Honeycomb coasters");
  };
  await dragUp();
  await app.release();
  await app.window.getByRole("alert").filter({ hasText: message }).waitFor();
  expect(await order()).toEqual(before);

  await dragUp();
  // The slice leaves out "Ready" at the front and the coasters at the end, which are written anew
  // before it.
  await soon(order).toEqual(["Ready", "Honeycomb coasters", ...before.slice(1, -1)]);
  await app.window.getByRole("alert").waitFor({ state: "detached" });
  // Before the drag four prints were ready and two later; the coasters changed sides.
  await app.window.getByText(/^5 ready · 1 later, done at /).waitFor();
});

test("the timeline has a lane for each printer, and is there again after the page was left", async () => {
  await app.window.getByRole("radio", { name: /^Pipeline/ }).click();
  const block = app.window.getByRole("button", { name: /^Shelf brackets .* to .*, \d+ h/ });
  await block.waitFor();
  const lanes = await app.window.locator(".lane").count();
  const { list: printers } = await app.simulation<{ list: object[] }>({ list: "printers" });
  expect(lanes).toBe(printers.length);
  await block.click();
  await app.window.getByRole("heading", { level: 1, name: "Shelf brackets" }).waitFor();
  await app.desktop({ do: "menu", item: "View/Back" });
  await block.waitFor();

  // Until there is a plan, the reason stands in its place.
  const refuse = { message: "The plan is being made anew" };
  // Three forecasts in a row are refused, so a single "Try again" may not be enough and the loop
  // below presses it as often as needed.
  await app.simulation({ next: { method: "QueueService.Forecast", times: 3, refuse } });
  await app.window.reload();
  await app.window.getByRole("heading", { level: 1, name: "Printers" }).waitFor();
  await app.desktop({ do: "menu", item: "View/Queue" });
  await app.window.getByText(refuse.message).waitFor();
  await soon(async () => {
    const again = app.window.getByRole("button", { name: "Try again" });
    // The button can vanish between the look and the click; the short limit keeps that from using
    // up the whole wait.
    if (await again.isVisible()) await again.click({ timeout: 1000 });
    return block.isVisible();
  }).toBe(true);
});

test("a print that no printer can take says so beside its controls, each of which does what it says", async () => {
  await app.desktop({ do: "set", links: { "bambu-connect": "Bambu Connect" } });
  await app.go("/printers");
  await app.go("/queue");
  const { list: printers } = await app.simulation<{ list: { id: string; name: string }[] }>({
    list: "printers",
  });
  const faults: Record<string, object> = {
    Birch: { developerMode: false },
    Cedar: { errors: [{ code: "0500_4003", message: "Jam." }] },
  };
  // Printers without an entry in faults go offline. Birch and Cedar stay online, but each has its
  // own hindrance, so nobody can take the print.
  for (const { id, name } of printers)
    await app.simulation({ printer: id, set: faults[name] ?? { online: false } });
  await app.window.getByRole("radio", { name: /^Stack/ }).click();
  await app.window.setViewportSize({ width: 860, height: 700 });
  const rooks = row("Rooks for the big board");
  const reason = rooks.getByText("No printer can take it");
  await reason.waitFor();
  await rooks.getByRole("button", { name: "Bambu Connect…" }).waitFor();
  // A badge whose content is wider than its box would have its words cut off.
  expect(await reason.evaluate((badge) => badge.scrollWidth <= badge.clientWidth)).toBe(true);
  const edges = await rooks
    .getByRole("button")
    .evaluateAll((buttons) => buttons.map((button) => button.getBoundingClientRect().right));
  // The rightmost button must end before 844, which is 16 pixels short of the window's edge.
  expect(Math.max(...edges)).toBeLessThan(860 - 16);

  const press = (name: string | RegExp) => rooks.getByRole("button", { name }).click();
  await app.refuse("QueueService.HandOff", "It is being sliced anew");
  await press("Bambu Connect…");
  await app.window.getByText("It is being sliced anew").waitFor();
  await press("Clear");
  await rooks.getByRole("button", { name: "Clear" }).waitFor({ state: "detached" });
  // Compares places in the list of headings and prints: at 5 with "Later" at 6 the print is ready,
  // and behind the heading it is later.
  const isLater = async () => {
    const shown = await order();
    return shown.indexOf("Rooks for the big board") > shown.indexOf("Later");
  };
  await press(/^Move it down to Later/);
  await soon(isLater).toBe(true);
  await press(/^Move it up to Ready/);
  await soon(isLater).toBe(false);
  await rooks.getByRole("button", { name: "Take it off the queue" }).click();
  await rooks.waitFor({ state: "detached" });
});
