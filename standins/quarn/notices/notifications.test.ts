/*
 * Gives `expireOld` five notifications of chosen ages and compares the states they end in.
 */
import { expect, test } from "vitest";
import { testQuarn } from "../test-quarn";
import { expireOld, notify } from "./notifications";

const HOUR = 3_600_000;

test("questions that nobody answers expire, and news closes by itself once it was seen or is old", async () => {
  const { quarn } = await testQuarn();
  const at = (hours: number) => BigInt(Date.now() - hours * HOUR);
  const choices = [{ id: "keep", label: "Keep printing" }];
  // These two have choices and lie an hour either side of a day.
  notify(quarn, { id: "asked", createdAt: at(25), choices });
  notify(quarn, { id: "asked late", createdAt: at(23), choices });
  // Both are equally old, so the time since they were seen makes the difference.
  notify(quarn, { id: "seen", createdAt: at(30), seenAt: at(25) });
  notify(quarn, { id: "seen late", createdAt: at(30), seenAt: at(1) });
  // One hour past seven days, and not seen.
  notify(quarn, { id: "old", createdAt: at(169) });
  expireOld(quarn);
  expect(quarn.notifications.list().map(({ id, state }) => `${id}: ${state}`)).toEqual([
    "asked: expired",
    "asked late: open",
    "seen: withdrawn",
    "seen late: open",
    "old: withdrawn",
  ]);
});
