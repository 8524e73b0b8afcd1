/*
 * Checks which notifications `expireOld` closes, with ages just on either side of each limit, and
 * the order in which `listed` then gives them.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { testQuarn } from "../test-quarn";
import { expireOld, listed, notify } from "./notifications";

const HOUR = 3_600_000;

test("questions that nobody answers expire, and news closes by itself once it was seen or is old", async () => {
  // Time stands still for dates, while real timers go on working for the server.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { quarn } = await testQuarn();
  const at = (hours: number) => BigInt(Date.now() - hours * HOUR);
  const choices = [{ id: "keep", label: "Keep printing" }];
  notify(quarn, { id: "asked", createdAt: at(25), choices });
  notify(quarn, { id: "asked late", createdAt: at(23), choices });
  // Seen 25 hours ago is past the 24 that news stays; the next, seen an hour ago, stays open
  // though made at the same time.
  notify(quarn, { id: "seen", createdAt: at(30), seenAt: at(25) });
  notify(quarn, { id: "seen late", createdAt: at(30), seenAt: at(1) });
  // One hour more than the 168 of seven days.
  notify(quarn, { id: "old", createdAt: at(169) });
  notify(quarn, { id: "answered", state: "answered", createdAt: at(2), closedAt: at(1) });
  notify(quarn, { id: "news" });
  expireOld(quarn);
  // What waits for an answer first, and of the others the newest.
  expect(listed(quarn).map(({ id, state }) => `${id}: ${state}`)).toEqual([
    "asked late: open",
    "news: open",
    "seen late: open",
    "asked: expired",
    "seen: withdrawn",
    "old: withdrawn",
    "answered: answered",
  ]);
});
