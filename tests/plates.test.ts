/*
 * Checks what the 3D views draw by copying their canvases and reading the pixels, and compares
 * that with what the simulation has stored. Drawing and saving finish in their own time, so most
 * checks poll. Both tests share one application window.
 */
import type { Locator } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";
import { middleOfYellow } from "./drawn";

let app: Application;
beforeAll(async () => {
  app = await openApplication();
  // The drag below counts in pixels, so the window gets a fixed size.
  await app.window.setViewportSize({ width: 1300, height: 900 });
});
afterAll(() => app.close());

/** How many pixels of a view are in each colour. */
const coloursOf = (view: Locator) =>
  view.evaluate((canvas: HTMLCanvasElement) => {
    // A canvas that already has a context of another kind gives none for "2d", so the pixels are
    // read from a copy.
    const copy = new OffscreenCanvas(canvas.width, canvas.height);
    const pen = copy.getContext("2d") as OffscreenCanvasRenderingContext2D;
    pen.drawImage(canvas, 0, 0);
    const counts: Record<number, number> = {};
    const { data } = pen.getImageData(0, 0, copy.width, copy.height);
    // The four bytes of a pixel are read as one number, so each mix of colour and opacity has its
    // own key.
    for (const pixel of new Uint32Array(data.buffer)) counts[pixel] = (counts[pixel] ?? 0) + 1;
    return counts;
  });

/** Waits until a plate with its parts is drawn: that takes many shades. */
const isDrawn = (view: Locator) =>
  expect.poll(async () => Object.keys(await coloursOf(view)).length).toBeGreaterThan(200);

test("a card shows its whole plate, and opening it large never tires", async () => {
  const card = app.window.getByRole("article", { name: "Alder" });
  await isDrawn(card.getByRole("img", { name: "The plate in 3D" }));
  const layer = card.getByText(/^Layer \d+ of \d+$/);
  // The locator's pattern ensures two numbers: "Layer 80 of 80" gives "80" and "80", the top
  // layer.
  const [shown, layers] = (await layer.innerText()).match(/\d+/g) ?? [];
  expect(shown).toBe(layers);

  const sheet = app.window.getByRole("dialog");
  const large = sheet.getByRole("img", { name: "The plate in 3D" });
  for (let i = 0; i < 20; i++) {
    await card.getByRole("button", { name: "See the plate large" }).click();
    await large.waitFor({ state: "attached" });
    // The twentieth sheet stays open for the checks that follow.
    if (i < 19) await app.window.keyboard.press("Escape");
  }
  await isDrawn(large);
  // Read before the slider moves, to have something to compare with.
  const whole = await coloursOf(large);
  await sheet.getByRole("slider", { name: "Layer" }).fill("1");
  // Of parts one layer high, the plate behind them shows.
  await expect.poll(() => coloursOf(large)).not.toEqual(whole);
  await sheet.getByText("0.20 mm").waitFor();
});

/** The lowest row in which anything is drawn: where the plate's front corner is seen. */
const frontOf = (view: Locator) =>
  view.evaluate((canvas: HTMLCanvasElement) => {
    const { width, height } = canvas;
    const pen = new OffscreenCanvas(width, height).getContext("2d");
    pen?.drawImage(canvas, 0, 0);
    const pixels = new Uint32Array(pen?.getImageData(0, 0, width, height).data.buffer ?? []);
    // In a view 300 wide, a last drawn pixel at index 60450 lies in row 201. With nothing drawn
    // the index is -1, and so is the row.
    return Math.floor(pixels.findLastIndex((pixel) => pixel !== 0) / width);
  });

test("a part goes along with the pointer, and is saved where it is let go", async () => {
  type Bed = { id: string; title: string; items: { placement: { x: number; y: number } }[] };
  const vase = async () => {
    const { list } = await app.simulation<{ list: Bed[] }>({ list: "beds" });
    const bed = list.find(({ title }) => title === "Fluted vase");
    if (!bed) throw new Error("There is no vase.");
    return { id: bed.id, place: bed.items[0]?.placement };
  };
  const { id, place } = await vase();
  await app.go(`/bed/${id}`);
  const view = app.window.getByRole("application", { name: "The bed in 3D" }).locator("canvas");
  // The plate is there before its parts.
  await expect.poll(async () => (await middleOfYellow(view)).x).toBeGreaterThan(0);
  const from = await middleOfYellow(view);
  await app.window.mouse.move(from.x, from.y);
  await app.window.mouse.down();
  await app.window.mouse.move(from.x + 30, from.y + 20, { steps: 3 });
  await app.window.mouse.move(from.x + 60, from.y + 20);
  await expect.poll(async () => (await middleOfYellow(view)).x - from.x).toBeGreaterThan(45);
  // While the button is down only the view has changed; the stored place has not.
  expect((await vase()).place).toEqual(place);
  // Taken before the part is let go, as saving starts the slicing that must not shift the plate.
  const front = await frontOf(view);
  await app.window.mouse.up();
  await expect.poll(async () => (await vase()).place?.x).toBeGreaterThan((place?.x ?? 0) + 15);
  // What tells of its slicing leaves the plate where it is.
  await app.window.getByRole("progressbar", { name: /slicing/i }).waitFor();
  // Without this pause the next check could pass before the view had time to move.
  await app.window.waitForTimeout(1000);
  expect(await frontOf(view)).toBe(front);
  await app.desktop({ do: "menu", item: "Edit/Undo" });
  await expect.poll(async () => (await vase()).place).toEqual(place);
});
