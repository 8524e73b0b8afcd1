import type { Page } from "playwright-core";

const MARK = "measured window";

interface Event {
  name: string;
  pid: number;
  tid: number;
  /** The thread's own time in µs, without what others made it wait. */
  tdur?: number;
}

/** The longest that a page was busy at a stretch meanwhile, in ms: so long may a click wait. */
export async function busiest(page: Page, meanwhile: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser();
  await browser?.startTracing(page, { categories: ["toplevel", "blink.user_timing"] });
  await page.evaluate((mark) => performance.mark(mark), MARK);
  await meanwhile();
  const trace = await browser?.stopTracing();
  const { traceEvents } = JSON.parse(String(trace)) as { traceEvents: Event[] };
  const window = traceEvents.find(({ name }) => name === MARK);
  const times = traceEvents
    .filter(({ pid, tid }) => pid === window?.pid && tid === window.tid)
    .map(({ tdur = 0 }) => tdur / 1000);
  return Math.max(...times);
}
