/*
 * Checks how an entry in a bed's history is worded and dated.
 */
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { BedVersionSchema } from "../../protocol";
import { versionSaid, versionWhen } from "./versions";

/**
 * Built from local parts, month 2 being March, so the expected clock time holds in whichever time
 * zone the test runs.
 */
const at = BigInt(new Date(new Date().getFullYear(), 2, 3, 16, 5).getTime());
const version = (init: MessageInitShape<typeof BedVersionSchema>) =>
  create(BedVersionSchema, { at, ...init });

test("a version says what was done, or which one it went back to", () => {
  const [first, second] = [version({ number: 7, what: "added 2 parts" }), version({ restored: 7 })];
  expect(versionSaid(first, [])).toBe("Added 2 parts");
  expect(versionSaid(second, [first])).toBe("Went back to Mar 3, 4:05 pm");
  // With version 7 absent from the list there is no date to give, so its number stands in.
  expect(versionSaid(second, [])).toBe("Went back to version 7");
  expect(versionWhen(version({ by: "Anna" }))).toBe("Mar 3, 4:05 pm · Anna");
  expect(versionWhen(first)).toBe("Mar 3, 4:05 pm · quarn");
});
