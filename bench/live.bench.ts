/*
 * Measures the longest busy stretch of the window during three kinds of live news: a steady flow
 * of printer events, a stream that is cut, and a change to one bed. Each runs as the work within
 * one trace, so whatever the page does in answer must fall inside its waiting time. The three
 * follow one another in one application, after its first copies have been written.
 */
import { type Application, openApplication } from "../tests/application";
import { FELT, type Figure } from "../tools/figure";
import { busiest } from "./busiest";

const EVENTS_A_SECOND = 200;
const SECONDS = 5;
/** The copies of the lists on this computer are written within this. */
const SETTLED_MS = 8000;

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** Every printer in turn, hotter and further each time. */
async function printAway({ simulation }: Application): Promise<void> {
  const { list } = await simulation<{ list: Record<string, object>[] }>({ list: "printers" });
  const started = performance.now();
  // 200 a second for 5 seconds are 1,000 events.
  for (let sent = 0; sent < EVENTS_A_SECOND * SECONDS; sent++) {
    // Each due time is counted from the start and not from the event before, so small delays do
    // not add up: event 50 is due at 250 ms. One that is late goes out without a wait, which
    // catches up.
    const due = started + (sent * 1000) / EVENTS_A_SECOND;
    if (due > performance.now()) await wait(due - performance.now());
    const printer = list[sent % list.length];
    // The nozzle runs from 180 to 219 and begins again, so an event differs from the last one of
    // the same printer while its other fields are kept.
    const temperatures = { ...printer?.temperatures, nozzle: 180 + (sent % 40) };
    const current = { ...printer?.current, percent: sent % 100, remainingMinutes: sent % 90 };
    await simulation({ event: { printer: { ...printer, temperatures, current } } });
  }
}

/**
 * This runs inside the page, so it uses its argument and the page's own fetch and nothing else
 * from here.
 */
async function tag(bed: string): Promise<void> {
  await fetch("api://quarn/quarn.v1.TagService/ChangeTags", {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ bedIds: [bed], add: ["measured"] }),
  });
}

/** How long the window keeps a click waiting while 12 printers report and 5,000 beds come. */
export default async function measure(): Promise<Figure[]> {
  const application = await openApplication({ seed: "large" });
  try {
    const { window: page, simulation } = application;
    await page.getByText("Alder").first().waitFor();
    // A new computer has no copies yet: the first ones are written meanwhile.
    await wait(2 * SETTLED_MS);
    const reports = await busiest(page, () => printAway(application));
    // The cut itself returns soon; the wait after it keeps the trace open while the page connects
    // and takes in the lists again.
    const connection = await busiest(page, async () => {
      await simulation({ stream: "cut" });
      await wait(SETTLED_MS);
    });
    const { list } = await simulation<{ list: { id: string }[] }>({ list: "beds", limit: 1 });
    // The wait belongs to the measured work, as the changed bed reaches the page after the call
    // has been answered.
    const change = await busiest(page, async () => {
      await page.evaluate(tag, list[0]?.id ?? "");
      await wait(SETTLED_MS);
    });
    const unit = "ms";
    return [
      {
        what: `busy at a stretch: ${EVENTS_A_SECOND} printer events a second`,
        is: reports,
        unit,
        ...FELT,
      },
      { what: "a new connection with 5,000 beds", is: connection, unit, ...FELT },
      { what: "one changed bed of them", is: change, unit, ...FELT },
    ];
  } finally {
    await application.close();
  }
}
