// @vitest-environment jsdom
import { expect, test } from "vitest";
import {
  computer,
  fileManager,
  isMac,
  quarnsComputer,
  setComputer,
  shortcut,
} from "./computer.svelte";

// Has to run before any other test sets the computer, since the facts are shared by the whole
// module and the first line expects their defaults.
test("words follow the computer, and a Mac is taken for granted until the shell answers", () => {
  expect([isMac(), shortcut("K"), fileManager()]).toEqual([true, "⌘K", "Finder"]);
  setComputer({ ...computer(), platform: "linux" });
  expect([isMac(), shortcut("["), fileManager()]).toEqual([false, "Ctrl+[", "your file manager"]);
  expect(document.documentElement.classList).toContain("platform-linux");
  setComputer({ ...computer(), platform: "win32" });
  expect(fileManager()).toBe("File Explorer");
});

test("a person at another computer is told of the one that runs quarn", () => {
  // Merges into whatever was set last, so each case names both facts that matter.
  const at = (facts: object) => {
    setComputer({ ...computer(), ...facts });
    return quarnsComputer();
  };
  // Only a computer that is set up and not hosting points elsewhere; the extra account field
  // changes nothing.
  expect([
    at({ configured: false, hosting: false }),
    at({ configured: true, hosting: true }),
    at({ configured: true, hosting: false, account: true }),
  ]).toEqual(["this computer", "this computer", "the computer that runs quarn"]);
});
