// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Camera, draw, PATIENCE, SILENT_MS } from "./camera.svelte";
import { dropOldFrames, KEEP, keep, lastFrame, SAVE_EVERY } from "./last-frames";

const HOUR = 60 * 60_000;
const key = (id: string) => `quarn.camera.${id}`;
/**
 * Writes an entry in the form in which `keep` stores one, `age` milliseconds old.
 */
const store = (id: string, age: number) =>
  localStorage.setItem(key(id), JSON.stringify({ data: `data:${id}`, at: Date.now() - age }));

const asked: string[] = [];
/** How the camera answers the next requests. */
let answer: () => Promise<Pick<Response, "status" | "blob">>;
let shot = 0;
const picture = async () => ({ status: 200, blob: async () => new Blob([`picture ${++shot}`]) });

/** Each test's printers are its own: the page remembers frames for as long as it lives. */
let printers = 0;
let id: string;

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  asked.length = 0;
  answer = picture;
  id = `p${++printers}`;
  // jsdom has no such function. The fixed address also shows when a view opened with a fresh
  // picture instead of a stored one.
  URL.createObjectURL = vi.fn(() => "blob:first");
  // Like the real one, this fetch rejects once its signal is aborted, even if the camera never
  // answers. Giving up and ending a view both depend on that.
  vi.stubGlobal("fetch", (address: string, { signal }: { signal: AbortSignal }) => {
    asked.push(address);
    const gone = new Promise<never>((_, reject) =>
      signal.addEventListener("abort", () => reject(signal.reason)),
    );
    return Promise.race([answer(), gone]);
  });
});
afterEach(() => vi.useRealTimers());

/**
 * Even with 0 ms this lets waiting promises go on, so a request that is answered at once is
 * through afterwards.
 */
const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

test("frames from before the start show for a week, and then give their storage back", () => {
  // One hour short of the limit is still young, while exactly `KEEP` is already too old.
  store("young", KEEP - HOUR);
  store("old", KEEP);
  localStorage.setItem(key("torn"), '{"data":');
  localStorage.setItem("other", "stays");
  expect(lastFrame("young")).toEqual({ picture: "data:young", at: Date.now() - KEEP + HOUR });
  expect([lastFrame("old"), lastFrame("torn"), lastFrame("none")]).toEqual(
    Array(3).fill(undefined),
  );
  dropOldFrames();
  expect(Object.keys(localStorage).sort()).toEqual(["other", key("young")]);
});

test("a frame is written at most every 30 s", async () => {
  vi.useRealTimers();
  // Only the clock is faked here: `FileReader` needs real timers to finish.
  vi.useFakeTimers({ toFake: ["Date"] });
  const written = vi.spyOn(Storage.prototype, "setItem");
  // The frames come one second apart, from 0 to 30 s. The first is written at once, and the one at
  // exactly 30 s is the next that may be, which makes two.
  for (let n = 0; n < 31; n++) {
    keep(id, new Blob([`frame ${n}`]));
    vi.setSystemTime(Date.now() + SAVE_EVERY / 30);
  }
  await vi.waitFor(() => expect(written).toHaveBeenCalledTimes(2));
  const stored = JSON.parse(localStorage.getItem(key(id)) ?? "");
  expect(atob(stored.data.split(",")[1])).toBe("frame 30");
});

test("a view goes from the kept frame to the camera's own, and ends with its last one", async () => {
  // With a stored picture in `src`, every new frame goes to `drawn`, so no object address is ever
  // made.
  store(id, HOUR);
  const camera = new Camera();
  const end = camera.follow(id, true, () => 1000);
  expect([camera.src, camera.live]).toEqual([`data:${id}`, false]);
  await wait();
  expect([camera.drawn, camera.live]).toEqual([lastFrame(id)?.picture, true]);
  await wait(3000);
  expect(asked).toEqual([0, 1, 2, 3].map((tick) => `api://quarn/camera/${id}?t=${tick}`));
  // The browser keeps pictures with addresses by the hundred.
  expect(URL.createObjectURL).not.toHaveBeenCalled();

  // A frame that comes after the end is neither shown nor kept.
  let come = () => {};
  // The fifth request hangs until `come` is called, which happens only after the view has ended.
  answer = () =>
    new Promise((done) => {
      come = () => done(picture());
    });
  await wait(1000);
  const { drawn } = camera;
  end();
  come();
  await wait(5000);
  expect([camera.drawn, lastFrame(id)?.picture, asked.length]).toEqual([drawn, drawn, 5]);

  // Following the same printer offline asks for nothing and leaves the last frame in place, but it
  // no longer counts as live.
  camera.follow(id, false, () => 1000);
  await wait(5000);
  expect([camera.drawn, camera.live, asked.length]).toEqual([drawn, false, 5]);
});

test("what comes out of sight is kept, and drawn once it is in sight", async () => {
  const camera = new Camera();
  const end = camera.follow(id, true, () => 1000);
  // The first picture, at 0 ms, becomes `src`. The second, at 1000 ms, is the first one in
  // `drawn`.
  await wait(1000);
  expect(camera.src).toBe("blob:first");
  const { drawn } = camera;
  camera.inSight = false;
  await wait(2000);
  expect(camera.drawn).toBe(drawn);
  camera.inSight = true;
  expect(camera.drawn).toBe(lastFrame(id)?.picture);
  expect(camera.drawn).not.toBe(drawn);
  end();
});

test("a camera that refuses, fails or hangs is asked again, and is not live for long", async () => {
  const camera = new Camera();
  const end = camera.follow(id, true, () => 1000);
  await wait();
  const seen = Date.now();
  answer = async () => new Response(null, { status: 404 });
  await wait(1000);
  answer = () => Promise.reject(new TypeError("Failed to fetch"));
  await wait(1000);
  answer = () => new Promise(() => {});
  // The requests start at 0, 1, 2, 3 and 19 s: the fourth hangs and is given up after 15 s, and
  // the fifth follows a second later. This stops at 19.999 s, one millisecond before the silence
  // that began with the only picture is too long.
  await wait(SILENT_MS - 2001);
  expect([asked.length, camera.live, camera.silent]).toEqual([5, true, false]);
  await wait(1);
  expect([camera.live, camera.silent, camera.seenAt]).toEqual([false, true, seen]);
  answer = picture;
  // The hanging fifth request is given up at 34 s, and the next one, at 35 s, gets a picture.
  await wait(PATIENCE);
  expect([camera.live, camera.silent]).toEqual([true, false]);
  end();
});

test("a hidden window asks its cameras for nothing", async () => {
  const camera = new Camera();
  const end = camera.follow(id, true, () => 1000);
  await wait();
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  // The round due after one second finds the window hidden, stops the silence timer and waits, so
  // a whole minute does not make the camera silent.
  await wait(60_000);
  expect([asked.length, camera.silent]).toEqual([1, false]);
  hidden.mockRestore();
  document.dispatchEvent(new Event("visibilitychange"));
  // The waiting round goes on only after this line, so nothing has changed yet. It then drops
  // `live`, as the last picture is 60 s old, and the new frame sets it again.
  expect(camera.live).toBe(true);
  await wait();
  expect([asked.length, camera.live]).toEqual([2, true]);
  end();
});

test("frames that are ready only after the next has come are drawn, and never over a newer one", async () => {
  const drawn: string[] = [];
  const ready: (() => void)[] = [];
  // Each picture is held back until the test releases it, in the order in which `draw` was called.
  vi.stubGlobal("createImageBitmap", async (name: string) => {
    await new Promise<void>((done) => ready.push(done));
    return { name, close: () => {} };
  });
  const canvas = document.createElement("canvas");
  const transferFromImageBitmap = ({ name }: { name: string }) => drawn.push(name);
  canvas.getContext = (() => ({ transferFromImageBitmap })) as never;
  const all = ["a", "b", "c"].map((name) => draw(canvas, name as never));
  // Released as a, c, b: "a" is late but nothing newer was drawn, while "b" comes after "c" and is
  // dropped.
  for (const turn of [0, 2, 1]) {
    ready[turn]?.();
    await wait();
  }
  await Promise.all(all);
  expect(drawn).toEqual(["a", "c"]);
});
