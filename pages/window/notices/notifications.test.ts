// @vitest-environment jsdom
import { create } from "@bufbuild/protobuf";
import { ConnectError } from "@connectrpc/connect";
import { beforeEach, expect, test, vi } from "vitest";
import { NotificationSchema, NotificationService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { closedLine, firstLine } from "./notices";
// Each test loads it anew, which takes long only the first time.
import "./notifications.svelte";

interface Notice {
  id: string;
  state: string;
  title?: string;
  body?: string;
  kind?: string;
}

let listed: Notice[];
let refuse: boolean;
const notify = vi.fn();
const keepNotices = vi.fn();
const track = vi.fn();

beforeEach(() => {
  // Makes the imports in `page` load the store anew, so that neither its list nor the ids already
  // told carry over from the test before.
  vi.resetModules();
  vi.clearAllMocks();
  listed = [{ id: "old", state: "open" }];
  refuse = false;
  vi.stubGlobal("quarn", { notify, keepNotices, track });
  serve((router) =>
    router.service(NotificationService, {
      listNotifications: () => ({ notifications: listed }),
      answerNotification({ id, choice, device }) {
        if (refuse) throw new ConnectError("too late");
        listed = listed.map((notice) =>
          notice.id === id ? { ...notice, state: "answered", answer: choice, device } : notice,
        );
        return {};
      },
    }),
  );
});

/** The store of a page that has just opened. */
async function page(alert: boolean) {
  const { flushSync } = await import("svelte");
  const { notifications, watchNotifications } = await import("./notifications.svelte");
  const stop = watchNotifications(alert);
  const refresh = async () => {
    await notifications.refresh();
    flushSync();
  };
  // The first list primes the teller: what it holds is remembered but not told. What a test adds
  // to `listed` after this is news.
  await refresh();
  return { notifications, refresh, stop };
}

test("the panel tells of each new notification once while it waits, and of none that was there before", async () => {
  const { refresh, stop } = await page(true);
  listed = [{ id: "new", state: "open", title: "Done", body: "\n  Lamp \nmore" }, ...listed];
  await refresh();
  expect(keepNotices).toHaveBeenLastCalledWith(["new", "old"]);
  listed = [{ id: "new", state: "answered" }];
  await refresh();
  expect(keepNotices).toHaveBeenLastCalledWith([]);
  // The id stays among those told, so opening again brings no second notification.
  listed = [{ id: "new", state: "open" }];
  await refresh();
  expect(notify.mock.calls).toEqual([["Done", "Lamp", "new"]]);
  stop();
});

test("the window shows new ones as pop-outs, unless its list is open", async () => {
  const { notifications, refresh, stop } = await page(false);
  const open = (id: string) => ({ id, state: "open", kind: id === "c" ? "update" : "ask" });
  listed = [open("a"), open("b")];
  await refresh();
  // The newest goes on top: a and b, read in this order, show as b, a.
  expect(notifications.popping.map(({ id }) => id)).toEqual(["b", "a"]);
  notifications.shown = true;
  // "c" comes while the list is open, so it counts as told and does not pop out later. "a" is no
  // longer listed: its id stays in `popped` but finds no notice.
  listed = [open("c"), open("b")];
  await refresh();
  notifications.shown = false;
  await refresh();
  expect(notifications.popping.map(({ id }) => id)).toEqual(["b"]);
  expect([notifications.open.length, notifications.waiting, notify.mock.calls]).toEqual([2, 1, []]);
  stop();
});

test("an answer shows at once, and a refused one is taken back", async () => {
  const { notifications, stop } = await page(false);
  refuse = true;
  const refused = notifications.answer("old", "keep", "popover");
  // Nothing has been awaited since the call: the list changes before the server has replied.
  expect(notifications.open).toEqual([]);
  await expect(refused).rejects.toThrow("too late");
  // The failure leaves `answer` before it gets to analytics, so nothing is tracked.
  expect([notifications.open.length, track.mock.calls]).toEqual([1, []]);
  refuse = false;
  await notifications.answer("old", "my own words", "popover");
  expect(notifications.earlier.map(({ answer }) => answer)).toEqual(["my own words"]);
  // The person's own words stay in the list but reach analytics as "other", and so does an id that
  // fits no known pattern.
  expect(track.mock.calls).toEqual([
    ["notification_answered", { about: "other", choice: "other", where: "popover" }],
  ]);
  stop();
});

test("an answer that was refused after the bell was closed is told all the same", async () => {
  const { notifications, stop } = await page(false);
  // Imported after `page`, so that it shares the store made there.
  const { answers } = await import("./answers");
  const { shownRefusal } = await import("../../kit/floating/shown-refusal.svelte");
  refuse = true;
  notifications.shown = true;
  expect(await answers.give("old", "stop")).toBe(false);
  // The bell is open and no card in the document is out of sight, so the refusal is not shown
  // elsewhere.
  expect(shownRefusal.current).toBeUndefined();
  const late = answers.give("old", "stop");
  // The bell closes while the answer is out; `give` looks at `shown` once the refusal has come.
  notifications.shown = false;
  await late;
  expect(shownRefusal.current?.text).toBe("Your answer was not taken: too late");
  stop();
});

test("words", () => {
  // Trimmed, the line has 141 characters, one over the limit of 140. The blank before the cut goes
  // too.
  expect(firstLine(`\n ${"x".repeat(138)} yz`)).toBe(`${"x".repeat(138)}…`);
  const closed = { state: "answered", answer: "stop", choices: [{ id: "keep", label: "Keep" }] };
  // No choice has the id "stop", so the id itself stands in for a label.
  expect(closedLine(create(NotificationSchema, closed))).toBe('Chose "stop"');
  const elsewhere = { ...closed, answer: "keep", answeredOn: "Attic" };
  expect(closedLine(create(NotificationSchema, elsewhere))).toBe('Chose "Keep" in Attic');
});
