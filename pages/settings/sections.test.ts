/*
 * Checks which sections follow from a computer's facts and which one opens when the kept or wanted
 * section is absent.
 */
import { expect, test } from "vitest";
import { chosenSection, sectionsOf } from "./sections";

const facts = {
  server: "",
  device: "",
  configured: true,
  hosting: true,
  platform: "linux",
  accent: "",
  version: "",
};

test("the sections a computer has, and the one that opens", () => {
  const labels = (change: object) => sectionsOf({ ...facts, ...change }).map(({ label }) => label);
  expect(labels({ configured: false })).toEqual(["Account", "This computer", "Updates", "Privacy"]);
  expect(labels({ configured: false, account: true })).toEqual([
    "Account",
    "Computers",
    "Updates",
    "Privacy",
  ]);
  // Linux has all 16 when configured; Windows lacks the Chrome extension, hence 15.
  expect([labels({}).length, labels({ platform: "win32" }).length]).toEqual([16, 15]);

  const here = sectionsOf({ ...facts, platform: "win32" });
  const signedIn = sectionsOf({ ...facts, configured: false, account: true });
  // Joining outranks the kept section only where "computer" exists; the signed-in list lacks it,
  // so "privacy" stays.
  expect([
    chosenSection(here, "stats", false),
    chosenSection(here, "stats", true),
    chosenSection(here, "extension", false),
    chosenSection(signedIn, "privacy", true),
  ]).toEqual(["stats", "computer", "account", "privacy"]);
});
