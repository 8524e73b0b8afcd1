import type { Page } from "playwright-core";
import type { Navigation } from "../bridge/navigation";
import { type Application, openApplication } from "../tests/application";
import type { Figure } from "../tools/figure";

/** The printers report at their usual pace, their cameras send pictures. */
const WATCHED_MS = 20_000;
const SETTLED_MS = 16_000;

/** An hour of going to and fro, without the pauses: after the first part all that is kept is there. */
const ROUNDS = 40;
const WARM = 12;
const LOOK_MS = 250;

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** What the pages themselves have taken of the processor so far, in seconds. */
async function worked(page: Page): Promise<number> {
  const tools = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo = [] } = (await tools?.send("SystemInfo.getProcessInfo")) ?? {};
  await tools?.detach();
  return processInfo
    .filter(({ type }) => type === "renderer")
    .reduce((sum, { cpuTime }) => sum + cpuTime, 0);
}

/** What both pages hold once all that nobody needs is gone, in MB. */
async function held({ window, panel }: Application): Promise<number> {
  let bytes = 0;
  for (const page of [window, panel]) {
    const tools = await page.context().newCDPSession(page);
    await tools.send("HeapProfiler.collectGarbage");
    bytes += (await tools.send("Runtime.getHeapUsage")).usedSize;
    await tools.detach();
  }
  return bytes / 1e6;
}

/** Twelve printers that are watched, and an hour of use. */
export default async function measure(): Promise<Figure[]> {
  const application = await openApplication({ seed: "large" });
  try {
    const { window, simulation } = application;
    await window.getByText("Alder").first().waitFor();
    await wait(SETTLED_MS);
    const before = await worked(window);
    await wait(WATCHED_MS);
    const busy = (await worked(window)) - before;

    const first = async (list: string) =>
      (await simulation<{ list: { id: string }[] }>({ list, limit: 1 })).list[0]?.id;
    const [bed, job, printer] = await Promise.all(["beds", "jobs", "printers"].map(first));
    const pages: Navigation[] = [
      `/bed/${bed}`,
      "/queue",
      `/printers/${printer}`,
      "/library/beds",
      "/library/parts",
      "/history",
      `/job/${job}`,
      "/settings",
      "/printers",
    ];
    let warm = Number.NaN;
    for (let round = 0; round < ROUNDS; round++) {
      if (round === WARM) warm = await held(application);
      for (const route of pages) {
        await application.go(route);
        await wait(LOOK_MS);
      }
    }
    const after = await held(application);
    return [
      {
        what: "twelve printers watched, of one core",
        is: (100_000 * busy) / WATCHED_MS,
        unit: "%",
        atMost: 15,
        why: "it runs all day beside other work",
      },
      { what: "memory of both pages after an hour of use", is: after, unit: "MB" },
      {
        what: "the same, beside its first part",
        is: after / warm,
        unit: "×",
        atMost: 1.1,
        why: "what grows in an hour fills a week",
      },
    ];
  } finally {
    await application.close();
  }
}
