import type { Locator } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;
beforeAll(async () => {
  app = await openApplication();
  await app.window.setViewportSize({ width: 1300, height: 900 });
});
afterAll(() => app.close());

/** How many pixels of a view are in each colour. */
const coloursOf = (view: Locator) =>
  view.evaluate((canvas: HTMLCanvasElement) => {
    const copy = new OffscreenCanvas(canvas.width, canvas.height);
    const pen = copy.getContext("2d") as OffscreenCanvasRenderingContext2D;
    pen.drawImage(canvas, 0, 0);
    const counts: Record<number, number> = {};
    const { data } = pen.getImageData(0, 0, copy.width, copy.height);
    for (const pixel of new Uint32Array(data.buffer)) counts[pixel] = (counts[pixel] ?? 0) + 1;
    return counts;
  });

/** Waits until a plate with its parts is drawn: that takes many shades. */
const isDrawn = (view: Locator) =>
  expect.poll(async () => Object.keys(await coloursOf(view)).length).toBeGreaterThan(200);

test("a card shows its plate cut at the layer being printed, and opening it large never tires", async () => {
  const card = app.window.getByRole("article", { name: "Alder" });
  await isDrawn(card.getByRole("img", { name: "The plate in 3D" }));
  const layer = card.getByText(/^Layer \d+ of \d+$/);
  const [printed = 0, layers = 0] = (await layer.innerText()).match(/\d+/g)?.map(Number) ?? [];
  expect(printed).toBeGreaterThan(0);
  expect(printed).toBeLessThan(layers);

  const sheet = app.window.getByRole("dialog");
  const large = sheet.getByRole("img", { name: "The plate in 3D" });
  for (let i = 0; i < 20; i++) {
    await card.getByRole("button", { name: "See the plate large" }).click();
    await large.waitFor({ state: "attached" });
    if (i < 19) await app.window.keyboard.press("Escape");
  }
  await isDrawn(large);
  const cut = await coloursOf(large);
  await sheet.getByRole("slider", { name: "Layer" }).fill("1");
  // Of parts one layer high, the plate behind them shows.
  await expect.poll(() => coloursOf(large)).not.toEqual(cut);
  await sheet.getByText("0.20 mm").waitFor();
});
