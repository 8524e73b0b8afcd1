import type { Locator } from "playwright-core";

/** As fast as hands are. What came of the first press is mostly drawn by the second. */
const APART_MS = 150;
/** Whoever means the next press takes longer. */
const NEXT_MS = 500;

/** Presses a thing twice. The page is told when, so it stays one double click however busy the computer is. */
export async function doubleClick(target: Locator): Promise<void> {
  await target.hover();
  const { x = 0, y = 0, width = 0, height = 0 } = (await target.boundingBox()) ?? {};
  const place = { x: x + width / 2, y: y + height / 2, button: "left" } as const;
  const page = target.page();
  const mouse = await page.context().newCDPSession(page);
  const began = Date.now();
  const pressed: Promise<unknown>[] = [];
  for (const clickCount of [1, 2]) {
    const timestamp = (began + (clickCount - 1) * APART_MS) / 1000;
    for (const type of ["mousePressed", "mouseReleased"] as const)
      pressed.push(
        mouse.send("Input.dispatchMouseEvent", { type, ...place, clickCount, timestamp }),
      );
    await new Promise((done) => setTimeout(done, APART_MS));
  }
  await Promise.all([...pressed, new Promise((done) => setTimeout(done, NEXT_MS))]);
  await mouse.detach();
}
