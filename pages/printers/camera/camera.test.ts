// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Camera, PATIENCE } from "./camera.svelte";
import { dropOldFrames, KEEP, keep, lastFrame, SAVE_EVERY } from "./last-frames";

const HOUR = 60 * 60_000;
const key = (id: string) => `quarn.camera.${id}`;
const store = (id: string, age: number) =>
  localStorage.setItem(key(id), JSON.stringify({ data: `data:${id}`, at: Date.now() - age }));

let made = 0;
const alive = new Set<string>();
const asked: string[] = [];
/** How the camera answers the next requests. */
let answer: () => Promise<Pick<Response, "status" | "blob">>;
const picture = async () => ({ status: 200, blob: async () => new Blob(["a picture"]) });

/** Each test's printers are its own: the page remembers frames for as long as it lives. */
let printers = 0;
let id: string;

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  alive.clear();
  asked.length = 0;
  answer = picture;
  id = `p${++printers}`;
  vi.spyOn(URL, "createObjectURL").mockImplementation(() => {
    const url = `blob:${++made}`;
    alive.add(url);
    return url;
  });
  vi.spyOn(URL, "revokeObjectURL").mockImplementation((url) => void alive.delete(url));
  HTMLImageElement.prototype.decode = async () => {};
  vi.stubGlobal("fetch", (address: string, { signal }: { signal: AbortSignal }) => {
    asked.push(address);
    const gone = new Promise<never>((_, reject) =>
      signal.addEventListener("abort", () => reject(signal.reason)),
    );
    return Promise.race([answer(), gone]);
  });
});
afterEach(() => vi.useRealTimers());

const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

test("frames from before the start show for a week, and then give their storage back", () => {
  store("young", KEEP - HOUR);
  store("old", KEEP);
  localStorage.setItem(key("torn"), '{"data":');
  localStorage.setItem("other", "stays");
  expect(lastFrame("young")).toEqual({ url: "data:young", at: Date.now() - KEEP + HOUR });
  expect([lastFrame("old"), lastFrame("torn"), lastFrame("none")]).toEqual(
    Array(3).fill(undefined),
  );
  dropOldFrames();
  expect(Object.keys(localStorage).sort()).toEqual(["other", key("young")]);
});

test("a frame is written at most every 30 s, and the one it replaces is released", async () => {
  vi.useRealTimers();
  vi.useFakeTimers({ toFake: ["Date"] });
  const written = vi.spyOn(Storage.prototype, "setItem");
  const frames = Array.from({ length: 31 }, (_, n) => `blob:frame-${n}`);
  for (const url of frames) {
    alive.add(url);
    keep(id, url, new Blob([url]));
    vi.setSystemTime(Date.now() + SAVE_EVERY / 30);
  }
  expect([...alive]).toEqual([frames.at(-1)]);
  await vi.waitFor(() => expect(written).toHaveBeenCalledTimes(2));
  const stored = JSON.parse(localStorage.getItem(key(id)) ?? "");
  expect(atob(stored.data.split(",")[1])).toBe(frames.at(-1));
});

test("a view goes from the kept frame to the camera's own, and ends with its last one", async () => {
  store(id, HOUR);
  const camera = new Camera();
  const end = camera.follow(id, true, () => 1000);
  expect([camera.src, camera.live]).toEqual([`data:${id}`, false]);
  await wait();
  expect([camera.src, camera.live]).toEqual([[...alive][0], true]);
  await wait(3000);
  expect(asked).toEqual([0, 1, 2, 3].map((tick) => `api://quarn/camera/${id}?t=${tick}`));
  expect([...alive]).toEqual([camera.src]);

  // A frame that comes after the end is neither shown nor kept.
  let come = () => {};
  HTMLImageElement.prototype.decode = () => new Promise((done) => (come = done));
  await wait(1000);
  const { src } = camera;
  end();
  come();
  await wait(5000);
  expect([camera.src, [...alive], asked.length]).toEqual([src, [src], 5]);
  expect(lastFrame(id)?.url).toBe(src);

  camera.follow(id, false, () => 1000);
  await wait(5000);
  expect([camera.src, camera.live, asked.length]).toEqual([src, false, 5]);
});

test("what comes out of sight is kept, and drawn once it is in sight", async () => {
  const camera = new Camera();
  const end = camera.follow(id, true, () => 1000);
  await wait();
  const first = camera.drawn;
  camera.inSight = false;
  await wait(2000);
  expect(camera.drawn).toBe(first);
  camera.inSight = true;
  expect([camera.drawn, lastFrame(id)?.url]).toEqual([[...alive][0], [...alive][0]]);
  end();
});

test("a camera that refuses, fails or never answers is asked again", async () => {
  const camera = new Camera();
  answer = async () => new Response(null, { status: 404 });
  const end = camera.follow(id, true, () => 1000);
  await wait();
  answer = () => Promise.reject(new TypeError("Failed to fetch"));
  await wait(1000);
  expect(camera.tries).toBe(2);
  answer = () => new Promise(() => {});
  await wait(1000 + PATIENCE - 1);
  expect(camera.tries).toBe(2);
  answer = picture;
  await wait(1);
  expect([camera.tries, camera.live]).toEqual([3, false]);
  await wait(1000);
  expect([camera.tries, camera.live]).toEqual([0, true]);
  answer = () => Promise.reject(new TypeError("Failed to fetch"));
  await wait(8000);
  expect([camera.live, camera.silent]).toEqual([true, false]);
  await wait(1000);
  expect([camera.live, camera.silent]).toEqual([false, true]);
  answer = picture;
  await wait(1000);
  expect([camera.live, camera.silent]).toEqual([true, false]);
  end();
});
