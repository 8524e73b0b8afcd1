/*
 * Presses real mouse buttons just after the page has changed, and checks that a press reaches only
 * what a person could have seen there. The first test does so after a reload; the others lay a
 * bench of buttons over the page, let a case change it, press, and read from `bench` which button
 * was reached. `lay` and the functions given to `evaluate` run in the page, so they share nothing
 * with the test but their arguments and that global.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app.close());

test("the first press counts on a page that was loaded under the pointer", async () => {
  const { window } = app;
  const link = (name: string) => window.getByRole("navigation").getByText(name, { exact: true });
  const pointAt = async (name: string) => {
    const { x, y } = (await link(name).boundingBox()) as DOMRect;
    await window.mouse.move(x + 5, y + 5);
  };
  await pointAt("Printers");
  await window.reload();
  await link("Queue").waitFor();
  await window.waitForTimeout(300);
  await pointAt("History");
  await pointAt("Queue");
  // The bare mouse presses where the pointer stands; `click` on the link would wait and move there
  // by itself.
  await window.mouse.down();
  await window.mouse.up();
  await window.getByRole("heading", { level: 1, name: "Queue" }).waitFor({ timeout: 20_000 });
});

/** How soon after a change the press must come, for the person not to have seen that. */
const UNSEEN_MS = 200;

interface Bench {
  change: (what: string) => void;
  /** What the last press reached, and how long after the change it came. */
  reached: string;
  /**
   * In milliseconds; it says something only once `change` has run, as the time of the change
   * starts at 0.
   */
  after: number;
}
/**
 * Only declared here: `lay` puts it into the page, and it is read inside `evaluate`.
 */
declare const bench: Bench;

/** Rows of 40 pixels at the window's left edge, each with its button, and the same every time. */
function lay() {
  // A former bench goes first, so that no id is there twice and a removed first row is back.
  document.querySelector("#bench")?.remove();
  const buttons = ["one", "two", "three", "four", "five"].map(
    (name) =>
      `<button id="${name}" style="display: block; width: 200px; height: 40px">1 ×</button>`,
  );
  // Four rows of 40 show in the 160 pixels; the tall paragraph leaves room to scroll.
  document.body.insertAdjacentHTML(
    "beforeend",
    `<div id="bench" style="position: fixed; z-index: 999; inset: 0 auto auto 0; height: 160px; overflow: auto">
      ${buttons.join("")}<p style="height: 900px"></p></div>`,
  );
  const at = (id: string) => document.querySelector(`#${id}`) as HTMLElement;
  let changedAt = 0;
  const made: Bench = {
    reached: "",
    after: 0,
    change(what) {
      changedAt = performance.now();
      // All rows move up by 40, so at height 60 "three" takes the place of "two".
      if (what === "goes") at("one").remove();
      else at("two").textContent = what;
    },
  };
  at("bench").onclick = ({ target }) => {
    made.reached = (target as Element).id;
  };
  // A right press raises no click but this event, and is noted the same way.
  at("bench").oncontextmenu = at("bench").onclick;
  window.onkeydown = () => made.change("goes");
  // Capturing at the window notes the time before handlers on the elements get the event, even if
  // one of them stops it.
  window.addEventListener(
    "pointerdown",
    ({ timeStamp }) => {
      made.after = timeStamp - changedAt;
    },
    { capture: true },
  );
  Object.assign(globalThis, { bench: made });
}

const change = (page: Page, what: string) => page.evaluate((to) => bench.change(to), what);
/** Until what has changed was to be seen for a while: a busy computer draws it late. */
const rest = (page: Page) =>
  page.evaluate(
    () =>
      new Promise((done) => {
        // The second frame begins after the first was handled, so the change is drawn by then; 400
        // ms more is twice `UNSEEN_MS`.
        requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done, 400)));
      }),
  );
/** In the second row. */
const [X, Y] = [100, 60];

/** Has the pointer come to what is marked so. */
async function mark(page: Page, id: string, attribute: string) {
  // The pointer is off the buttons while the mark is set, and comes upon it anew.
  await page.mouse.move(X + 400, Y);
  await page.evaluate(([id, name]) => document.getElementById(id)?.setAttribute(name, ""), [
    id,
    attribute,
  ] as const);
  await page.mouse.move(X, Y);
}

/**
 * Each case has its name, what happens before the press, and the id that the press has to reach;
 * "" stands for none.
 */
const cases: [string, (page: Page) => Promise<unknown>, string][] = [
  ["nothing changes", async () => {}, "two"],
  ["another comes under the pointer", (page) => change(page, "goes"), ""],
  [
    "that was long enough ago",
    async (page) => {
      await change(page, "goes");
      await rest(page);
    },
    "three",
  ],
  [
    "the hand trembles",
    async (page) => {
      await change(page, "goes");
      await page.mouse.move(X + 1, Y);
    },
    "",
  ],
  [
    "the hand is on its way from row to row",
    async (page) => {
      await change(page, "goes");
      // Height 100 is where "three" was and "four" now is, and neither may get the press.
      await page.mouse.move(X, Y + 40);
    },
    "",
  ],
  [
    "the hand comes from elsewhere",
    async (page) => {
      await change(page, "goes");
      await page.mouse.move(X + 400, Y);
      await page.mouse.move(X, Y);
    },
    "three",
  ],
  ["a button turns into its opposite", (page) => change(page, "Mark not clear"), ""],
  ["a button tells another figure", (page) => change(page, "2 ×"), "two"],
  [
    "a button that only opens something tells other words",
    async (page) => {
      await mark(page, "two", "aria-haspopup");
      await change(page, "Nothing is running");
    },
    "two",
  ],
  [
    "it shows its own state",
    async (page) => {
      await mark(page, "three", "aria-pressed");
      await change(page, "goes");
    },
    "three",
  ],
  [
    "the person's own press brought it, however late",
    async (page) => {
      await page.evaluate(() => document.getElementById("two")?.setAttribute("aria-busy", "true"));
      await change(page, "goes");
    },
    "three",
  ],
  ["the person's own key brought it", (page) => page.keyboard.press("F9"), "three"],
  [
    "the person's own wheel brought it",
    async (page) => {
      await change(page, "two");
      await rest(page);
      // Scrolling by one row brings "three" under a pointer that stands still.
      await page.mouse.wheel(0, 40);
      await page.waitForTimeout(100);
    },
    "three",
  ],
];

test.each(cases)("a press reaches only what was seen under the pointer: %s", async (_, act, to) => {
  const { window } = app;
  const press = async (button: "left" | "right") => {
    let seen: Pick<Bench, "reached" | "after">;
    do {
      await window.mouse.move(X + 400, Y);
      // Laid while the pointer is elsewhere, then left to rest, so that the bench itself counts as
      // seen before the case begins.
      await window.evaluate(lay);
      await window.mouse.move(X, Y);
      await rest(window);
      await act(window);
      await window.mouse.down({ button });
      await window.mouse.up({ button });
      seen = await window.evaluate(() => bench);
      // On a busy computer the press may come when all was seen.
    } while (to === "" && seen.after > UNSEEN_MS);
    // A case that expects "" is tried again from a fresh bench when its press came, say, 350 ms
    // after the change, as that proves nothing. The other cases take their first press.
    return seen.reached;
  };
  expect(await press("left")).toBe(to);
  expect(await press("right")).toBe(to);
});
