/*
 * A bed is deleted and brought back twice in one run of the application, first by its own window
 * and then by a request that goes past its buttons. The simulation's lists of beds and jobs tell
 * what is really there, and the window tells what a person sees. The second round goes on with the
 * bed that the first one restored, so the steps can't change places.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, openApplication } from "./application";

let app: Application;

beforeAll(async () => {
  app = await openApplication();
});
afterAll(() => app?.close());

interface Bed {
  id: string;
  name: string;
  groupId: string;
  version: number;
  items: object[];
}
interface Job {
  name: string;
  state: string;
  later?: boolean;
}

const button = (name: string) => app.window.getByRole("button", { name, exact: true });
const rooks = async () =>
  (await app.simulation<{ list: Bed[] }>({ list: "beds" })).list.find(
    ({ name }) => name === "Rooks for the big board",
  );

/** Its prints that wait, each as whether it is kept for later. */
async function waiting() {
  const { list } = await app.simulation<{ list: Job[] }>({ list: "jobs" });
  // A print without the mark counts as not kept for later, so one ready print gives [false] and
  // none gives []. One comparison thus checks both how many wait and how.
  return list
    .filter(({ name, state }) => name === "Rooks for the big board" && state === "JOB_STATE_QUEUED")
    .map(({ later = false }) => later);
}

/** As another computer does. */
const deletedElsewhere = ({ groupId, version }: Bed) =>
  app.window.evaluate(
    async (sets) => {
      const headers = { "Content-Type": "application/json" };
      const asked = { method: "POST", headers, body: JSON.stringify({ sets }) };
      await fetch("api://quarn/quarn.v1.BedService/SaveSets", asked);
    },
    [{ groupId, version }],
  );

test("a bed that is gone comes back with all its parts and prints, whoever deleted it", async () => {
  const before = await rooks();
  if (!before) throw new Error("There are no rooks.");
  // With a single part or no waiting print, the checks after the return would prove little.
  expect([before.items.length > 1, await waiting()]).toEqual([true, [false]]);
  await app.go(`/bed/${before.id}`);
  await app.window.getByRole("tab", { name: "Rooks for the big board" }).press("Delete");
  await button("Delete the bed").click();
  await app.window.getByText("This bed is gone").waitFor();
  await expect.poll(rooks).toBe(undefined);
  await button("Bring it back").click();
  await expect.poll(waiting).toEqual([false]);
  expect((await rooks())?.items.length).toBe(before.items.length);
  // Only what is known here to wait can be queued again.
  await app.window.getByText("In the queue", { exact: true }).waitFor();

  // What was done here since must not be taken for all there was.
  await app.window.getByRole("application", { name: "The bed in 3D" }).locator("canvas").focus();
  await app.window.keyboard.press("Control+a");
  await app.window.keyboard.press("r");
  await expect.poll(async () => (await rooks())?.items).not.toEqual(before.items);
  // Read after the turn has arrived, so the request carries the version that the bed has by then.
  const now = await rooks();
  if (now) await deletedElsewhere(now);
  await app.window.getByText("This bed is gone").waitFor();
  await button("Bring it back").click();
  await expect.poll(async () => (await rooks())?.items).toEqual(now?.items);
  await expect.poll(waiting).toEqual([false]);
});
