/*
 * Checks with a table of trays and wishes when a tray counts as holding a colour, by code or by
 * shade.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { TraySchema } from "../protocol";
import { trayHolds } from "./trays";

test("a tray holds a colour by its maker's code where both have one, else by its shade", () => {
  const red = create(TraySchema, { color: "#C12E1F", colorCode: "10200" });
  // This tray has no code, so its shade decides: 0x40 is 64 steps of red from black, just near
  // enough, while the #410000 below is 65 away and too far.
  const unread = create(TraySchema, { color: "#400000" });
  // A wish for neither colour nor code is met by the red tray, an equal code outweighs a white
  // shade, and a tray without a colour does not even hold black.
  const cases: [held: boolean, tray: typeof red, color: string, code: string][] = [
    [true, red, "", ""],
    [true, red, "#FFFFFF", "10200"],
    [false, red, "#B15533", "11203"],
    [true, red, "#B15533", ""],
    [true, unread, "#000000", "10101"],
    [false, create(TraySchema, { color: "#410000" }), "#000000", "10101"],
    [false, create(TraySchema), "#000000", ""],
  ];
  for (const [held, tray, color, code] of cases)
    expect(trayHolds(tray, color, code), `${color} ${code}`).toBe(held);
});
