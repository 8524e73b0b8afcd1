/*
 * Follows requests on their way between a page and the server: pictures, failed answers, the
 * change stream, reloads and sleep. Most checks break something through app.simulation, app.hold
 * or app.desktop and then look at what the page gets or shows. The application is shared, so each
 * disturbance has to be over before the next test.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
// If the application did not open there is nothing to close, and the first error stays the one
// reported.
afterAll(() => app?.close());

/** How wide the picture at a path of the server is in the window. */
const widthOf = (path: string) =>
  app.window.evaluate(async (path) => {
    const picture = new Image();
    picture.src = `api://quarn/${path}`;
    // decode() fails for what is no picture, so a width comes back only for one that can be drawn.
    await picture.decode();
    return picture.naturalWidth;
  }, path);

test("a page draws stored files and what cameras see, and reads who failed on the way", async () => {
  type Entry = { latest: { thumbnailSha256: string } };
  const { list } = await app.simulation<{ list: Entry[] }>({ list: "entries", limit: 1 });
  expect(await widthOf(`blobs/${list[0]?.latest.thumbnailSha256}`)).toBeGreaterThan(0);
  const { list: printers } = await app.simulation<{ list: { id: string }[] }>({ list: "printers" });
  expect(await widthOf(`camera/${printers[0]?.id}?t=1`)).toBe(480);

  const answer = { status: 503, headers: { "X-Quarn-Away": "Backup" } };
  // Up to 50 requests get this answer, so that both the picture and the plain request below meet
  // it.
  await app.simulation({ next: { method: "blobs", times: 50, answer } });
  // Although the server answers 503, the page receives a picture it can draw, 240 wide.
  expect(await widthOf(`blobs/${"a".repeat(64)}`)).toBe(240);
  const ask = (path: string, method: string) =>
    app.window.evaluate(
      async ([path, method]) => {
        const headers = { "Content-Type": "application/proto" };
        const answer = await fetch(`api://quarn${path}`, { method, headers });
        const mendable = answer.headers.get("X-Quarn-Mendable");
        // The second value is the name of who is away or, without one, the mark that the failure
        // can be mended.
        return [answer.status, answer.headers.get("X-Quarn-Away") ?? mendable, await answer.text()];
      },
      [path, method] as const,
    );
  expect(await ask(`/blobs/${"a".repeat(64)}`, "GET")).toEqual([
    503,
    "Backup",
    "On Backup, which is not connected",
  ]);

  await app.simulation({ next: { method: "QueueService.HandOff", drop: true } });
  const message = "The quarn server cannot be reached from this computer (the connection dropped)";
  expect(await ask("/quarn.v1.QueueService/HandOff", "POST")).toEqual([
    503,
    "1",
    JSON.stringify({ code: "unavailable", message }),
  ]);
});

test("each page has one change stream, however often it is loaded", async () => {
  // Two streams in all. If the old stream outlived each reload, five reloads would bring them to
  // seven.
  const two = () =>
    vi.waitFor(async () => expect(await app.simulation({ streams: true })).toEqual({ streams: 2 }));
  await two();
  for (let reload = 0; reload < 5; reload++) await app.window.reload();
  await two();
});

test("a page that starts anew goes where it was sent meanwhile", async () => {
  // Listening starts before the reload is asked for, or its load event could be missed.
  const loaded = app.window.waitForEvent("load");
  await app.panel.evaluate(() => {
    window.quarn.openWindow(":reload");
    window.quarn.openWindow("/queue");
  });
  await loaded;
  await app.window.getByRole("heading", { level: 1, name: "Queue" }).waitFor();
});

test("a server that is away for a while disturbs nothing", async () => {
  const { window } = app;
  const printing = window.getByRole("option", { name: /Printers\s*\d/ });
  await printing.waitFor();
  const next = { method: "WatchService.Watch", drop: true };
  // The wait begins together with the cut, as the words may stand there only briefly. The dropped
  // Watch call makes the first attempt to connect again fail too.
  await Promise.all([
    window.getByText("Not connected").waitFor(),
    app.simulation({ next, stream: "cut" }),
  ]);
  expect(await printing.isVisible()).toBe(true);
  await window.getByText("Not connected").waitFor({ state: "detached" });
  expect(await printing.isVisible()).toBe(true);
});

test("what was on its way when the computer slept is asked for anew", async () => {
  await app.hold("StatsService.GetStats");
  await app.go("/settings");
  await app.window.getByRole("option", { name: "Stats", exact: true }).press("Enter");
  const week = app.window.getByRole("slider", { name: "Printing by hour of the week" });
  expect(await week.count()).toBe(0);
  const afterSleep = async () => {
    await app.desktop({ do: "wake" });
    return week.count();
  };
  // Wakes the computer anew at each look. The first request is held until after this, so the chart
  // must come from one that was sent later.
  await expect.poll(afterSleep, { interval: 3000 }).toBe(1);
  await app.release();
});

test("the pages get no right that they did not need", async () => {
  const states = await app.window.evaluate(() =>
    Promise.all(
      (["geolocation", "notifications", "camera"] as PermissionName[]).map(
        async (name) => (await navigator.permissions.query({ name })).state,
      ),
    ),
  );
  expect(states).not.toContain("granted");
});
