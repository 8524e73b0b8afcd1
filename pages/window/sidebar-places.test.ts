/*
 * Checks which sidebar entry is lit for a route and which key decides whether its page is rebuilt.
 */
import { expect, test } from "vitest";
import { pageKey, sectionOf } from "./sidebar-places";

/**
 * Dropping empty pieces turns "/" into no parts at all, which is what makes both functions fall
 * back to "printers".
 */
const partsOf = (path: string) => path.split("/").filter(Boolean);

test("each route's place in the sidebar, and when its page is built anew", () => {
  const routes = {
    "/": ["printers", "printers"],
    "/printers/x": ["printers", "printers/x"],
    "/library": ["library/beds", "library"],
    "/library/parts/7": ["library/parts", "library/parts/7"],
    "/history": ["history", "history"],
    "/job/7": ["history", "job/7"],
    "/uid/abc": ["history", "uid/abc"],
    "/bed/7": ["library/beds", "bed"],
    "/settings/printer-setup": ["settings", "settings/printer-setup"],
  };
  for (const [path, expected] of Object.entries(routes)) {
    expect([sectionOf(partsOf(path)), pageKey(partsOf(path))], path).toEqual(expected);
  }
});
