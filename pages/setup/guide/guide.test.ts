/*
 * Checks the way from a model name to a family, from there to the guide's parts, and the position
 * that Guide keeps among them. The last test goes through the parts of each family and compares
 * their marks with the canvas.
 */
import { expect, test } from "vitest";
import { familyOf, modelOfSerial } from "../families";
import { Guide } from "./guide.svelte";
import { partsFor } from "./guide-parts";

test("a printer's family and model are known by how they begin", () => {
  const models = [" a1 mini ", "P1S", "x1e", "H2S", "A2", ""];
  expect(models.map(familyOf)).toEqual(["a", "p1", "x1", "h2", undefined, undefined]);
  const serials = [" 00m09d492001763", "0300CA510400273", "0390", "O94", "03"];
  // "O94" begins with a letter O, not a zero, and "03" is shorter than the three characters looked
  // up.
  expect(serials.map(modelOfSerial)).toEqual(["X1C", "A1 mini", "A1", "", ""]);
});

test("it opens past what is done, unless told where", () => {
  const at = (start: ConstructorParameters<typeof Guide>[0]) => new Guide(start).at;
  // An index of 0 counts as given, so it wins over the 3 that lanOnly leads to.
  expect([at({}), at({ lanOnly: true }), at({ lanOnly: true, at: 0 })]).toEqual([0, 3, 0]);

  const guide = new Guide({ model: "unheard of", lanOnly: true, code: false });
  expect([guide.family, guide.parts.length]).toEqual(["a", 5]);
  guide.next();
  guide.next();
  // From 3 the first call reaches 4, the last index of five parts, and the second changes nothing.
  expect([guide.at, guide.last]).toEqual([4, true]);
  guide.show("a");
  expect(guide.at).toBe(4);
  guide.show("p1");
  expect([guide.at, guide.done(2), guide.done(3)]).toEqual([3, true, false]);
});

test.each(["a", "p1", "x1", "h2"] as const)("all that is ringed is on the screen, %s", (family) => {
  for (const { title, shot } of partsFor(family, true)) {
    // Negating the whole condition also catches a mark with a missing number, since comparisons
    // with undefined are false.
    const off = shot.marks.filter(
      ({ x, y, width, height }) =>
        !(x >= 0 && y >= 0 && x + width <= shot.width && y + height <= shot.height),
    );
    expect([title, shot.marks.length > 0, off]).toEqual([title, true, []]);
  }
});
