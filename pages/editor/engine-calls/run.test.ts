/*
 * Drives the client through fake workers whose engine is a small scripted program, so the
 * resending of meshes, failures and restarts can be observed from the recorded requests. The
 * answers travel inside the action's keys, and the engine hands out the next one when the same
 * action text comes again. Fetching is stubbed too, and the client module is loaded anew before
 * each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useEngine } from "./fake-worker";

/** Takes its answers from the action itself, one for each time that the same one comes. */
const PROGRAM = `
  let times = 0;
  let last = "";
  globalThis.quarnEngine = {
    mesh: (key, bytes) => (bytes.length ? "" : "it is empty"),
    run(action) {
      times = action === last ? times + 1 : 0;
      last = action;
      return JSON.parse(action).keys[times];
    },
  };
`;

/**
 * Each answer is JSON text in the keys: the first try gets the first, a retry of the same action
 * the second.
 */
const answering = (...answers: object[]) =>
  ({ op: "faces", keys: answers.map((answer) => JSON.stringify(answer)) }) as const;
const needed = (...keys: string[]) => keys.map((key) => ({ key, name: `${key}.stl` }));
const faces = { a: { X: 0, Y: 0, Z: 0, W: 1 } };
const lacks = { missing: ["b"] };

let client: typeof import("./run");
/** No mesh can be fetched. */
let lost = false;

beforeEach(async () => {
  // The runners live in a module-level map, so without the reset a test would inherit the previous
  // one's worker.
  vi.resetModules();
  vi.stubGlobal(
    "fetch",
    async (address: string) =>
      new Response(address.endsWith("empty") ? "" : "mesh", { status: lost ? 503 : 200 }),
  );
  client = await import("./run");
});
afterEach(() => vi.useRealTimers());

test("sends each mesh once, and those again that the engine lacks", async () => {
  const workers = useEngine(PROGRAM);
  await client.run(answering({}), needed("a", "b", "a", ""));
  const answer = await client.run(answering(lacks, lacks, { faces }), needed("a", "b"));
  expect(answer).toMatchObject({ faces });
  // The repeated "a" and the empty key are dropped from the first request. The second finds both
  // meshes sent already, then sends "b" again after each of the two answers that lack it.
  expect(workers[0]?.asked.map(({ meshes }) => meshes)).toEqual([["a", "b"], [], ["b"], ["b"]]);
  // Three answers that lack a mesh use up the three tries.
  await expect(client.run(answering(lacks, lacks, lacks), [])).rejects.toThrow("Try again");
});

test("a part whose file is not to be had is a box for now, or is named where that will not do", async () => {
  const workers = useEngine(PROGRAM);
  lost = true;
  const why = "could not fetch the file (503)";
  await expect(client.run(answering({}), needed("a"))).rejects.toThrow(`a: ${why}`);
  const box = [{ key: "a", name: "a.stl", size: { x: 30, y: 20, z: 10 } }];
  // The same action is sent twice, so it needs two answers.
  const twice = answering({}, {});
  const { unread } = await client.run(twice, box);
  lost = false;
  await client.run(twice, box);
  expect([...unread]).toEqual([["a", why]]);
  // The failed first call never reached the worker. The box went out under "a" without being noted
  // as given, so the real file follows once it can be fetched.
  expect(workers[0]?.asked.map(({ meshes }) => meshes)).toEqual([["a"], ["a"]]);
});

test("fails with what the engine says", async () => {
  useEngine(PROGRAM);
  const refused = client.run(answering({ refused: "No face there is flat." }), []);
  await expect(refused).rejects.toThrow(new client.Refused("No face there is flat."));
  await expect(client.run(answering({}), needed("empty"))).rejects.toThrow(
    "a part's mesh does not read: it is empty",
  );
});

test("replaces a worker that is silent or dies, and fails what it owed", async () => {
  const workers = useEngine(PROGRAM);
  await client.run(answering({}), needed("a"));
  // The clock is faked before the requests, so that their silence timer runs on it.
  vi.useFakeTimers();
  const stopped = "The layout engine stopped. Try again.";
  // The client is not told of this; it just gets no more answers.
  workers[0]?.terminate();
  const owed = [1, 2].map((id) =>
    expect(client.run(answering({ id }), [])).rejects.toThrow(stopped),
  );
  // Exactly the silence limit; both requests fail together, though a single timer watches them.
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all(owed);
  vi.useRealTimers();
  await client.run(answering({}), needed("a"));
  // A new worker has no meshes yet, so "a" is sent again.
  expect(workers[1]?.asked[0]?.meshes).toEqual(["a"]);

  workers[1]?.terminate();
  const dying = expect(client.run(answering({}), [])).rejects.toThrow(stopped);
  // The request has to be out before the worker dies, so that it is an owed answer that fails.
  await vi.waitFor(() => expect(workers[1]?.asked).toHaveLength(2));
  workers[1]?.onerror();
  await dying;
});

test("says in words that the engine is not there, and looks again the next time", async () => {
  useEngine(PROGRAM);
  const { engine } = window.quarn;
  // Eight zero bytes hold no program, so reading it fails before a worker is made.
  window.quarn.engine = async () => new Uint8Array(8);
  await expect(client.run(answering({}), [])).rejects.toThrow("file is damaged");
  window.quarn.engine = () => Promise.reject(new Error("ENOENT"));
  await expect(client.run(answering({}), [])).rejects.toThrow("file is missing");
  window.quarn.engine = engine;
  // A failed runner leaves the map, so this call starts another and reads the engine's file again.
  await client.run(answering({}), []);
});

test("has one check of a drag out at a time, and then the newest", async () => {
  const workers = useEngine(`globalThis.quarnEngine = { run: (action) => JSON.stringify({
    checked: { problems: { [JSON.parse(action).set.beds[0].items[0].id]: "is off" } } }) }`);
  // Imported after the reset, so that it shares the fresh client and starts with no waiting
  // checks.
  const { check } = await import("./check");
  const drag = (id: string) =>
    check([
      {
        ...{ id: "plate", width: 256, depth: 256, height: 0, keepOut: [], gap: 0 },
        items: [
          {
            id,
            mesh: "",
            name: "",
            rotation: { x: 0, y: 0, z: 0, w: 1 },
            x: 0,
            y: 0,
            yaw: 0,
            color: "",
            supported: false,
          },
        ],
      },
    ]);
  const first = drag("1");
  // Until "1" has gone out, a later drag of the same plate would replace it.
  await vi.waitFor(() => expect(workers[0]?.asked).toHaveLength(1));
  const answers = await Promise.all([first, ...["2", "3", "4"].map(drag)]);
  // "2" waits behind "1"; "3" and "4" replace its plates and share its promise, so all three get
  // the answer for "4".
  expect(answers.flatMap(({ problems }) => [...problems.keys()])).toEqual(["1", "4", "4", "4"]);
  expect(workers[0]?.asked).toHaveLength(2);
});
