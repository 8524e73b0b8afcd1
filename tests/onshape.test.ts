import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { HOST, OnshapeSite } from "../standins/onshape/site";
import { type Application, openApplication } from "./application";

const site = new OnshapeSite();
let app: Application;

beforeAll(async () => {
  app = await openApplication({ options: ["--host", `${HOST}=${await site.open()}`] });
});
afterAll(async () => {
  await app.close();
  site.close();
});

const login = () => app.window.evaluate(() => window.quarn.onshapeLogin());
const asked = () => site.asked.map(({ method, path }) => `${method} ${path}`);
const soon = (look: () => unknown) => vi.waitFor(look, { timeout: 15_000, interval: 50 });

test("a login is kept alive, and the agent uses it in good order", async () => {
  await soon(async () =>
    expect(await login()).toMatchObject({ state: "signed-out", ended: false }),
  );
  const opened = app.window.context().waitForEvent("page");
  await app.window.evaluate(() => window.quarn.signInToOnshape());
  const page = await opened;
  const { email, name, password } = site.person;
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(password);
  await page.getByRole("button", { name: "Sign in" }).click();
  await soon(async () =>
    expect(await login()).toEqual({ state: "signed-in", name, ended: false, kept: true }),
  );
  await soon(() => expect(page.isClosed()).toBe(true));
  expect(readFileSync(join(app.data, "onshape-signin.json"), "utf8")).not.toContain(password);

  // The agent asks for all of them at once, each document's parts before its picture.
  await soon(async () => {
    await app.desktop({ do: "advance", ms: 500 });
    expect(asked().filter((one) => one.includes("/d/"))).toHaveLength(6);
  });
  const kinds = asked().flatMap((one) => /(parts|thumbnails)\/d/.exec(one)?.[1] ?? []);
  // Only what went before anything else was there.
  if (kinds[0] === "parts") kinds.push(kinds.shift() as string);
  expect(kinds.join(" ")).toBe("thumbnails thumbnails thumbnails parts parts parts");
  await soon(() => expect(readdirSync(join(app.data, "onshape"))).toHaveLength(3));

  site.endLogins();
  site.asked = [];
  await app.window.evaluate(() => window.quarn.signInToOnshape());
  await soon(async () => {
    await app.desktop({ do: "advance", ms: 500 });
    expect(asked()).toEqual([
      "GET /api/users/sessioninfo",
      "POST /api/users/session",
      "GET /api/users/sessioninfo",
    ]);
  });
  expect(await login()).toEqual({ state: "signed-in", name, ended: false, kept: true });

  await app.window.evaluate(() => window.quarn.signOutOfOnshape());
  expect(await login()).toEqual({ state: "signed-out", name: "", ended: false, kept: false });
  expect(readdirSync(app.data).filter((file) => /^onshape.*json$/.test(file))).toEqual([]);
});
