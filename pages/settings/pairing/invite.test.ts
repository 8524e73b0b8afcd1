// @vitest-environment jsdom
import { expect, test } from "vitest";
import { PairService } from "../../../protocol";
import { serve } from "../../server/fake-server";
import { codeDigits, countdown, Invite } from "./invite.svelte";

// Only exactly six digits are split, so shorter or longer codes come back as they are.
test("a code is read in two groups, and counts down to its last second", () => {
  expect(["012345", "12345", "1234567"].map(codeDigits)).toEqual(["012 345", "12345", "1234567"]);
  expect([600_000, 61_000, 59_001, 1, 0, -5000].map(countdown)).toEqual([
    "10:00",
    "1:01",
    "1:00",
    "0:01",
    "0:00",
    "0:00",
  ]);
});

test.each([0, 11, -11])(
  "a code holds its ten minutes where clocks are %i minutes apart",
  async (apart) => {
    serve(({ service }) =>
      service(PairService, {
        makeCode(_, { responseHeader }) {
          // The service's clock runs `apart` minutes behind this one, and its code ends ten
          // minutes later by that clock.
          const now = Date.now() - apart * 60_000;
          responseHeader.set("Date", new Date(now).toUTCString());
          return { code: "012345", expiresAtMs: BigInt(now + 600_000) };
        },
      }),
    );
    const invite = new Invite();
    await invite.make();
    // The header drops milliseconds, so the corrected end can be almost a second late; 1500 ms
    // allows for that and for the time the call takes.
    const left = Number(invite.code?.expiresAtMs) - Date.now();
    expect(Math.abs(left - 600_000)).toBeLessThan(1500);
  },
);
