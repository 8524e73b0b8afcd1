/*
 * Checks the line, the update's look and the online state worked out for a computer, using records
 * from `create`, which fills in the fields left out.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { ClientKind, ClientSchema, ClientUpdateState } from "../../../protocol";
import { aboutClient, isOnline, updateLook } from "./client-words";

test("a computer tells of itself, or of its update that failed", () => {
  const desktop = { kind: ClientKind.DESKTOP, platform: "darwin", version: "1.2.0" };
  const update = { state: ClientUpdateState.FAILED, error: "The disk is full" };
  const [well, broken, headless] = [
    desktop,
    { ...desktop, update },
    { platform: "linux", version: "1.1.0" },
  ].map((one) => create(ClientSchema, one));
  if (!well || !broken || !headless) throw new Error();
  expect([well, broken, headless].map(aboutClient)).toEqual([
    "Desktop · darwin · 1.2.0",
    "Update failed: The disk is full",
    "Headless · linux · 1.1.0",
  ]);
  // Without an update there is no look at all, rather than a neutral one.
  expect([updateLook(well), updateLook(broken)?.tone]).toEqual([undefined, "red"]);

  const seen = create(ClientSchema, { lastSeenAt: 1_000_000n });
  // Last seen at 1,000,000: after 59,000 ms it still counts as online, after exactly 60,000 ms no
  // longer.
  expect([isOnline(seen, 1_059_000), isOnline(seen, 1_060_000)]).toEqual([true, false]);
});
