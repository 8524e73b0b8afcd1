/*
 * Measures what a window full of 3D plates costs, first while it opens and then at rest. One mesh
 * is written to a temporary folder, sent through the page and set as the slice of one job, which
 * the simulation then gives to every listed printer. The first figure is what busiest reports
 * while the printers page opens, the second counts the pictures taken in a quiet stretch.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openApplication } from "../tests/application";
import { type Figure, SEEN } from "../tools/figure";
import { busiest } from "./busiest";
import { knot } from "./knot";

/**
 * Opening waits for this many plates; nth counts from zero, so the last one is looked up at 11.
 */
const CARDS = 12;
/** A new computer has no copies of the lists yet: the first ones are written within this. */
const COPIED_MS = 16_000;
/** Creases and beds are drawn within this after the parts. */
const SETTLED_MS = 8000;
const REST_MS = 3000;

interface Printer {
  id: string;
  current?: { jobId?: string };
}

/** A window of printers that all print, each with its plate in 3D. */
export default async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "quarn-plates-"));
  const plate = join(folder, "plate.stl");
  writeFileSync(plate, knot(500, 100));
  const application = await openApplication({ seed: "large" });
  try {
    const { window: page, simulation } = application;
    await application.go("/history");
    const { sha256 } = await page.evaluate((path) => window.quarn.sendFile(path), plate);
    const { list } = await simulation<{ list: Printer[] }>({ list: "printers" });
    const printing = list.find(({ current }) => current?.jobId?.startsWith("now"));
    const job = printing?.current?.jobId ?? "";
    await simulation({ job, set: { slice: { meshSha256: sha256, color: "#00AE42" } } });
    const set = { online: true, status: "PRINTER_STATUS_PRINTING", current: printing?.current };
    for (const { id } of list) await simulation({ printer: id, set });

    // Waiting here, ahead of busiest, keeps the writing of the copies out of the time for opening.
    await page.waitForTimeout(COPIED_MS);
    const plates = page.getByRole("img", { name: "The plate in 3D" });
    const opening = await busiest(page, async () => {
      await application.go("/printers");
      await plates.nth(CARDS - 1).waitFor({ timeout: 120_000 });
      // This wait is inside the measured part, so that what is drawn after the parts counts too.
      await page.waitForTimeout(SETTLED_MS);
    });
    // No layer is finished meanwhile.
    await simulation({ speed: 0.001 });
    // Pictures still under way when the simulation is slowed are not to count as drawn at rest.
    await page.waitForTimeout(REST_MS);
    const drawn = await page.evaluate(async (rest) => {
      let pictures = 0;
      const { transferToImageBitmap: take } = OffscreenCanvas.prototype;
      // Each picture taken from an off-screen canvas of this page passes through here; call(this)
      // hands the real method its canvas, so drawing goes on as before. The replacement stays in
      // place until the page is gone.
      OffscreenCanvas.prototype.transferToImageBitmap = function () {
        pictures++;
        return take.call(this);
      };
      await new Promise((done) => setTimeout(done, rest));
      return pictures;
    }, REST_MS);
    return [
      {
        what: `${await plates.count()} plates in 3D opening: busy at a stretch`,
        is: opening,
        unit: "ms",
        ...SEEN,
      },
      {
        what: "pictures of them drawn in 3 s at rest",
        is: drawn,
        unit: "",
        atMost: 0,
        atLeast: 0,
        why: "the window stays open all day",
      },
    ];
  } finally {
    await application.close();
    rmSync(folder, { recursive: true });
  }
}
