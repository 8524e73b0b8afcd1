/*
 * Drives a running application through its page to check how parts are brought in from Onshape,
 * how their pictures are kept from one page load to the next, and how a newer version of a part
 * reaches the beds. One application serves all the tests here, and their order matters: the second
 * counts on the pictures that the first has had drawn. What the screen cannot tell is read from
 * the simulation's record of calls and from the page's own IndexedDB.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;
let page: Page;

beforeAll(async () => {
  app = await openApplication();
  page = app.window;
  await page.setViewportSize({ width: 1200, height: 900 });
});
afterAll(() => app.close());

const pane = () => page.getByRole("region", { name: "Add to the library" });
const option = (name: string) => pane().getByRole("option").filter({ hasText: name });
const card = (name: string) => pane().getByRole("row").filter({ hasText: name });
/**
 * Only the sign-in is switched while the connection stays set, so a test can take Onshape away and
 * give it back without connecting anew.
 */
const reach = (signedIn: boolean) => app.simulation({ onshape: { connected: true, signedIn } });

/** The links of the pictures asked for since this was last called. */
async function pictures(): Promise<string[]> {
  const { calls } = await app.simulation<{ calls: { request: { href: string } }[] }>({
    calls: "OnshapeService.Thumbnail",
  });
  return calls.map(({ request }) => request.href);
}

/**
 * A reload drops what the page holds in memory, while IndexedDB outlives it. The heading is
 * awaited so that the page is drawn before it is sent to the library.
 */
async function startAnew() {
  await page.reload();
  await page.getByRole("heading", { level: 1 }).first().waitFor();
  await app.go("/library/parts");
}

/** Puts more pictures to those that the page keeps, and gives how many it then has. */
const kept = (more: number) =>
  page.evaluate(
    (more) =>
      new Promise<number>((done) => {
        // Without a version the database is opened as it stands. Were there none yet, an empty one
        // would be made, and the transaction below would find no store in it.
        const opening = indexedDB.open("quarn-onshape-pictures");
        opening.onsuccess = () => {
          const table = opening.result.transaction("pictures", "readwrite").objectStore("pictures");
          // Requests of one transaction run in the order they are placed, so the count takes in
          // these entries. The keys start at "more 0" on each call, so a second call overwrites
          // the entries of the first. With 0 nothing is put and the store is just counted.
          for (let i = 0; i < more; i++) table.put(new Blob(["x"]), `more ${i}`);
          const count = table.count();
          count.onsuccess = () => {
            opening.result.close();
            done(count.result);
          };
        };
      }),
    more,
  );

/** Every part listed has its picture. */
const isDrawn = () =>
  pane()
    .getByRole("grid", { name: "Parts to print" })
    .getByRole("img")
    .evaluateAll((all) => all.length > 0 && all.every((img) => img instanceof HTMLImageElement));

test("parts are found in Onshape, chosen and added by keys alone", async () => {
  await reach(true);
  await app.go("/library/parts");
  await pane().getByRole("radio", { name: "Onshape" }).click();
  await pane().getByRole("searchbox").fill("camera slider");
  // Once "Workshop" is gone the list is the search's result. An option focused sooner could belong
  // to a list that is about to be replaced.
  await option("Workshop").waitFor({ state: "detached" });
  await option("Camera slider drive").focus();
  await page.keyboard.press("Enter");
  // The next key goes to whatever has the focus, so the test waits until it has moved into the
  // opened document by itself.
  await expect.poll(() => option("Gears").evaluate((row) => row.matches(":focus"))).toBe(true);
  await page.keyboard.press("Enter");
  const gear = card("Gear 24 teeth");
  await expect.poll(() => gear.evaluate((row) => row.matches(":focus"))).toBe(true);
  await page.keyboard.press("Space");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Space");
  await pane().getByText("2 parts to add").waitFor();

  await expect.poll(isDrawn).toBe(true);
  const asked = await pictures();
  const lasting = asked.filter((link) => link.includes("/m/"));
  // Without this the comparison with the store further down could hold with 0 on both sides.
  expect(lasting).not.toEqual([]);
  // A set drops repeats, so equal sizes mean that no picture was asked for twice.
  expect(new Set(asked).size).toBe(asked.length);
  // What is on its way while Onshape is away is rightly asked for again.
  await expect.poll(() => kept(0)).toBe(lasting.length);

  // Nothing is lost when quarn cannot reach Onshape for a while.
  await reach(false);
  await pane().getByText("Sign in to Onshape").first().waitFor();
  await reach(true);
  // The two parts were ticked before the interruption, so this adds them only if the ticks have
  // outlived it.
  await pane().getByRole("button", { name: "Add to the library" }).press("Enter");
  await pane().getByText("Tick the parts to add to the library").waitFor();
  await card("Knob").getByText("in the library").waitFor();
});

test("a picture that never changes is not asked for again in the next run", async () => {
  // The result is dropped: the call merely empties the record, so that the next one tells what the
  // new page asked for.
  await pictures();
  await startAnew();
  await expect.poll(isDrawn).toBe(true);
  expect((await pictures()).filter((link) => link.includes("/m/"))).toEqual([]);

  // The 2001 entries push the store past 2000, and after the next start fewer than 10 may be left,
  // which shows that an overfull store is cleared out.
  expect(await kept(2001)).toBeGreaterThan(2000);
  await startAnew();
  await expect.poll(isDrawn).toBe(true);
  expect(await kept(0)).toBeLessThan(10);
});

test("a part that changed at its source takes the beds along that can be moved", async () => {
  await app.go("/library/parts");
  await page.getByRole("searchbox", { name: "Search Parts" }).fill("Screwdriver");
  const parts = page.getByRole("grid", { name: "Parts", exact: true });
  await parts.getByRole("row").filter({ hasText: "Screwdriver rack" }).dblclick();
  await page.getByRole("button", { name: "Update to V2" }).click();
  const sheet = page.getByRole("dialog", { name: "Screwdriver rack is on 1 bed" });
  const get = sheet.getByRole("button", { name: "Update to V2 and update 1 bed" });
  await sheet.getByRole("checkbox", { name: "Select all" }).click();
  // Who closes the sheet before Onshape has answered hears all the same that it failed.
  await app.refuse("LibraryService.UpdatePart", "Onshape is closed today", "held");
  await get.click();
  await page.keyboard.press("Escape");
  // The refusal goes out only here, when the sheet is already closed, so the alert has to appear
  // on the page itself.
  await app.release();
  await page.getByRole("alert").filter({ hasText: "Onshape is closed today" }).waitFor();

  // The refused update has left the part as it was, so the same button starts the second attempt.
  await page.getByRole("button", { name: "Update to V2" }).click();
  await sheet.getByRole("checkbox", { name: "Select all" }).click();
  await get.click();
  await page.getByText("Brought in revision 2. The bed was not moved.").waitFor();
  await page.getByText("Screwdriver rack could not be moved: it is printing now").waitFor();
  await page.getByText("Revision 2 (newest)").waitFor();
  expect(await page.getByRole("button", { name: /^Update to/ }).count()).toBe(0);
});
