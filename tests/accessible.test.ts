/*
 * Drives the application to see that it can be used by keyboard and screen reader, in both themes,
 * in a narrow window and in forced colours. PAGES pairs each route with the steps that open
 * something on it and leave it again; one test runs axe over all of them, another measures those
 * that need no step. The application is opened once with simulated data and shared, so what a test
 * changes is still there for the next.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AxeResults, ElementContext, RunOptions } from "axe-core";
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Navigation } from "../bridge/navigation";
import { HOST, OnshapeSite } from "../standins/onshape/site";
import { type Application, openApplication } from "./application";

/** A page is drawn once nothing in it has changed for so long; one that always moves has the second time. */
const STILL_MS = 200;
const SETTLE_MS = 1500;

/** Where Onshape cannot be reached it is asked again every now and then, and that shows for a moment. */
const site = new OnshapeSite();
let app: Application;
/**
 * Holds the file that the application is launched with; removed at the end.
 */
let folder: string;
/** A part that has changed in Onshape, on a bed. */
const CHANGED = "Screwdriver rack";
/** One of each list of the simulated quarn, by its id. */
const first: Record<string, string> = {};

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "quarn-"));
  const file = join(folder, "box.stl");
  // An STL without a single triangle will do, as the tests only need its tab.
  writeFileSync(file, "solid box\nendsolid box\n");
  app = await openApplication({ launch: [file], hosts: { [HOST]: await site.open() } });
  for (const page of [app.window, app.panel]) {
    // The pages run no code that comes from elsewhere, so it comes the debugger's way.
    const session = await page.context().newCDPSession(page);
    const expression = readFileSync("node_modules/axe-core/axe.min.js", "utf8");
    // This leaves axe on the page's window, where faults looks for it. A reload would lose it, so
    // the pages must be changed without one.
    await session.send("Runtime.evaluate", { expression });
  }
  for (const name of ["beds", "entries", "jobs", "printers"]) {
    type Listed = { list: { id: string; name?: string }[] };
    const { list } = await app.simulation<Listed>({ list: name });
    // Prefers the entry that has changed, then takes the first; an empty list gives an empty id.
    first[name] = (list.find((one) => one.name === CHANGED) ?? list[0])?.id ?? "";
  }
});
afterAll(async () => {
  // The application goes first, since it uses both the site and the folder.
  await app.close();
  site.close();
  rmSync(folder, { recursive: true });
});

interface Axe {
  run(context: ElementContext, options: RunOptions): Promise<AxeResults>;
}

/** Waits until the window shows what it has to show: colours that still fade would seem too pale. */
const settled = (page: Page) =>
  page.evaluate(
    ([still, longest]) =>
      new Promise<void>((done) => {
        const began = performance.now();
        // Starts at the beginning, so a page that never changes still waits the 200 ms.
        let changed = began;
        const watch = new MutationObserver(() => {
          changed = performance.now();
        });
        watch.observe(document.body, { subtree: true, childList: true, attributes: true });
        const look = setInterval(() => {
          const now = performance.now();
          // Animations without an end are left out, or a page with a spinner would take the
          // longest time each time.
          const moves = document
            .getAnimations()
            .some(
              ({ effect, playState }) =>
                playState === "running" &&
                effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY,
            );
          // Waits on while something moves or has just changed, but not beyond the limit: with the
          // last change at 300 ms it is done shortly after 500, and a page that changes all the
          // time is let go at 1500.
          if ((moves || now - changed < still) && now - began < longest) return;
          clearInterval(look);
          watch.disconnect();
          done();
        }, 20);
      }),
    [STILL_MS, SETTLE_MS] as const,
  );

/** What a person who hears or barely sees a page would stumble over, a line each. */
async function faults(page: Page, rules: string[] = []): Promise<string[]> {
  // The function runs inside the page and cannot see the test's variables, so the rules are handed
  // over as an argument.
  const { violations } = await page.evaluate((rules) => {
    const { axe } = window as unknown as { axe: Axe };
    // A row that its list cuts off would seem to have a name without its words.
    const cut = [...document.querySelectorAll("[role=option], [role=row]")].filter((row) => {
      // Looks at a point just inside the lower left corner. If something else lies there, or it is
      // outside the window, the row counts as cut off and axe passes it over.
      const { left, bottom } = row.getBoundingClientRect();
      return !row.contains(document.elementFromPoint(left + 9, bottom - 1));
    });
    // Named rules run alone. Without names axe's usual set runs, with one more rule that it leaves
    // off by default.
    const which =
      rules.length > 0
        ? { runOnly: rules }
        : { rules: { "label-content-name-mismatch": { enabled: true } } };
    return axe.run({ exclude: cut }, { resultTypes: ["violations"], ...which });
  }, rules);
  // One entry for each element at fault, with the message, where it is and its markup, so a failed
  // test shows what to look for.
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ target, html, any }) => `${id}: ${any[0]?.message ?? ""}\n${target}\n${html}`),
  );
}

/**
 * Several buttons may bear the same name, also hidden ones, so the first that can be seen is
 * taken.
 */
const press = (name: string | RegExp) =>
  app.window.getByRole("button", { name }).filter({ visible: true }).first().click();
/**
 * Returns the step instead of taking it, so that it can stand in the table of pages.
 */
const section = (name: string) => () =>
  app.window.getByRole("option", { name, exact: true }).click();
const part = (name: string | RegExp) => app.window.getByRole("radio", { name }).first().click();
const leave = () => app.window.keyboard.press("Escape");
const row = (name: string) => app.window.getByRole("option").filter({ hasText: name }).click();

/** Each page, and what opens on it. */
const PAGES: Record<string, [() => Navigation, (() => Promise<unknown>)?, (() => unknown)?]> = {
  printers: [() => "/printers"],
  "the printers' gauges": [() => "/printers", () => press(/printers printing/), leave],
  "adding a printer": [() => "/printers?add=1", undefined, leave],
  "the code of a printer that was found": [
    () => "/printers?add=1",
    () => row("LAN Only off"),
    () => app.window.getByRole("dialog").getByRole("button", { name: "Close" }).click(),
  ],
  "adding a build plate": [() => "/printers", () => press("Add a build plate"), leave],
  "a printer": [() => `/printers/${first.printers}`],
  "a printer's log": [() => `/printers/${first.printers}`, () => part("Log")],
  "marking it broken": [() => `/printers/${first.printers}`, () => press("Mark broken…"), leave],
  queue: [() => "/queue"],
  "the plan": [() => "/queue", () => part(/^Pipeline/)],
  beds: [() => "/library/beds"],
  "chosen beds, and a menu": [
    () => "/library/beds",
    async () => {
      // Choosing all beds comes first, so that the tags menu is opened for a choice.
      await app.window.getByRole("grid", { name: "Beds" }).press("Control+a");
      await press(/All tags$/);
    },
    leave,
  ],
  "a bed's menu, and a tooltip": [
    () => "/library/beds",
    async () => {
      await press("More ways to queue");
      await app.window.getByRole("menuitem", { name: "Queue ready" }).hover();
      // A tooltip may come with a delay, and without this wait the check could run before it is
      // there.
      await app.window.locator(".tooltip").waitFor();
    },
    leave,
  ],
  parts: [() => "/library/parts"],
  "parts in Onshape": [
    () => "/library/parts",
    async () => {
      // The simulated sign-in has to come before the Onshape list is opened. It is not undone, so
      // the pages after this one run with it too.
      await app.simulation({ onshape: { connected: true, signedIn: true } });
      await part("Onshape");
      await app.window.getByRole("searchbox", { name: /^Search documents/ }).fill("slider");
      await row("Camera slider drive");
      await row("Gears");
      // The step ends only when the parts of the document are listed, so the check sees the full
      // list.
      await app.window.getByRole("row").filter({ hasText: "Gear 24 teeth" }).waitFor();
    },
  ],
  "a part": [() => `/library/parts/${first.entries}`],
  "a part's beds": [() => `/library/parts/${first.entries}`, () => press("Update to V2"), leave],
  "a bed": [() => `/bed/${first.beds}`],
  "what can be done with a bed": [() => `/bed/${first.beds}`, () => press("More"), leave],
  "a bed's filaments": [() => `/bed/${first.beds}`, () => press(/^Filament/), leave],
  "a new bed": [() => "/bed/new"],
  history: [() => "/history"],
  "the history's filters": [() => "/history", () => press("Filter"), leave],
  "a print": [() => `/job/${first.jobs}`],
  ...Object.fromEntries(
    ["Account", "Stats", "Watching prints", "Printers", "3D controls", "Files"].map((name) => [
      `settings: ${name}`,
      [() => "/settings", section(name)],
    ]),
  ),
  "printer set-up": [() => "/settings/printer-setup"],
  search: [
    () => "/queue",
    async () => {
      await press("Search everything");
      await app.window.keyboard.type("a");
    },
    leave,
  ],
  jobs: [() => "/queue", () => press(/jobs/i), leave],
  notifications: [() => "/notifications", undefined, leave],
  // Side by side, both themes would have each of their regions twice.
  "the widgets": [
    () => "/design",
    () => app.window.getByRole("radio", { name: "Light", exact: true }).click(),
  ],
  "the walk-through": [() => ":onboarding", undefined, () => press("Not now")],
};

test("no page shuts anybody out, in either theme", async () => {
  const found: Record<string, string[]> = {};
  // Faults are gathered by page and theme and compared at the end, so one run shows all of them
  // and not just the first.
  const check = async (name: string, page: Page) => {
    for (const colorScheme of ["light", "dark"] as const) {
      await page.emulateMedia({ colorScheme });
      // Switching the theme may set colours fading, and a shade halfway could fail the contrast
      // rule.
      await settled(page);
      // All but the colours is the same in both.
      const faulty = await faults(page, colorScheme === "dark" ? ["color-contrast"] : []);
      if (faulty.length > 0) found[`${name}, ${colorScheme}`] = faulty;
    }
  };
  // The file from the launch is what the window shows first, so it is checked before any route is
  // opened.
  await app.window.getByRole("tab", { name: "box.stl", selected: true }).waitFor();
  await check("a file", app.window);
  for (const [name, [route, open, close]] of Object.entries(PAGES)) {
    // The routes are functions because the table is built when the module loads, before beforeAll
    // has found the ids. They must not be called any earlier than here.
    await app.go(route());
    await settled(app.window);
    await open?.();
    await check(name, app.window);
    // Closes what was opened, so that it does not lie over the next page.
    await close?.();
  }
  await check("the panel", app.panel);
  expect(found).toEqual({});
});

test("a narrow window keeps each page's name and all that is beside it, and scrolls no pane sideways", async () => {
  const { window } = app;
  const cut: string[] = [];
  for (const [name, [route, open]] of Object.entries(PAGES)) {
    // Only the page itself is measured; entries that need a step to open something are passed
    // over.
    if (open) continue;
    await app.go(route());
    // The narrowest comes last.
    for (const width of [1000, 860]) {
      await window.setViewportSize({ width, height: 700 });
      await settled(window);
      const bell = await window.getByRole("button", { name: /^Notifications/ }).boundingBox();
      const words = await window.locator("header h1").first().boundingBox();
      // The bell must end within the window and the heading keep at least 40 pixels. At a width of
      // 860, a bell that begins at 840 and is 36 wide ends at 876 and is noted.
      if (!bell || bell.x + bell.width > width || !words || words.width < 40)
        cut.push(`${name}, ${width}`);
    }
    // Runs after the loop, so the window still has its narrowest width of 860 here.
    const sideways = await window.evaluate(() =>
      [...document.querySelectorAll(".scroll")].some(
        ({ scrollWidth, clientWidth }) => scrollWidth > clientWidth,
      ),
    );
    if (sideways) cut.push(`${name}, sideways`);
    // Some routes open something by themselves, as the one for adding a printer does, and it must
    // not stay for the next page.
    await window.keyboard.press("Escape");
  }
  expect(cut).toEqual([]);
});

test("after a press the keyboard goes on from what came of it, which is said", async () => {
  const { window } = app;
  // The window is shared and may still be narrow from an earlier test.
  await window.setViewportSize({ width: 1200, height: 780 });
  const list = async (name: string) =>
    (await app.simulation<{ list: Record<string, string>[] }>({ list: name })).list;
  // Tells where the keyboard is: the label or text of the focused element, or a phrase of its own
  // when nothing has the focus or it lies above or below the window. Neither phrase matches an
  // expected name, so both fail the test.
  const focused = () =>
    window.evaluate(() => {
      const at = document.activeElement ?? document.body;
      if (at === document.body) return "nowhere";
      const { top, bottom } = at.getBoundingClientRect();
      if (top < 0 || bottom > innerHeight) return "out of sight";
      return (at.getAttribute("aria-label") ?? at.textContent ?? "").trim();
    });
  // Asks again until it matches, because the focus moves only once the page has been redrawn.
  const leadsTo = (what: string | RegExp) => expect.poll(focused).toMatch(what);
  // Waits for the message to be in the page rather than to be visible, since it may be meant for
  // screen readers alone.
  const says = (text: string) =>
    window.getByRole("status").filter({ hasText: text }).waitFor({ state: "attached" });
  // Focuses the element and presses Enter, so no mouse is involved and the focus starts out on
  // what was pressed.
  const enter = (role: "button" | "option" | "row", name: string | RegExp) =>
    window.getByRole(role, { name }).filter({ visible: true }).first().press("Enter");

  await app.go("/queue");
  await leadsTo("Queue");
  expect(await window.title()).toBe("Queue – quarn");
  await part(/^Stack/);
  const waiting = (await list("jobs")).filter(({ state }) => state === "JOB_STATE_QUEUED");
  const [job, next] = waiting;
  // One step down takes the first waiting job to the second place, which is what the message has
  // to say.
  await window.getByRole("button", { name: `Move ${job?.name}` }).press("ArrowDown");
  await says(`${job?.name} 2 of `);
  await window.getByRole("row", { name: next?.name }).focus();
  // The job whose row has the focus begins to print and so is no longer queued; the focus has to
  // go to the job that is left beside it, not get lost.
  await app.simulation({ job: next?.id, set: { state: "JOB_STATE_PRINTING" } });
  await leadsTo(job?.name ?? "");
  await enter("button", "Take it off the queue");
  await says("is off the queue");

  await enter("button", /waits? to be cleared/);
  await enter("button", "Mark clear");
  await leadsTo(/^Cedar/);

  const choices = [{ id: "keep", label: "Keep it" }];
  // There are two, so that after one is answered the focus has another to go to.
  for (const title of ["Is the fan fine?", "Is the lamp fine?"])
    await app.simulation({ notify: { id: title, title, choices } });
  await says("Is the lamp fine?");
  await app.go("/notifications");
  await enter("button", "Keep it: Is the lamp fine?");
  await leadsTo("Is the fan fine?");
  await says("Answered: Is the lamp fine?");
  await window.keyboard.press("Escape");

  await app.go("/history");
  await window.getByRole("searchbox").fill("a");
  const rows = window.getByRole("listbox", { name: "Prints" }).getByRole("option");
  // Noted before the print is opened, to tell later whether Back returns to the same row.
  const last = (await rows.last().textContent())?.trim().slice(0, 9) ?? "";
  await rows.last().press("Enter");
  await leadsTo(last.slice(0, 4));
  await enter("button", "Back");
  await leadsTo(last);
  // The search must outlast the visit to the print, or the row would be found in another list.
  expect(await window.getByRole("searchbox").inputValue()).toBe("a");

  await app.go("/settings");
  await enter("option", "This computer");
  await enter("button", "Use a quarn on another computer");
  await leadsTo("Type its address instead");
  await enter("button", "Cancel");
  // Giving up leads back to the button that it began with.
  await leadsTo("Use a quarn on another computer");
});

test("in the few colours of a person's own choice it can be seen what is on and which page is shown", async () => {
  const { window } = app;
  await window.emulateMedia({ forcedColors: "active" });
  // Compares the pictures of one element before and after a change. Equal bytes mean that the
  // change cannot be seen in these colours.
  const looksElse = async (it: Locator, change: () => Promise<unknown>) => {
    const before = await it.screenshot();
    await change();
    await settled(window);
    expect((await it.screenshot()).equals(before)).toBe(false);
  };
  await app.go("/settings");
  await section("Watching prints")();
  const watches = window.getByRole("switch").first();
  await looksElse(watches, () => watches.press("Enter"));
  // The same entry is pictured on another page and on its own, so being the current page has to
  // show.
  await looksElse(window.getByRole("option", { name: "History" }), () => app.go("/history"));
  // Gives the shared window its usual colours back.
  await window.emulateMedia({ forcedColors: null });
});
