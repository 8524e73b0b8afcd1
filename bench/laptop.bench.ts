import type { Page } from "playwright-core";
import { openApplication } from "../tests/application";
import type { Figure } from "../tools/figure";
import { busiest } from "./busiest";

/** How much longer an old laptop takes for the same. */
const SLOWER = 6;
const ROUNDS = 5;
/** The lists have come, and their copies are written. */
const SETTLED_MS = 20_000;
const STARTED_MS = 9000;
const DRAWN_MS = 3000;

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** Presses a row or a choice. Whoever drives the page would have it work out every name in it. */
const press = (page: Page, text: string) =>
  page.evaluate((text) => {
    const all = document.querySelectorAll<HTMLElement>("main [role=option], main [role=radio]");
    [...all].find((one) => one.textContent?.trim() === text)?.click();
  }, text);

/** The usual one of several rounds, each begun anew. */
async function usual(page: Page, begin: () => Promise<unknown>, act: () => Promise<unknown>) {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await begin();
    times.push(await busiest(page, act));
  }
  return times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
}

/** How long an old laptop keeps a click waiting after a busy year, where most is drawn at once. */
export default async function measure(): Promise<Figure[]> {
  const application = await openApplication({ seed: "large" });
  try {
    const { window: page, go } = application;
    await page.getByText("Alder").first().waitFor();
    await wait(SETTLED_MS);
    const start = await usual(
      page,
      async () => {},
      async () => {
        await page.evaluate(() => location.reload()).catch(() => {});
        await wait(STARTED_MS);
      },
    );
    const beds = await usual(
      page,
      () => go("/printers").then(() => wait(DRAWN_MS)),
      () => go("/library/beds").then(() => wait(DRAWN_MS)),
    );
    const statistics = await usual(
      page,
      async () => {
        await go("/printers");
        await go("/settings");
        await wait(DRAWN_MS);
        await press(page, "Stats");
        await wait(DRAWN_MS);
      },
      () => press(page, "All").then(() => wait(DRAWN_MS)),
    );
    const figure = (what: string, ms: number): Figure => ({
      what: `${what} on an old laptop: busy at a stretch`,
      is: ms * SLOWER,
      unit: "ms",
      atMost: 300,
      why: "a page that hears no click for longer seems to stand still",
    });
    return [
      figure("a start with 5,000 beds", start),
      figure("coming to the beds", beds),
      figure("the statistics of all time", statistics),
    ];
  } finally {
    await application.close();
  }
}
