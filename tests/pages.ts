import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, chromium, type Locator, type Page } from "playwright-core";

/** Only what hangs is to fail by the clock, however busy the computer is. */
const PATIENCE_MS = 120_000;

async function soon<T>(look: () => T | undefined, missing: string): Promise<T> {
  const until = Date.now() + PATIENCE_MS;
  for (;;) {
    const found = look();
    if (found !== undefined) return found;
    if (Date.now() > until) throw new Error(missing);
    await new Promise((done) => setTimeout(done, 5));
  }
}

/** Connects to the pages of the application that works in a data folder. */
export async function connect(data: string, until = Date.now() + PATIENCE_MS): Promise<Browser> {
  const file = join(data, "DevToolsActivePort");
  const port = await soon(() => {
    const written = existsSync(file) ? readFileSync(file, "utf8") : "";
    // The second line tells that the first is whole.
    return written.includes("\n") ? written.split("\n", 1)[0] : undefined;
  }, "The application's pages cannot be reached.");
  // The driver's own defaults would put a light theme over the desktop's.
  const options = { noDefaults: true, timeout: PATIENCE_MS };
  const reached = chromium.connectOverCDP(`http://127.0.0.1:${port}`, options);
  const browser = await reached.catch(async (failure) => {
    if (Date.now() > until) throw failure;
    // One that starts another in its place may have ended since.
    await new Promise((done) => setTimeout(done, 100));
    return connect(data, until);
  });
  for (const context of browser.contexts()) context.setDefaultTimeout(PATIENCE_MS);
  return browser;
}

/** Presses that follow sooner may be taken for a double click. */
const APART_MS = 500;
let isSlowed = false;

/** Has the tests press no quicker than a person who means each press. */
function slowPresses(page: Page): void {
  if (isSlowed) return;
  isSlowed = true;
  const locators: Pick<Locator, "click"> = Object.getPrototypeOf(page.locator("*"));
  const { click } = locators;
  let last = 0;
  locators.click = async function (this: Locator, options) {
    await new Promise((done) => setTimeout(done, last + APART_MS - performance.now()));
    await click.call(this, options);
    last = performance.now();
  };
}

/** The page with a name, once it is there. */
export async function pageOf(browser: Browser, name: string): Promise<Page> {
  const page = await soon(() => {
    const pages = browser.contexts().flatMap((context) => context.pages());
    return pages.find((one) => one.url().endsWith(`#${name}`));
  }, `The page "${name}" did not open.`);
  slowPresses(page);
  return page;
}
