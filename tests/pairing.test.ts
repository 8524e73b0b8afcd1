import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let shop: Application;
let home: Application;

beforeAll(async () => {
  [shop, home] = await Promise.all([
    openApplication({ isFound: true }),
    openApplication({ seed: "empty" }),
  ]);
});
afterAll(async () => {
  await Promise.all([shop?.close(), home?.close()]);
});

const info = () => home.window.evaluate(() => window.quarn.info());

test("two computers find each other and pair by a code, worked by keyboard", async () => {
  await shop.go("/settings");
  const { keyboard } = shop.window;
  await shop.window.getByRole("main").getByRole("option", { name: "Account" }).press("ArrowDown");
  await keyboard.press("Enter");
  await shop.window.getByRole("button", { name: "Make a code" }).press("Enter");
  const shown = shop.window.getByRole("img", { name: /^Code \d/ });
  const digits = async () => (await shown.textContent())?.trim() ?? "";
  const first = await digits();
  // The button was out of use while the code was made, and has the focus again.
  await keyboard.press("Enter");
  await expect.poll(digits).not.toBe(first);

  await home.go("/settings?join");
  await home.window.keyboard.press("Escape");
  const found = home.window.getByRole("listbox", { name: "Quarns on this network" });
  await found.getByRole("option", { name: new URL(shop.server).host }).press("Enter");
  const code = home.window.getByRole("textbox", { name: "Code" });
  await code.fill(first);
  await code.press("Enter");
  await home.window.getByText("That is not the code.").waitFor();
  expect(await code.inputValue()).toBe(first);

  await code.fill(await digits());
  await code.press("Enter");
  await home.window.getByRole("article", { name: "Cedar" }).waitFor();
  expect(await info()).toMatchObject({ hosting: false, server: shop.server });
});
