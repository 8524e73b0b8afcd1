/*
 * Checks notices against a mocked Electron Notification that records what is said, shown and
 * closed. The arrays are shared and not emptied between tests, so `made[0]` is the first test's
 * notice.
 */
import type { EventEmitter } from "node:events";
import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test, vi } from "vitest";
import { keepNotices, notify } from "./notify";
import { surroundings } from "./surroundings";

/**
 * Weak references, so that the test does not itself keep a notice alive.
 */
const made = vi.hoisted(() => [] as WeakRef<EventEmitter>[]);
const said = vi.hoisted(() => [] as string[]);
const closed = vi.hoisted(() => [] as string[]);
const openWindow = vi.hoisted(() => vi.fn());

vi.mock("./opening", () => ({ openWindow }));
vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  class Notification extends EventEmitter {
    static isSupported = () => true;
    constructor(readonly options: { title: string; body: string }) {
      super();
      said.push(options.title, options.body);
    }
    show = () => void made.push(new WeakRef(this));
    close = () => void closed.push(this.options.title);
  }
  return { Notification };
});

// The flag counts for contexts made after it, so `gc` is taken from a new one.
setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc") as () => void;

/** What happens to a notice, of which the system itself holds nothing. */
async function happens(event: string, details: object = {}) {
  made[0]?.deref()?.emit(event, details);
  // `deref` keeps its object alive until the running job ends, so the collection has to wait for a
  // later turn.
  await setImmediate();
  collectGarbage();
}

test("a notice can be clicked late, and is forgotten then", async () => {
  notify("Hooks are done", "", "hooks");
  // Had the notice been collected after timing out, the click would reach nothing and no window
  // would open.
  await happens("close", { reason: "timedOut" });
  await happens("click");
  expect(openWindow).toHaveBeenCalledWith("/notifications");
  await happens("none");
  expect(made[0]?.deref()).toBeUndefined();
});

test("what was answered elsewhere goes from the system's list, once", () => {
  notify("Is the lamp fine?", "", "lamp");
  notify("Is the vase fine?", "", "vase");
  // The second round has the same ids and must not close the lamp again; "another" belongs to no
  // notice.
  for (let told = 0; told < 2; told++) keepNotices(["vase", "another"]);
  expect(closed).toEqual(["Is the lamp fine?"]);
});

// Just the body differs by platform; the title stays plain on both.
test.each([
  ["linux", "R&amp;D &lt;b&gt; is done"],
  ["win32", "R&D <b> is done"],
] as const)("names arrive as written on %s", (platform, written) => {
  surroundings.platform = platform;
  notify("R&D", "R&D <b> is done", "r&d");
  expect(said.slice(-2)).toEqual(["R&D", written]);
});
