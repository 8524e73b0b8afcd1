/*
 * Checks how `fileWords` joins printer, outcome and text, and that an id not among the printers
 * gives plain "prints" in place of a name.
 */
import { expect, test } from "vitest";
import { fileWords } from "./filters";

test("the file of some prints is named by the filters that found them", () => {
  const printers = [{ id: "a", name: "Alder" }];
  expect(fileWords({ printerId: "a", text: "spacer" }, "failed", printers)).toBe(
    "Alder failed spacer prints",
  );
  expect(fileWords({ printerId: "", text: "" }, "all", printers)).toBe("prints");
  expect(fileWords({ printerId: "gone", text: "" }, "done", printers)).toBe("prints done");
});
