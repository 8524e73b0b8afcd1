import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { startElectron } from "../tests/launch";
import { connect, pageOf } from "../tests/pages";
import { electron } from "../tools/electron";
import type { Figure } from "../tools/figure";
import { removeFolder } from "../tools/remove-folder";

/** Single starts vary by a tenth, so each is compared with another's right beside it. */
const PAIRS = 21;

const EMPTY = `
const { app, BrowserWindow } = require("electron");
app.whenReady().then(() => {
  const window = new BrowserWindow({ width: 1200, height: 780 });
  window.loadFile("index.html", { hash: "window" });
});`;

/** An application that does nothing but open a window with one word in it. */
function emptyApplication(root: string) {
  mkdirSync(root);
  writeFileSync(
    join(root, "package.json"),
    '{ "name": "empty", "version": "1.0.0", "main": "main.cjs" }',
  );
  writeFileSync(join(root, "main.cjs"), EMPTY);
  writeFileSync(join(root, "index.html"), "<!doctype html><p>quarn</p>");
}

/** From the start of the program until its window has drawn the first of its kind, in ms. */
async function firstDrawn(
  kind: "words" | "picture",
  root: string,
  data: string,
  seed = "empty",
): Promise<number> {
  rmSync(join(data, "DevToolsActivePort"), { force: true });
  const started = Date.now();
  const program = await startElectron(electron(), data, [root], {
    env: { QUARN_SIMULATION_SEED: seed },
  });
  try {
    return (await drawnAt(data, kind)) - started;
  } finally {
    program.kill("SIGTERM");
    await once(program, "exit");
  }
}

async function drawnAt(data: string, kind: "words" | "picture"): Promise<number> {
  const browser = await connect(data);
  const window = await pageOf(browser, "window");
  return window.evaluate(
    (kind) =>
      new Promise<number>((done) => {
        // Each paint that is larger than those before; only a picture's has an address.
        new PerformanceObserver((list) => {
          const paints = list.getEntries() as (PerformanceEntry & { url: string })[];
          const first = paints.find(({ url }) => kind === "words" || url);
          if (first) done(performance.timeOrigin + first.startTime);
        }).observe({ type: "largest-contentful-paint", buffered: true });
      }),
    kind,
  );
}

const median = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0;

type Start = () => Promise<number>;

/** The usual time of a start, and how many times as long as the other's it is. */
async function beside(start: Start, other: Start): Promise<{ ms: number; times: number }> {
  // The first start of each makes its data, after which a page starts anew.
  await other();
  await start().catch(() => {});
  const pairs: [number, number][] = [];
  for (let pair = 0; pair < PAIRS; pair++) {
    // Whoever comes second finds the files of the first still read: they take turns.
    const early = pair % 2 ? await start() : 0;
    const its = await other();
    pairs.push([early || (await start()), its]);
  }
  return { ms: median(pairs.map(([ms]) => ms)), times: median(pairs.map(([ms, its]) => ms / its)) };
}

/** A new folder in which the application runs a quarn of its own. */
function hosting(folder: string): string {
  mkdirSync(folder);
  writeFileSync(join(folder, "config.json"), "{}\n", { mode: 0o600 });
  return folder;
}

/** Starting quarn until it shows a printer, against an empty window, and after a busy year. */
export default async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(resolve("build/bench/start-"));
  try {
    const root = join(folder, "empty");
    emptyApplication(root);
    const [demo, year] = [hosting(join(folder, "demo")), hosting(join(folder, "year"))];
    const empty = () => firstDrawn("words", root, join(folder, "empty-data"));
    const shown = () => firstDrawn("picture", ".", demo, "demo");
    const large = () => firstDrawn("picture", ".", year, "large");
    const first = await beside(shown, empty);
    const later = await beside(large, shown);
    return [
      { what: "start to the first picture of a printer", is: first.ms, unit: "ms" },
      {
        what: "the same, beside an empty window",
        is: first.times,
        unit: "×",
        atMost: 2,
        why: "the pages' code and the first answer take no longer than Electron itself",
      },
      {
        what: "the same with 5,000 beds and 21,000 prints, beside without",
        is: later.times,
        unit: "×",
        atMost: 1.2,
        why: "a start is not to grow with what is kept",
      },
    ];
  } finally {
    await removeFolder(folder);
  }
}
