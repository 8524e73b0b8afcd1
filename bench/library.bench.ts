/*
 * Measures the beds list of a large library: a key typed in the search, the opening of a folder,
 * and how many lines one tagged bed redraws. The steps are functions that are sent into the page
 * as text, and their cost is the thread time that the browser counts until the next frame is done.
 * Each step keeps its least time over eight rounds. The tagging comes last, because it changes the
 * data and leaves an observer in the page.
 */
import type { Page } from "playwright-core";
import { openApplication } from "../tests/application";
import { FELT, type Figure, SEEN } from "../tools/figure";

const ROUNDS = 8;
const TYPED = ["h", "ho", "hoo", "hook", "e", "er"];
/** The lists have come, and their copies are written. */
const SETTLED_MS = 16_000;
/** Within this a change has come by the stream, and was drawn. */
const HEARD_MS = 3000;

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** Measures the page's own time for steps that it takes, each until it is seen, in ms. */
async function timer(page: Page) {
  const tools = await page.context().newCDPSession(page);
  await tools.send("Performance.enable");
  // The counter is in seconds and keeps growing, so a step's time is the difference of two
  // readings, times 1000.
  const spent = async () => {
    const { metrics } = await tools.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "ThreadTime")?.value ?? Number.NaN) * 1000;
  };
  return async (step: (given: string) => void, given = "") => {
    // The step becomes source text, such as (function type(text) {…})("hook"). It can therefore
    // use its argument and what the page has, but no constant or import of this module.
    const source = `(${step})(${JSON.stringify(given)})`;
    const before = await spent();
    // The frame callback comes before the page is painted, and the timer set in it runs after.
    // Waiting for that timer counts the layout and drawing that the step caused, and not its
    // script alone.
    await page.evaluate(
      `${source}; new Promise((done) => requestAnimationFrame(() => setTimeout(done)))`,
    );
    return (await spent()) - before;
  };
}

/**
 * Setting the value from a script fires no event, so the input event is sent by hand, and it
 * bubbles to reach listeners further up. The selector passes over a main element that is hidden.
 */
function type(text: string): void {
  const field = document.querySelector<HTMLInputElement>("main:not([hidden]) [role=searchbox]");
  if (!field) return;
  field.value = text;
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

/**
 * A click from a script never adds up to a double click, so both are sent, in the order in which a
 * person's would come.
 */
function openFolder(): void {
  const folder = document.querySelector<HTMLElement>("main:not([hidden]) [data-item^='folder/']");
  folder?.click();
  folder?.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
}

function toTop(): void {
  document.querySelector<HTMLElement>("main:not([hidden]) nav[aria-label^=Where] button")?.click();
}

/** Gives the lines that were drawn anew when one bed was tagged. */
async function redrawn(page: Page): Promise<string[]> {
  // The set of names is put on the window because the observer and the later reading are separate
  // calls, which share nothing but the page's globals.
  const bed = await page.evaluate(() => {
    const names = new Set<string>();
    Object.assign(window, { names });
    // A change of text has a text node as its target, which has no closest(), so the search starts
    // from its parent.
    const lineOf = (node: Node | null) =>
      (node instanceof Element ? node : node?.parentElement)?.closest("[data-item]");
    new MutationObserver((changes) => {
      // A line counts once however many of its nodes change. Changes outside any line are left
      // out.
      for (const { target } of changes) {
        const name = lineOf(target)?.getAttribute("data-item");
        if (name) names.add(name);
      }
    }).observe(document.body, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    });
    return document.querySelector<HTMLElement>(
      "main:not([hidden]) [data-item]:not([data-item^='folder/'])",
    )?.dataset.item;
  });
  await page.evaluate(
    (id) =>
      fetch("api://quarn/quarn.v1.TagService/ChangeTags", {
        method: "POST",
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify({ bedIds: [id], add: ["measured"] }),
      }),
    bed,
  );
  // The call's answer is not the redraw: the change still has to come back to the page by the
  // stream.
  await wait(HEARD_MS);
  // The set is spread into an array, which can be handed over from the page.
  return page.evaluate(() => [...(window as unknown as { names: Set<string> }).names]);
}

/** How quickly the beds list answers with 5,000 beds in 300 folders. */
export default async function measure(): Promise<Figure[]> {
  const application = await openApplication({ seed: "large" });
  try {
    const { window: page } = application;
    await application.go("/library/beds");
    await page.locator("[data-files][aria-label=Beds]").getByRole("row").first().waitFor();
    await wait(SETTLED_MS);
    const time = await timer(page);
    const least = new Map<string, number>();
    // The first time is compared with infinity and so is kept as it is.
    const keep = (what: string, ms: number) =>
      least.set(what, Math.min(ms, least.get(what) ?? Number.POSITIVE_INFINITY));
    for (let round = 0; round < ROUNDS; round++) {
      for (const text of TYPED) keep(text, await time(type, text));
      // An empty text clears the search, so that the folders are listed again for the next step.
      // Its time is not kept.
      await time(type);
      await page.locator("[data-files][aria-label=Beds] [data-item^='folder/']").first().waitFor();
      keep("folder", await time(openFolder));
      await page.locator("nav[aria-label^=Where] [aria-current]").last().waitFor();
      // Going back up lets the next round search and open from the same level. This is not kept
      // either.
      await time(toTop);
    }
    // The least of the rounds is taken for each text, and then the worst of those: leasts of 4, 9
    // and 6 ms give 9. A text without a time would make the result NaN.
    const slowest = Math.max(...TYPED.map((text) => least.get(text) ?? Number.NaN));
    // The search is set before the observer starts, so that the redraw of the search itself is
    // mostly over and the tagged bed comes from the lines it found.
    await time(type, "hooks");
    const lines = await redrawn(page);
    return [
      { what: "a key in the search over 5,000 beds", is: slowest, unit: "ms", ...FELT },
      {
        what: "opening one of 300 folders",
        is: least.get("folder") ?? Number.NaN,
        unit: "ms",
        ...SEEN,
      },
      {
        what: "lines drawn anew for one changed bed",
        is: lines.length,
        unit: "",
        atMost: 1,
        atLeast: 1,
        why: "a list that is drawn anew loses its place",
      },
    ];
  } finally {
    await application.close();
  }
}
