// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { flushSync } from "svelte";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SliceSummarySchema } from "../../../protocol";
import { live } from "../../server/live.svelte";
import { type PlateAsked, PlatePanel } from "./plate-panel.svelte";

/** What the view was told, in order. */
const told: unknown[][] = [];
/**
 * At the default layer height of 0.2 this makes 50 layers.
 */
const top = 10;

// Vitest lifts this call above the imports, so `told` and `top` may be read only once a view is
// made, not while the mock is set up.
vi.mock("./plate-view", () => {
  const tells =
    (name: string) =>
    (...args: unknown[]) =>
      told.push([name, ...args]);
  return {
    PlateView: class {
      top = top;
      setPlate = tells("plate");
      setColor = tells("color");
      setFit = tells("fit");
      setLayer = tells("layer");
      setParts = tells("parts");
      setReview = tells("review");
      showSupports = tells("supports");
      dispose = tells("dispose");
    },
  };
});

const files = new Map<string, () => Promise<Response>>();
/**
 * Raw state follows only a new assignment, so tests replace the whole object instead of changing a
 * field.
 */
let asked = $state.raw<PlateAsked>({ slice: create(SliceSummarySchema) });
let panel: PlatePanel;
let end = () => {};

const slice = (meshSha256: string, color = "#112233") =>
  create(SliceSummarySchema, { meshSha256, color });
const saidOf = (name: string) => told.filter(([one]) => one === name).map(([, ...args]) => args);

function open(first: PlateAsked) {
  asked = first;
  // Effects need an owner outside a component; the root gives one, and its return value stops
  // them.
  end = $effect.root(() => {
    // Each read goes to the current `asked`, so the panel's effects follow a replacement as they
    // would a component's props.
    const props = new Proxy({} as PlateAsked, {
      get: (_, name) => asked[name as keyof PlateAsked],
    });
    panel = new PlatePanel(props, false);
  });
  // The panel makes no view without a host. Even with one, the view waits for an animation frame,
  // which is why the tests wait for results.
  panel.host = document.createElement("div");
  flushSync();
}

beforeEach(() => {
  // Emptied in place, since the mock's methods hold on to this very array.
  told.length = 0;
  files.clear();
  vi.stubGlobal("fetch", (address: string) => {
    // The last part of the address is the file's hash, the key in `files`; an unknown one gets a
    // 404.
    const file = files.get(address.split("/").at(-1) ?? "");
    return file ? file() : Promise.resolve(new Response(null, { status: 404 }));
  });
});
// Stopping the effects runs their cleanups, which also dispose of the view.
afterEach(() => end());

test("parts are read once for each file, however often their record comes", async () => {
  const fetched = vi.fn(async () => new Response("stl"));
  files.set("a", fetched);
  open({ slice: slice("a") });
  await vi.waitFor(() => expect(panel.ready).toBe(true));
  told.length = 0;
  // A new record with the same hash: the derived mesh string stays equal, so no effect runs again
  // and nothing is fetched or told.
  asked = { slice: slice("a") };
  flushSync();
  expect([fetched.mock.calls.length, told]).toEqual([1, []]);
});

test("an answer that was overtaken is dropped, and a failure goes with the next success", async () => {
  let answer = (_: Response) => {};
  files.set(
    "slow",
    () =>
      new Promise((done) => {
        answer = done;
      }),
  );
  open({ slice: slice("slow") });
  asked = { slice: slice("gone") };
  flushSync();
  await vi.waitFor(() =>
    expect(panel.problems).toEqual([
      "The 3D view could not be drawn: could not fetch the file (404)",
    ]),
  );
  answer(new Response("stl"));
  files.set("gone", async () => new Response("stl c"));
  // The view exists, so only the files are read again; the old problem stays listed until a read
  // succeeds.
  panel.retry();
  flushSync();
  await vi.waitFor(() => expect(panel.problems).toEqual([]));
  expect(saidOf("parts").map(([stl]) => new TextDecoder().decode(stl as Uint8Array))).toEqual([
    "stl c",
  ]);
});

test("what could not be read is read again once quarn is there, and only then", async () => {
  const fetched = vi.fn(async () => new Response(null, { status: 502 }));
  files.set("a", fetched);
  open({ slice: slice("a") });
  await vi.waitFor(() => expect(panel.problems).toHaveLength(1));
  const connect = async () => {
    live.connected = true;
    flushSync();
    await vi.waitFor(() => expect(fetched).toHaveBeenCalledTimes(2));
    // Back to false, so that the next `connect` is a change that the effect notices.
    live.connected = false;
    flushSync();
  };
  fetched.mockResolvedValue(new Response("stl"));
  await connect();
  await vi.waitFor(() => expect(panel.problems).toEqual([]));
  // No problem is left, so this connection starts no retry and the count stays at 2.
  await connect();
});

test("the plate is whole until the person chooses a layer, and again at the last one", async () => {
  files.set("a", async () => new Response("stl"));
  open({ slice: slice("a") });
  await vi.waitFor(() => expect(panel.layers).toBe(50));
  const cut = (layer: number) => {
    panel.cut = layer;
    flushSync();
    return saidOf("layer").at(-1)?.[0];
  };
  // `cut` starts at infinity, so the layer is the last of 50 and no height is given to cut at.
  expect(saidOf("layer").at(-1)).toEqual([undefined]);
  expect(cut(5)).toBeCloseTo(1);
  expect(cut(50)).toBeUndefined();
});
