/*
 * Checks where a name is cut: at a spaced dash, at a colon before a space, or at 48 characters.
 */
import { expect, test } from "vitest";
import { shortName } from "./names";

test("names lose what a list does not need", () => {
  expect(shortName(" Clip – left: v2.stl")).toBe("Clip");
  // The head needs at least one character, so a leading colon cannot end it.
  expect(shortName(": odd - name")).toBe(": odd");
  expect(shortName("a-b:c")).toBe("a-b:c");
  expect(shortName("x".repeat(60))).toBe(`${"x".repeat(47)}…`);
  expect(shortName(`${"x".repeat(46)}🦊 tail`)).toBe(`${"x".repeat(46)}🦊…`);
});
