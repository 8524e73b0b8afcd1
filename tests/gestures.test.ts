/*
 * Hurried and awkward hands are played here: double clicks, a drag while the list shrinks, a print
 * moved by key through a long queue, and slow presses on a button that is redrawn. The tests share
 * one application, and each goes to its own page first. Some change the data through the
 * simulation or a request from the page, so that something happens under the pointer that the hand
 * did not cause.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";
import { doubleClick } from "./double-click";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app.close());

/**
 * The title is how the card is found again, so each question needs one of its own.
 */
const ask = (id: string, title: string) =>
  app.simulation({
    notify: { id, title, choices: [{ id: "handled", label: "Handled" }] },
  });
const card = (title: string) => app.window.getByRole("article").filter({ hasText: title });

test("a double click does one thing, whatever comes under the pointer meanwhile", async () => {
  const { window } = app;
  await app.go("/queue");
  const rows = window.getByRole("grid", { name: "The queue" }).locator("[aria-selected]");
  await rows.first().waitFor();
  const count = await rows.count();
  await doubleClick(window.getByRole("button", { name: "Take it off the queue" }).first());
  // The next row may slide under the pointer between the two presses. With 8 prints at first, 7
  // must be left and not 6.
  await expect.poll(() => rows.count()).toBe(count - 1);

  await app.go("/printers");
  await window.getByRole("article", { name: "Alder" }).getByText("Alder").first().click();
  await doubleClick(window.getByRole("button", { name: "Pause", exact: true }));
  // Resume takes the place of Pause, so a second press that counted would set the printer going
  // again.
  await window.getByRole("button", { name: "Resume", exact: true }).waitFor();
  await doubleClick(window.getByRole("button", { name: "Mark broken…" }));
  // The dialog has to be still open to be closed here, so the second press must not have shut it.
  await window.getByRole("dialog").getByRole("button", { name: "Close" }).click();
});

test("a double click answers one question, and a refused answer is said where it comes back", async () => {
  await ask("one", "Is the first one fine?");
  await ask("two", "Is the second one fine?");
  await app.go("/notifications");
  await card("Is the second one fine?").waitFor();
  await doubleClick(card("Is the second one fine?").getByRole("button", { name: "Handled" }));
  await card("Is the second one fine?").waitFor({ state: "detached" });

  // This card is still needed, so the double click on the other must not have answered it too.
  const first = card("Is the first one fine?");
  // The refusal is held back until the release, so the card first goes away as if answered and
  // then returns with the reason.
  await app.refuse("NotificationService.AnswerNotification", "Alder is away", "held");
  await first.getByRole("button", { name: "Handled" }).click();
  await first.waitFor({ state: "detached" });
  await app.release();
  await first.getByText("Alder is away").waitFor();
  // The refusal was for one answer, and the same button works the second time.
  await first.getByRole("button", { name: "Handled" }).click();
  await first.waitFor({ state: "detached" });
});

test("a dragged print stays under the pointer though all that were ready leave the queue", async () => {
  const { window } = app;
  await app.go("/queue");
  const handles = window.getByLabel(/^Move .* in the queue/);
  const last = await handles.last().boundingBox();
  if (!last) throw new Error("The queue shows no print.");
  const { mouse } = window;
  await handles.last().hover({ position: { x: 5, y: 5 } });
  await mouse.down();
  // The pointer took hold 5 pixels below the handle's top and ends 15 above it, so it has gone up
  // by 20. A handle that was at 400 must then be at 380.
  await mouse.move(last.x + 5, last.y - 15, { steps: 3 });
  type Listed = { list: { id: string; state: string; later?: boolean }[] };
  const { list } = await app.simulation<Listed>({ list: "jobs" });
  // Prints kept for later stay, and all the others that wait are taken away in the middle of the
  // drag.
  const ready = list.filter(({ state, later }) => state === "JOB_STATE_QUEUED" && !later);
  for (const { id } of ready)
    await app.simulation({ job: id, set: { state: "JOB_STATE_CANCELED" } });
  // Polling would pass at once, before the list has closed its gaps, so a fixed time is given for
  // things to go wrong.
  await window.waitForTimeout(300);
  expect((await handles.last().boundingBox())?.y).toBe(last.y - 20);
  await mouse.up();
});

test("a print moved by key stays in sight, and the list where it is", async () => {
  const { window } = app;
  await app.go("/queue");
  await window.evaluate(async () => {
    const headers = { "Content-Type": "application/json" };
    const call = async (method: string, asked: object) => {
      const request = { method: "POST", headers, body: JSON.stringify(asked) };
      return (await fetch(`api://quarn/quarn.v1.QueueService/${method}`, request)).json();
    };
    const { jobs } = await call("ListQueue", {});
    // Makes the queue long enough to scroll, with copies of the bed that the last print uses.
    await call("Enqueue", { bedIds: [jobs.at(-1).bedId], count: 24, later: true });
  });
  const list = window.locator(".queue");
  const places = () =>
    list.evaluate((scroller) => {
      const focused = document.activeElement?.getBoundingClientRect();
      const { bottom } = scroller.getBoundingClientRect();
      // If nothing has the focus, its edge is taken as one pixel below the list, which counts as
      // out of sight.
      return { scrolled: scroller.scrollTop, seen: (focused?.bottom ?? bottom + 1) <= bottom };
    });
  const handles = window.getByLabel(/^Move .* in the queue/);
  await expect.poll(() => handles.count()).toBeGreaterThan(20);
  await handles.first().focus();
  // More than 20 prints are listed and the first is moved, so 15 steps down don't reach the end.
  for (let moves = 0; moves < 15; moves++) {
    const before = await places();
    await window.keyboard.press("ArrowDown");
    await window.waitForTimeout(50);
    const after = await places();
    expect(after.seen).toBe(true);
    // A single step may scroll a little: from 300 to 380 passes, from 300 to 500 is a jump.
    expect(after.scrolled - before.scrolled).toBeLessThan(140);
  }
});

test("each press on Duplicate makes a copy, though its icon turns into a spinner meanwhile", async () => {
  const { window } = app;
  type Listed = { list: { id: string; name: string }[] };
  const { list } = await app.simulation<Listed>({ list: "beds" });
  await app.go(`/bed/${list.find(({ name }) => name === "Fluted vase")?.id}`);
  const tab = window.getByRole("tab", { name: "Fluted vase", selected: true });
  await tab.filter({ hasText: "1 part" }).waitFor();
  // With the focus in the view, the next keys select the parts on the bed.
  await window.getByRole("application", { name: "The bed in 3D" }).locator("canvas").focus();
  await window.keyboard.press("Control+a");
  await window.getByRole("button", { name: /^Duplicate/ }).hover();
  for (let presses = 0; presses < 3; presses++) {
    await window.mouse.down();
    // Held long enough for the icon to change between down and up. A browser gives the click to
    // what both have in common, so a replaced icon could swallow it.
    await window.waitForTimeout(160);
    await window.mouse.up();
  }
  // One part and three presses make four, so a lost press would leave three.
  await tab.filter({ hasText: "4 parts" }).waitFor();
});
