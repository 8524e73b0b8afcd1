// @vitest-environment jsdom
import { Code, ConnectError } from "@connectrpc/connect";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Slot, slotFor } from "./slot.svelte";

/** A reader whose answers the test gives, in the order in which they were asked for. */
function answers<T>() {
  // Holds one entry for each read that was started, so its length counts the reads and an index
  // picks which of them is answered.
  const asked: ((answer: T) => void)[] = [];
  return { asked, load: () => new Promise<T>((resolve) => asked.push(resolve)) };
}

/**
 * Lets waiting promises go on without moving the clock, so no retry falls due.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 });
});
afterEach(() => {
  vi.useRealTimers();
});

test("requests during a read make one more read, with the latest reader", async () => {
  const slot = new Slot<string>();
  const first = answers<string>();
  const last = answers<string>();
  const done = vi.fn();
  // The first request starts a read; the other three only ask for one more and leave the last
  // reader in place. All four share one promise, which settles when that second read has ended.
  for (const { load } of [first, first, first, last]) void slot.request(load).then(done);
  first.asked[0]?.("old");
  await settled();
  expect([slot.data, done.mock.calls.length]).toEqual(["old", 0]);
  last.asked[0]?.("new");
  await settled();
  expect([slot.data, done.mock.calls.length]).toEqual(["new", 4]);
  expect([first.asked.length, last.asked.length]).toEqual([1, 1]);
});

test("a read that began before the server took a change does not undo it", async () => {
  const slot = new Slot<string[]>();
  const { asked, load } = answers<string[]>();
  void slot.request(load);
  asked[0]?.(["a"]);
  await settled();
  // This read is out before the change is made, so its answer cannot be taken to hold the change.
  void slot.request(load);
  const change = slot.change(
    (list) => [...list, "b"],
    async () => {},
  );
  expect(slot.data).toEqual(["a", "b"]);
  await settled();
  // The late answer lacks "b", yet the change stays laid over it. The third read, which the change
  // asked for, began afterwards.
  asked[1]?.(["a"]);
  await settled();
  expect(slot.data).toEqual(["a", "b"]);
  // Here the server's list holds "b" itself. Were the change still laid over it, "b" would stand
  // there twice.
  asked[2]?.(["a", "b", "c"]);
  await change;
  expect(slot.data).toEqual(["a", "b", "c"]);
});

test("a refused change is taken back, passed on, and the slot is read again", async () => {
  const slot = new Slot<string>();
  const load = vi.fn(async () => "a");
  await slot.request(load);
  const refusal = slot.change(
    () => "b",
    async () => {
      throw new Error("not now");
    },
  );
  // The change shows before `send` has been heard of, for nothing was awaited yet.
  expect(slot.data).toBe("b");
  await expect(refusal).rejects.toThrow("not now");
  expect(slot.data).toBe("a");
  // The second read is the one that the refusal started.
  expect(load).toHaveBeenCalledTimes(2);
});

test("a change of what was never read ends once it is taken", async () => {
  const slot = new Slot<string>();
  await slot.change(
    () => "b",
    async () => {},
  );
  // No reader was ever given, so the change asked for no read but ended by itself. Otherwise "b"
  // would cover this answer.
  slot.said = "a";
  expect(slot.data).toBe("a");
});

test("a failed read keeps what is shown and says what went wrong", async () => {
  const slot = new Slot<string>();
  // It throws before there is a promise, which the slot must catch like a rejected read: `request`
  // never fails.
  const fail = (error: unknown) =>
    slot.request(() => {
      throw error;
    });
  await slot.request(async () => "a");
  // The clock moves on so that `at` can show that a failure leaves the time of the last success,
  // 1000.
  vi.setSystemTime(5000);
  await fail(new ConnectError("no such bed", Code.NotFound));
  expect(slot).toMatchObject({
    data: "a",
    at: 1000,
    problem: "Couldn't refresh",
    detail: "no such bed",
    missing: true,
  });
  await fail(new ConnectError("gone", Code.Unavailable));
  // `missing` speaks of the latest failure only, so another error takes it back.
  expect(slot).toMatchObject({ problem: "Can't reach quarn", missing: false });
  await fail(ConnectError.from(new TypeError("Failed to fetch")));
  expect(slot.problem).toBe("Can't reach quarn");
  await slot.request(async () => "b");
  expect(slot).toMatchObject({ data: "b", at: 5000, problem: "", detail: "" });
});

test.each([
  ["is tried again", Code.Internal, false, 2],
  ["that would be refused again is not", Code.PermissionDenied, false, 1],
  ["that somebody counts is not", Code.Internal, true, 1],
])("a failed read %s", async (_, code, isCounted, times) => {
  const slot = new Slot<string>();
  slot.isCounted = isCounted;
  const load = vi.fn(async () => "a").mockRejectedValueOnce(new ConnectError("no", code));
  await slot.request(load);
  // Five minutes are far beyond the first wait of 5 s. The retry succeeds, so two reads is the end
  // of it.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(load).toHaveBeenCalledTimes(times);
});

test("a copy shows until an answer comes, and never in its place", async () => {
  const slot = new Slot<string>();
  const read = vi.fn(async () => "copy");
  expect(slot.restored(read, 7)).toBe(true);
  // Neither `known` nor `copied` looks into the copy, so it has not been read yet.
  expect([slot.known, slot.copied, read.mock.calls.length]).toEqual([undefined, 7, 0]);
  // Looking at `data` starts reading the copy, which shows a little later. `at` stays 0, as no
  // read from the server has succeeded.
  await vi.waitFor(() => expect([slot.data, slot.at]).toEqual(["copy", 0]));
  await slot.request(async () => "answer");
  expect(slot.restored(read, 7)).toBe(false);
  expect([slot.data, slot.copied]).toEqual(["answer", 0]);
});

test("a slot that somebody uses is never dropped", () => {
  const used = slotFor("used");
  // A shared slot starts with no users, unlike one made directly, which starts with one.
  used.users++;
  const unused = slotFor("unused");
  // With the two above, `other/147` fills the 150 places. `other/148` is one too many: "used" is
  // the oldest but has a user, so "unused" goes.
  for (let i = 0; i < 150; i++) slotFor(`other/${i}`);
  expect(slotFor("used")).toBe(used);
  expect(slotFor("unused")).not.toBe(unused);
});
