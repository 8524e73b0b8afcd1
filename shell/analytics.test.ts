/*
 * Sends analytics to a real HTTP server on this machine, with the person's choice kept in a real
 * file in a temporary folder. Tests record events, flush them and read what arrived from
 * `batches`, while `status` sets how the server answers. The module under test is loaded once, so
 * its record and waiting events outlive a test and the hook has to drain them.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { EventProperties } from "../bridge/events";
import { analytics, flushAnalytics, setSharing, startAnalytics, track } from "./analytics";
import { surroundings } from "./surroundings";

const desktop = vi.hoisted(() => ({ folder: "" }));
vi.mock("electron", () => ({
  app: { getPath: () => desktop.folder, getVersion: () => "1.1.0" },
}));

interface Batch {
  api_key: string;
  batch: { event: string; distinct_id: string; properties: EventProperties }[];
}

const batches: Batch[] = [];
let status = 200;
const service = createServer(async (request, response) => {
  let body = "";
  for await (const chunk of request) body += chunk;
  // Matches `send`, which counts a status below 500 as taken; a refused batch comes again and
  // would be counted twice.
  if (status < 500) batches.push(JSON.parse(body));
  response.writeHead(status).end();
});

const file = () => join(desktop.folder, "analytics.json");
const events = () => batches.flatMap(({ batch }) => batch.map(({ event }) => event));

beforeAll(async () => {
  // Port 0 lets the system choose, so the address is known only once the server listens.
  await once(service.listen(0, "127.0.0.1"), "listening");
  process.env.QUARN_ANALYTICS_URL = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  process.env.QUARN_ANALYTICS_KEY = "project";
});
beforeEach(async () => {
  desktop.folder = mkdtempSync(join(tmpdir(), "quarn-analytics-"));
  surroundings.packaged = true;
  status = 200;
  // With `status` back at 200 this empties what an earlier test left waiting; only then can
  // `batches` be cleared.
  await flushAnalytics();
  batches.length = 0;
  return () => rmSync(desktop.folder, { recursive: true });
});
afterAll(() => {
  service.close();
});

test("the first start makes an id, the first of a new version says so", async () => {
  await startAnalytics(() => {});
  const kept = JSON.parse(readFileSync(file(), "utf8"));
  expect(kept).toEqual({
    id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    share: true,
    version: "1.1.0",
  });
  await flushAnalytics();
  expect(events()).toEqual([]);

  // An older version in the file is what makes the next start an update; the first start found
  // none and stayed silent.
  writeFileSync(file(), JSON.stringify({ ...kept, version: "1.0.0" }));
  await startAnalytics(() => {});
  await flushAnalytics();
  expect(batches[0]).toMatchObject({
    api_key: "project",
    batch: [
      {
        event: "update_installed",
        distinct_id: kept.id,
        properties: { from: "1.0.0", to: "1.1.0", role: "none", $ip: "0.0.0.0" },
      },
    ],
  });
});

test("only known events with plain properties leave, and only an installed build", async () => {
  await startAnalytics(() => {});
  // One nested value drops the whole event, not just that property.
  track("printer_added", { model: "X1C", by: { name: "nested" } } as never);
  track("made_up" as never);
  // The `role` given here loses, as `carried()` is spread after the event's own properties.
  track("files_added", { count: 1, failed: 0, kinds: ["stl"], role: "mine" });
  surroundings.packaged = false;
  track("bed_made");
  await flushAnalytics();
  expect(events()).toEqual(["files_added"]);
  expect(batches[0]?.batch[0]?.properties).toMatchObject({ kinds: ["stl"], role: "none" });
});

test("after sharing is turned off nothing follows the word of it", async () => {
  const heard: boolean[] = [];
  await startAnalytics(({ share }) => heard.push(share));
  await setSharing(false);
  track("bed_made");
  // `setSharing` does not wait for this flush. The word itself still leaves, since it is recorded
  // before the choice changes.
  await vi.waitFor(() => expect(events()).toEqual(["analytics_turned_off"]));
  await startAnalytics(({ share }) => heard.push(share));
  expect(analytics()).toEqual({ share: false });
  // The key is damaged but `false` still stands in the text, and that is enough for the refusal to
  // hold.
  writeFileSync(file(), readFileSync(file(), "utf8").replace('"share"', '"sharf"'));
  await startAnalytics(({ share }) => heard.push(share));
  expect(analytics()).toEqual({ share: false });

  await setSharing(true);
  await flushAnalytics();
  expect(events()).toEqual(["analytics_turned_off", "analytics_turned_on"]);
  // Starting again is no change, so three starts add nothing here.
  expect(heard).toEqual([false, true]);
});

test("what the service cannot take is sent again, the newest 200 events", async () => {
  await startAnalytics(() => {});
  status = 503;
  for (let bed = 0; bed < 150; bed++) track("bed_made");
  await flushAnalytics();
  for (let part = 0; part < 100; part++) track("section_viewed", { section: `${part}` });
  status = 200;
  await flushAnalytics();
  expect(events()).toHaveLength(200);
  // 150 beds were kept after the 503 and 100 sections followed: of 250 the oldest 50, all beds,
  // are dropped.
  expect(events().filter((event) => event === "bed_made")).toHaveLength(100);
});
