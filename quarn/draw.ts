/*
 * Sows a demonstration in a temporary folder and grows its beds, all within `drawAnew`, so that
 * what is drawn on the way is kept for later starts. The quarn itself is thrown away.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { drawAnew } from "./drawings";
import { drawScenes } from "./printers/camera";
import { Quarn } from "./quarn";
import { FILMED, filmed, grown, MANY } from "./queue/grown";
import { sow } from "./seeds";

/** Draws all that a demonstration may show, so that it starts at once. */
export async function drawDemonstration(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), "quarn-draw-"));
  const quarn = new Quarn(folder);
  try {
    await drawAnew(async () => {
      await sow(quarn, "demo");
      for (const { summary, title } of quarn.beds.list()) {
        if (!summary) continue;
        await grown(quarn, summary, 100);
        if (title !== FILMED) continue;
        // Only the filmed bed is also grown with `MANY`, before its film is made.
        await grown(quarn, summary, 100, MANY);
        await filmed(quarn, summary, title);
      }
      await drawScenes(quarn);
    });
  } finally {
    // Also after a failure, and closed before its folder is removed.
    quarn.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
