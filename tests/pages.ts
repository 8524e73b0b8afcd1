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

const led = new WeakSet<object>();

/**
 * Leads the pointer to what it presses, as a hand does. It would rest where it pressed last, and what
 * only just came there gets no press.
 */
function leadPointer(page: Page): void {
  const locators: Pick<Locator, "click" | "dblclick" | "hover"> = Object.getPrototypeOf(
    page.locator("*"),
  );
  if (led.has(locators)) return;
  led.add(locators);
  for (const name of ["click", "dblclick", "hover"] as const) {
    const press = locators[name];
    locators[name] = async function (this: Locator, options) {
      await this.page().mouse.move(0, 0);
      await press.call(this, options);
    };
  }
}

/** The page with a name, once it is there. */
export async function pageOf(browser: Browser, name: string): Promise<Page> {
  const page = await soon(() => {
    const pages = browser.contexts().flatMap((context) => context.pages());
    return pages.find((one) => one.url().endsWith(`#${name}`));
  }, `The page "${name}" did not open.`);
  leadPointer(page);
  return page;
}
