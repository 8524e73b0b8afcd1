/*
 * Checks how colors are named and drawn, and how a preset leads to its filament id.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import { CatalogColorSchema, CatalogModelSchema } from "../../protocol";
import { guess } from "../../rules/colors";
import { colorName, filamentIdOf, partColor } from "./colors";

test("colours have names", () => {
  const named = ["#808080", "#603A20", "#7D6556", "#5E43B7", "#FFC0CB", "#fff", "#010101"];
  expect(named.map(guess)).toEqual(["Gray", "Brown", "Orange", "Blue", "Pink", "", "Black"]);
  // The same color under two names, in different case, so that color alone can't settle which is
  // meant.
  const table = [
    { name: "Jade", code: "J1", filamentId: "F1", colors: ["#00AA55"] },
    { name: "Moss", code: "M1", filamentId: "F2", colors: ["#00aa55"] },
  ].map((color) => create(CatalogColorSchema, color));
  // Jade and Moss both match, so the guess is used; the filament id then leaves only Moss.
  expect(colorName(table, "#00aa55")).toBe("Green");
  expect(colorName(table, "#00aa55", "", "F2")).toBe("Moss");
  // A matching code wins even though the color differs.
  expect(colorName(table, "#000000", "J1")).toBe("Jade");
  expect([partColor("#FF00AA"), partColor("")]).toEqual(["#ff00aa", "#b4b9c0"]);
  const models = [
    create(CatalogModelSchema, {
      filaments: [{ name: "PLA Basic" }, { name: "PLA Basic @X1C", filamentId: "GFA00" }],
    }),
  ];
  // The first entry matches by name but has no id, so the search goes on to the second.
  expect(filamentIdOf(models, "PLA Basic @A1 0.4 nozzle")).toBe("GFA00");
});
