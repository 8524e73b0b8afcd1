import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { HOST, OnshapeSite } from "../standins/onshape/site";
import { type Application, openApplication } from "./application";

/**
 * Site and folder are made outside the opening function because they must outlast the application:
 * the first test closes it and opens it again over the same two.
 */
const site = new OnshapeSite();
const data = mkdtempSync(join(tmpdir(), "quarn-onshape-"));
let app: Application;

const open = async () => {
  app = await openApplication({ data, hosts: { [HOST]: await site.open() } });
};
beforeAll(open);
afterAll(async () => {
  await app.close();
  site.close();
  rmSync(data, { recursive: true });
});

const login = () => app.window.evaluate(() => window.quarn.onshapeLogin());
const asked = () => site.asked.map(({ method, path }) => `${method} ${path}`);
/**
 * A look is repeated until it no longer throws, so an expectation can serve as the condition. A
 * look that merely returned false would count as done.
 */
const soon = <T>(look: () => T) => vi.waitFor(look);
/** The page starts anew once its quarn has announced itself. */
const signIn = () => soon(() => app.window.evaluate(() => window.quarn.signInToOnshape()));
/** What was asked about the person. */
const users = () => asked().filter((one) => one.includes("/users/"));

test("a login is kept alive, and the agent uses it in good order", async () => {
  await app.simulation({ settings: { onshape: { eagerness: "ONSHAPE_EAGERNESS_EAGER" } } });
  await soon(async () =>
    expect(await login()).toMatchObject({ state: "signed-out", ended: false }),
  );
  // The wait is set up before the sign-in starts, since a page that opened in between would be
  // missed.
  const opened = app.window.context().waitForEvent("page");
  await signIn();
  const page = await opened;
  // A page that opens addresses by itself gets no more than a press would.
  await page.getByLabel("Email").waitFor();
  await page.evaluate(() => {
    // Of these 30 addresses just the first, with the number 0, may reach the browser, as the list
    // of desktop calls shows below.
    for (let i = 0; i < 30; i++) window.open(`https://example.com/${i}`);
  });
  const { email, name, password } = site.person;
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(password);
  await page.getByRole("button", { name: "Sign in" }).click();
  await soon(async () =>
    expect(await login()).toEqual({ state: "signed-in", name, ended: false, kept: true }),
  );
  await soon(() => expect(page.isClosed()).toBe(true));
  expect(readFileSync(join(data, "onshape-signin.json"), "utf8")).not.toContain(password);
  const calls = await app.desktop<{ name: string; args: string[] }[]>({ do: "calls" });
  // Calls of another name give an empty list, which the flattening drops, so only the opened
  // addresses are left.
  const inBrowser = calls.flatMap(({ name, args }) => (name === "openExternal" ? args : []));
  expect(inBrowser).toEqual(["https://example.com/0"]);

  // The agent says of the parts that they are only loaded ahead, so that its pictures come first.
  await soon(async () => {
    const { done } = await app.window.evaluate(() => window.quarn.onshapeQueue());
    const ofDocuments = done.filter(({ path }) => path.includes("/d/"));
    expect(ofDocuments).toHaveLength(6);
    // Three of the six requests are marked as background work. In a path that begins with a slash
    // the split puts an empty text first, so index 3 is the third segment.
    const ahead = ofDocuments.filter(({ background }) => background);
    expect(ahead.map(({ path }) => path.split("/")[3])).toEqual(["parts", "parts", "parts"]);
  });
  await soon(() => expect(readdirSync(join(data, "onshape"))).toHaveLength(3));

  await app.close();
  // Emptied between closing and opening, the list holds just what the new start asks for.
  site.asked = [];
  await open();
  await soon(async () => expect(await login()).toMatchObject({ state: "signed-in" }));
  // A single look at the session and no POST: what was kept in the data folder was enough to be
  // signed in again.
  expect(users()).toEqual(["GET /api/users/sessioninfo"]);

  site.endLogins();
  site.asked = [];
  // The look at the ended session is followed by a POST that makes a new one, though nobody fills
  // in the form. Requests after the third are left out of the comparison.
  await signIn();
  // What the agent asked meanwhile has the login looked at once more.
  await soon(() =>
    expect(users().slice(0, 3)).toEqual([
      "GET /api/users/sessioninfo",
      "POST /api/users/session",
      "GET /api/users/sessioninfo",
    ]),
  );
  expect(await login()).toEqual({ state: "signed-in", name, ended: false, kept: true });
});

test("a login that needs a code is left to the person, who can also end it", async () => {
  const { name } = site.person;
  // From here on the password alone does not suffice, so the renewal that went through unattended
  // in the first test has to stop and ask.
  site.person.wants = "OTP";
  site.endLogins();
  await signIn();
  // The name is still known and the login counts as ended, unlike at the very first start, where
  // it was signed out without having ended.
  await soon(async () =>
    expect(await login()).toEqual({ state: "signed-out", name, ended: true, kept: true }),
  );
  const page = await soon(async () => {
    const pages = app.window.context().pages();
    const code = pages.find((one) => one.url().startsWith(`https://${HOST}/signin`));
    // While no such page is there the optional chain gives undefined, which throws just as a
    // hidden field does, and the search is tried again. Past this line the page is certain to
    // exist, which the cast below relies on.
    if (!(await code?.getByLabel("Code").isVisible())) throw new Error("No code is asked for.");
    return code as Page;
  });
  await page.getByLabel("Code").fill("123456");
  await page.getByRole("button", { name: "Sign in" }).click();
  await soon(async () =>
    expect(await login()).toEqual({ state: "signed-in", name, ended: false, kept: true }),
  );
  await soon(() => expect(page.isClosed()).toBe(true));

  await app.window.evaluate(() => window.quarn.signOutOfOnshape());
  expect(await login()).toEqual({ state: "signed-out", name: "", ended: false, kept: false });
  expect(readdirSync(data).filter((file) => /^onshape.*json$/.test(file))).toEqual([]);
});
