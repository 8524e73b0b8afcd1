/*
 * Builds a small page with Svelte, opens it in the application's window and times how two lists of
 * rows are made, changed, aged and removed. The page offers take, which carries out one step;
 * measure calls it round after round and reads the browser's counter before and after. Its map
 * leads from a step and a list, such as "mount kit", to the least time, and the figures come from
 * that.
 */
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { svelte } from "@sveltejs/vite-plugin-svelte";
import type { Page } from "playwright-core";
import { build } from "vite";
import { openApplication } from "../tests/application";
import { type Figure, SEEN } from "../tools/figure";

const ROUNDS = 15;
const STEPS = ["mount", "change", "tick", "unmount"] as const;
const LISTS = ["kit", "bare"] as const;

/** 3,000 rows, each with tooltip, badge, live age and button: the kit's beside bare markup. */
export default async function rows(): Promise<Figure[]> {
  const outDir = resolve("build/bench/rows");
  await build({
    configFile: false,
    logLevel: "error",
    root: "bench/rows",
    base: "./",
    plugins: [svelte({ configFile: resolve("svelte.config.js") })],
    build: { outDir, emptyOutDir: true, target: "chrome140", modulePreload: false },
  });
  const application = await openApplication({ fresh: true });
  const { window: page } = application;
  try {
    await page.goto(pathToFileURL(`${outDir}/index.html`).href);
    // The page's script sets take when it runs; a step asked for earlier would find nothing to
    // call.
    await page.waitForFunction(() => "take" in window);
    const least = await measure(page);
    // A key that was not measured gives NaN, as 0 would look like a very quick step.
    const time = (step: string) => least.get(step) ?? Number.NaN;
    const mounting = time("mount kit") / time("mount bare");
    return [
      {
        what: "3,000 rows made, beside bare markup",
        is: mounting,
        unit: "×",
        atMost: 1.3,
        why: "a long list is made of little else",
      },
      {
        what: "one changed record among them",
        is: time("change kit"),
        unit: "ms",
        atMost: 8,
        why: "printers report many times a second",
      },
      { what: "all their ages a minute later", is: time("tick kit"), unit: "ms", ...SEEN },
    ];
  } finally {
    await application.close();
  }
}

/** The page's own time for each step in its least disturbed round; the lists take turns. */
async function measure(page: Page): Promise<Map<string, number>> {
  const tools = await page.context().newCDPSession(page);
  await tools.send("Performance.enable");
  const spent = async () => {
    const { metrics } = await tools.send("Performance.getMetrics");
    // The counter is in seconds, hence the 1000. It tells the thread's working time, so waiting
    // for a frame hardly adds to it.
    return (metrics.find(({ name }) => name === "ThreadTime")?.value ?? Number.NaN) * 1000;
  };
  const least = new Map<string, number>();
  for (let round = 0; round < ROUNDS; round++) {
    for (const list of LISTS) {
      // The order matters: change and tick need the rows that mount made, and unmount clears them
      // away before the other list has its turn.
      for (const step of STEPS) {
        const before = await spent();
        await page.evaluate(([step, list]) => window.take(step, list), [step, list] as const);
        const key = `${step} ${list}`;
        // Infinity lets the first time in: 14, 11 and 12 ms leave 11.
        least.set(
          key,
          Math.min(least.get(key) ?? Number.POSITIVE_INFINITY, (await spent()) - before),
        );
      }
    }
  }
  return least;
}
