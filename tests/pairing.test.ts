/*
 * Runs two applications side by side, a shop and a home computer that joins its quarn, and checks
 * the joining, a change of the shop's address and the attempt to leave while something is unsaved.
 * The tests build on each other: home is paired in the first, follows the shop in the second,
 * which runs on Linux only, and hosts a quarn of its own at the end of the last. Changes are made
 * at home and looked for in the shop's simulation, which proves that they went across.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { playedNetwork } from "../quarn/pairing/played-network";
import { removeFolder } from "../tools/remove-folder";
import { type Application, openApplication } from "./application";

/**
 * Only Linux has a played network. On other platforms the first test types in the shop's own
 * server address instead.
 */
const env = { QUARN_SIMULATION_NETWORK: process.platform === "linux" ? playedNetwork() : "" };

let folder: string;
/**
 * The second test closes this application and puts another in its place. The helpers read the
 * variable on each call and so follow the change.
 */
let shop: Application;
let home: Application;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "quarn-shop-"));
  [shop, home] = await Promise.all([
    openApplication({ isFound: true, data: folder, env }),
    openApplication({ fresh: true, seed: "empty", env }),
  ]);
});
afterAll(async () => {
  // When one of the two fails to open, neither variable is set. The optional calls let the
  // clean-up go on to the folder all the same.
  await Promise.all([shop?.close(), home?.close()]);
  await removeFolder(folder);
});

/** A search is given up after a while, which a busy computer may take to start it. */
async function find(name: string) {
  const found = home.window.getByRole("option", { name });
  const again = home.window.getByRole("button", { name: "Search again" });
  await expect
    .poll(async () => {
      // Each round of the poll searches again only if nothing is listed and the button is enabled,
      // so a search under way is not disturbed. The poll ends at exactly one match, and a name
      // listed twice would not pass.
      if (!(await found.count()) && (await again.isEnabled())) await again.press("Enter");
      return found.count();
    })
    .toBe(1);
  return found;
}

const beds = async () =>
  (await shop.simulation<{ list: { id: string; name: string }[] }>({ list: "beds" })).list;

const info = () => home.window.evaluate(() => window.quarn.info());

test("a new computer joins another one's quarn by its invitation, worked by keyboard", async () => {
  await shop.go("/settings");
  const { keyboard } = shop.window;
  await shop.window.getByRole("main").getByRole("option", { name: "Account" }).press("ArrowDown");
  await keyboard.press("Enter");
  // Taken before the press, so that the time measured from here cannot be shorter than the age of
  // the code.
  const asked = Date.now();
  await shop.window.getByRole("button", { name: "Make a code" }).press("Enter");
  const shown = shop.window.getByRole("img", { name: /^Code \d/ });
  const digits = async () => (await shown.textContent())?.trim() ?? "";
  // Kept so that it can be typed in later as a code that has been replaced.
  const first = await digits();
  const expires = (await shop.window.getByText(/^Expires in/).textContent()) ?? "";
  const [, minutes, seconds] = / (\d+):(\d\d)$/.exec(expires) ?? [];
  // With "9:58" left, 600 - 540 - 58 gives 2 seconds passed. A text that does not match gives NaN,
  // which fails both comparisons below.
  const passed = 10 * 60 - 60 * Number(minutes) - Number(seconds);
  expect(passed).toBeGreaterThanOrEqual(0);
  // The display counts whole seconds, so the measured time is rounded up: after 1.2 seconds, 2 may
  // have passed.
  expect(passed).toBeLessThanOrEqual(Math.ceil((Date.now() - asked) / 1000));
  // The button was out of use while the code was made, and has the focus again.
  await keyboard.press("Enter");
  await expect.poll(digits).not.toBe(first);
  const address = env.QUARN_SIMULATION_NETWORK
    ? await shop.window.getByText(`http://${env.QUARN_SIMULATION_NETWORK}:`).textContent()
    : shop.server;

  // The invitation's steps send people there.
  await home.window.getByRole("dialog").getByRole("button", { name: "Not now" }).click();
  await home.window.getByRole("option", { name: "This computer" }).press("Enter");
  await home.window.getByRole("button", { name: "Use a quarn on another computer" }).press("Enter");
  const found = await find(new URL(shop.server).host);
  const code = home.window.getByRole("textbox", { name: "Code" });
  // Tells whether the code field has the focus, so that someone at the keyboard can type the code
  // at once, both after picking a quarn and after giving its address.
  const isNext = () => code.evaluate((field) => field === document.activeElement);
  await found.press("Enter");
  expect(await isNext()).toBe(true);
  await home.window.getByRole("button", { name: "Type its address instead" }).press("Enter");
  await home.window.getByRole("textbox", { name: "Address of the quarn" }).fill(address ?? "");
  await home.window.keyboard.press("Enter");
  expect(await isNext()).toBe(true);
  await code.fill(first);
  await code.press("Enter");
  await home.window.getByText("That is not the code.").waitFor();
  // The refused code stays in the field with the focus on it, ready to be corrected.
  expect(await code.inputValue()).toBe(first);
  expect(await isNext()).toBe(true);

  await code.fill(await digits());
  await code.press("Enter");
  await home.window.getByRole("article", { name: "Cedar" }).waitFor();
  expect(await info()).toMatchObject({ hosting: false, server: address });
  await shop.window
    .getByRole("main")
    .getByText(/ has joined\.$/)
    .waitFor();
  expect(await shown.count()).toBe(0);
});

test.runIf(process.platform === "linux")(
  "a quarn that is at another address now is picked there, and gets what waited for it",
  async () => {
    await home.window.getByRole("dialog").waitFor({ state: "detached" });
    const [bed] = await beds();
    await home.go(`/bed/${bed?.id}`);
    await home.window.getByRole("heading", { level: 1, name: bed?.name }).waitFor();
    // With the shop closed, the name typed next cannot be saved there and has to wait on the home
    // computer.
    await shop.close();
    await home.window.getByRole("heading", { level: 1 }).getByRole("button").click();
    await home.window.getByRole("textbox", { name: "Name", exact: true }).fill("For the fair");
    await home.window.keyboard.press("Enter");
    // No other process has that id.
    const elsewhere = playedNetwork(process.pid + 2 ** 22);
    // The same data folder makes this the same quarn at another address.
    shop = await openApplication({
      data: folder,
      env: { QUARN_SIMULATION_NETWORK: elsewhere },
    });

    await home.go("/settings?join");
    // What is found on this very computer says nothing of the network's addresses.
    await (await find(new URL(shop.server).host)).click();
    await home.window.getByRole("button", { name: "Type its address instead" }).click();
    // The host is that of the played network, while the port is the one on which the reopened shop
    // listens.
    const moved = `http://${elsewhere}:${new URL(shop.server).port}`;
    await home.window.getByRole("textbox", { name: "Address of the quarn" }).fill(moved);
    await home.window.keyboard.press("Enter");
    await home.window.getByText("Connected", { exact: true }).waitFor();
    await home.window.getByText(moved).waitFor();
    // The name was typed while the shop was away and arrives without being typed again.
    await expect.poll(async () => (await beds()).map(({ name }) => name)).toContain("For the fair");
  },
);

test("a computer stays with its quarn rather than lose what that could not save", async () => {
  await home.window.getByRole("dialog").waitFor({ state: "detached" });
  const [bed] = await beds();
  await home.go(`/bed/${bed?.id}`);
  // The saving call is kept back until the release below, so the new name stays unsaved while home
  // tries to leave.
  await shop.hold("BedService.SaveSets");
  await home.window.getByRole("heading", { level: 1 }).getByRole("button").click();
  await home.window.getByRole("textbox", { name: "Name", exact: true }).fill("For the shop");
  await home.window.keyboard.press("Enter");

  // Goes through the steps for hosting a quarn here and gives the answer to the question that
  // follows the last press.
  const runHere = async (answer: string) => {
    await home.go("/settings");
    await home.window.getByRole("option", { name: "This computer" }).click();
    await home.window.getByRole("button", { name: "Run quarn on this computer" }).click();
    await home.window.getByRole("button", { name: "Run quarn here" }).click();
    await home.desktop({ do: "answer", dialog: "question", value: answer });
  };
  await runHere("Stay with it");
  await home.window.getByText("This computer stays with its quarn.").waitFor();
  expect(await info()).toMatchObject({ hosting: false });
  // The held call goes through now, and the shop must show the new name before leaving is tried
  // again.
  await shop.release();
  await expect.poll(async () => (await beds()).map(({ name }) => name)).toContain("For the shop");
  // With nothing left to save, the same steps now end with this computer hosting a quarn of its
  // own.
  await runHere("");
  await expect.poll(info).toMatchObject({ hosting: true, configured: true });
});
