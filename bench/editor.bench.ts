/*
 * Fills one bed with 40 generated STL parts and gives three figures: opening it against reading
 * the same meshes, script time for each move of a drag, and the time until a drop shows. The parts
 * go from disk through the page to the server, which makes them into library entries, a bed and a
 * saved set before the page is sent there. Times come from three clocks: the page's log file, the
 * browser's script counter, and the timers here and in the page. Log lines are found by their
 * count, so the drag rounds have to run in order.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { BoxGeometry } from "three";
import { read } from "../geometry/part-mesh";
import type { Bed, BroughtPart } from "../protocol";
import { openApplication } from "../tests/application";
import { FELT, type Figure, FRAME } from "../tools/figure";

const PARTS = 40;
/** The least disturbed one counts. */
const ROUNDS = 6;
const MOVES = 60;
const SLOT = 30;
const PER_ROW = 8;

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** A block of 10,000 triangles as a binary STL file, a little higher for each number. */
function block(number: number): Uint8Array {
  // A box with 29 segments along every edge has 6 × 29 × 29 × 2 = 10,092 triangles. The number
  // goes into the height, 20.3 for number 3, so that no two files have the same bytes. Without an
  // index, each triangle has its own nine coordinates, as STL wants them.
  const shape = new BoxGeometry(27, 27, 20 + number / 10, 29, 29, 29).toNonIndexed();
  const corners = shape.getAttribute("position").array;
  const triangles = corners.length / 9;
  // Binary STL has an 80-byte header, a count of 4 bytes, then 50 bytes for each triangle: 12 for
  // the normal, 36 for the corners and 2 for attributes.
  const view = new DataView(new ArrayBuffer(84 + 50 * triangles));
  view.setUint32(80, triangles, true);
  // The first corner starts at 96, which is 84 and the 12 bytes of a normal that stays zero.
  // Coordinate 10 is the second of triangle 1 and goes to 96 + 50 + 4 = 150.
  for (let i = 0; i < corners.length; i++)
    view.setFloat32(96 + 50 * Math.floor(i / 9) + 4 * (i % 9), corners[i] ?? 0, true);
  return new Uint8Array(view.buffer);
}

/** Gives how long the page's scripts have run so far, in ms. */
async function working(page: Page) {
  const tools = await page.context().newCDPSession(page);
  await tools.send("Performance.enable");
  // The counter grows from the start of the page and is in seconds, so a caller takes the
  // difference of two readings. A missing metric gives NaN and not a time of zero.
  return async () => {
    const { metrics } = await tools.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "ScriptDuration")?.value ?? Number.NaN) * 1000;
  };
}

/** A plate of 40 different parts with 400,000 triangles: opened, and all of it dragged. */
export default async function measure(): Promise<Figure[]> {
  const files = Array.from({ length: PARTS }, (_, number) => block(number));
  const application = await openApplication();
  const { data, server, window: page } = application;
  try {
    // The token is read from the data folder of the running application, so this has to follow its
    // opening.
    const token = readFileSync(join(data, "host", "app.token"), "utf8").trim();
    const ask = async <T>(method: string, request: object): Promise<T> => {
      const answer = await fetch(`${server}/quarn.v1.${method}`, {
        method: "POST",
        headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
        body: JSON.stringify(request),
      });
      // A refused call ends the measurement here, with the server's own words, before a later step
      // works on a half-made bed.
      if (!answer.ok) throw new Error(`${method}: ${await answer.text()}`);
      return answer.json();
    };
    const folder = join(data, "parts");
    mkdirSync(folder);
    const paths = files.map((file, i) => {
      const path = join(folder, `Block ${i + 1}.stl`);
      writeFileSync(path, file);
      return path;
    });
    const sent = await page.evaluate(
      (paths) => Promise.all(paths.map((path) => window.quarn.sendPart(path))),
      paths,
    );
    const { parts } = await ask<{ parts: BroughtPart[] }>("LibraryService/BringParts", {
      parts: sent.map((file) => ({ file })),
    });
    // These hashes name the preview meshes, which are fetched again below to time the bare
    // reading.
    const meshes = parts.map(({ revision }) => revision?.previewSha256 ?? "");
    const { bed } = await ask<{ bed: Bed }>("BedService/CreateBed", {});
    // Eight blocks to a row, 30 apart for a width of 27: block 9 gets x = 6 + 30 = 36 and y = 60 +
    // 30 = 90. The 40 of them fill five rows.
    const items = parts.map(({ entry, revision }, i) => ({
      id: `block${i}`,
      entryId: entry?.id,
      revisionId: revision?.id,
      placement: { x: 6 + SLOT * (i % PER_ROW), y: 60 + SLOT * Math.floor(i / PER_ROW) },
    }));
    // The set carries the version that came with the new bed, and the bed's other fields are kept
    // while its items are replaced.
    const set = { groupId: bed.groupId, version: bed.version, beds: [{ ...bed, items }] };
    await ask("BedService/SaveSets", { sets: [set] });
    await wait(1000);

    await application.go(`/bed/${bed.id}`);
    /** How long something took by the page's own notes, the first time or a later one. */
    const noted = async (what: string, time = 0) => {
      const log = join(data, "logs", "editor.log");
      // The page writes its log in its own time, so this looks again every 200 ms, about 20
      // seconds in all, before it gives up.
      for (let tries = 0; tries < 100; tries++, await wait(200)) {
        const lines = existsSync(log) ? readFileSync(log, "utf8").split("\n") : [];
        // The second column is the name of the note and the third its milliseconds. A time of 2
        // takes the third line with that name.
        const found = lines.filter((line) => line.split("\t")[1] === what)[time];
        if (found) return Number(found.split("\t")[2]);
      }
      throw new Error(`The page never noted "${what}".`);
    };
    const opening = await noted("open");
    const fetching = await page.evaluate(async (hashes) => {
      const started = performance.now();
      const bytes = async (hash: string) =>
        (await fetch(`api://quarn/blobs/${hash}`)).arrayBuffer();
      // All are asked for at once, so this is the time until the last one has come and not the sum
      // of them.
      await Promise.all(hashes.map(bytes));
      return performance.now() - started;
    }, meshes);
    const started = performance.now();
    const triangles = files.reduce((sum, file) => sum + read(file).triangles, 0);
    // Reading is the fetch in the page and then the parsing here of the same files, one after the
    // other.
    const reading = fetching + performance.now() - started;

    const canvas = page.locator('[aria-label="The bed in 3D"] canvas').first();
    await wait(2000);
    // The canvas needs the focus first, or the keys that select all parts would go elsewhere.
    await canvas.focus();
    await page.keyboard.press("Control+a");
    const box = await canvas.boundingBox();
    if (!box) throw new Error("There is no 3D view.");
    const worked = await working(page);
    const scripts: number[] = [];
    const drops: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // Where the parts are by then.
      const [x, y] = [box.x + box.width / 2 + 2 * round, box.y + box.height / 2];
      await page.mouse.move(x, y);
      await page.mouse.down();
      // Read after the press and again before the release, so that the script time holds the 60
      // moves and neither end of the drag.
      const before = await worked();
      for (let i = 1; i <= MOVES; i++)
        await page.mouse.move(x + 60 * Math.sin(i / 9), y + 30 * Math.sin(i / 7));
      scripts.push(((await worked()) - before) / MOVES);
      // The drag ends 2 pixels right of where it began, whatever the curve did. The next round
      // starts 2 further, so it presses on the same spot of the parts.
      await page.mouse.move(x + 2, y);
      await page.mouse.up();
      // The round picks its own "move" line, which holds as long as each drop writes one. Waiting
      // for it also keeps the rounds apart.
      drops.push(await noted("move", round));
      await wait(1000);
    }
    const least = (times: number[]) => Math.min(...times);
    return [
      {
        what: `opening ${PARTS} parts of ${triangles} triangles, beside reading them`,
        is: opening / reading,
        unit: "×",
        atMost: 3,
        why: "reading is one part; without a graphics card, drawing and the page take two more",
      },
      {
        what: "dragging all of them: script for each move",
        is: least(scripts),
        unit: "ms",
        ...FRAME,
      },
      { what: "until a move shows", is: least(drops), unit: "ms", ...FELT },
    ];
  } finally {
    await application.close();
  }
}
