/*
 * Follows notifications over HTTP to a small server that plays the person's app, through refusals,
 * a restart, a clock set back and the removal of the address. The sending runs on its own timer of
 * a second, so the test waits for results; `tries` counts what arrived, `taken` what was accepted.
 */
import { createServer, type IncomingMessage } from "node:http";
import { json } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { SettingsService } from "../../protocol";
import { listen } from "../../standins/listen";
import { testQuarn } from "../test-quarn";
import { notify, withdraw } from "./notifications";

/** An app that takes notifications, once it is well. */
async function app() {
  const state = { isWell: true, tries: 0, taken: [] as unknown[] };
  const take = async (request: IncomingMessage) => {
    state.tries++;
    const notice = (await json(request)) as object;
    if (state.isWell) state.taken.push({ key: request.headers.authorization, ...notice });
    return state.isWell ? 204 : 503;
  };
  const server = createServer(async (request, response) => {
    response.writeHead(await take(request)).end();
  });
  const host = `127.0.0.1:${await listen(server)}`;
  onTestFinished(() => void server.close());
  return { state, host, address: `http://${host}/notices` };
}

test("every notification reaches the person's app, late when that was away, also over a restart", async () => {
  const { state, host, address } = await app();
  const first = await testQuarn();
  const settings = first.client(SettingsService);
  const reach = async () => (await settings.getSettings({})).reach;
  // With no app set, `add` keeps nothing, so this one is not sent later either.
  notify(first.quarn, { title: "Before there was an app" });
  await settings.setReach({ address, key: "a key of mine" });
  notify(first.quarn, { title: "Rack is done" });
  await vi.waitFor(() => expect(state.taken).toHaveLength(1));
  expect(state.taken).toMatchObject([{ key: "Bearer a key of mine", title: "Rack is done" }]);

  state.isWell = false;
  notify(first.quarn, { id: "looks", title: "Does it look right?", choices: [{ label: "Yes" }] });
  await vi.waitFor(() => expect(state.tries).toBe(2));
  // One failure is not told yet: `problem` stays empty until there are two in a row.
  expect(await reach()).toMatchObject({ set: true, problem: "" });
  // The first failure puts the next try off by 5000 ms, so this makes it due at once.
  vi.setSystemTime(Date.now() + 5000);
  onTestFinished(() => void vi.useRealTimers());
  await vi.waitFor(async () => {
    expect((await reach())?.problem).toBe(`${host} answered 503`);
  });
  // Withdrawn before a timer can run, it is dropped from the unsent ones without a try.
  notify(first.quarn, { id: "stuck", title: "Alder paused Rack" });
  withdraw(first.quarn, ({ id }) => id === "stuck");
  first.close();

  state.isWell = true;
  // The clock had been wrong.
  vi.setSystemTime(Date.now() - 7_200_000);
  const second = await testQuarn({ folder: first.folder });
  await vi.waitFor(() => expect(state.taken).toHaveLength(2));
  expect(state.taken[1]).toMatchObject({ id: "looks", kind: "question", answers: ["Yes"] });
  await vi.waitFor(async () => {
    const now = await second.client(SettingsService).getSettings({});
    expect(now.reach?.problem).toBe("");
  });

  await second.client(SettingsService).setReach({});
  notify(second.quarn, { title: "After it was forgotten" });
  // Longer than the second between two sendings, so that one would have shown.
  await new Promise((done) => setTimeout(done, 1200));
  // One for the rack, two refused for "looks", and one that was taken after the restart.
  expect(state.tries).toBe(4);
});
