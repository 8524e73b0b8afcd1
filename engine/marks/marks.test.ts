/*
 * Runs the placing of marks on small solids that are built in memory, written as STL and taken
 * into one shared store before the tests start. Each test makes a fresh item that names one of
 * these solids, asks for its marks or presses a face, and compares the resulting place, size and
 * problem with the solid's known measures. The expected numbers follow from the shapes below, so
 * changing a shape's size shifts what the tests may demand.
 */
import { expect, test } from "vitest";
import { disc, pierced, polygon, raised, rounded } from "../../quarn/mesh/shapes";
import { joined, moved } from "../../quarn/mesh/soup";
import { writeStl } from "../../quarn/mesh/stl";
import { Meshes } from "../meshes";
import type { EngineItem, EngineMark } from "../records";
import { Refusal } from "../refusal";
import { markOnFace, marks } from "./marks";

const meshes = new Meshes();
const base = polygon([
  [0, 0],
  [60, 0],
  [60, 20],
  [0, 20],
]);
meshes.take("block", writeStl(raised(base, 30)));
meshes.take("holed", writeStl(raised(pierced(base, disc(30, 10, 3)), 4)));
// As many files have it: two solids, one pushed into the other.
const post = moved(raised(rounded(22, 2, 16, 16, 2), 20), 0, 0, 2);
// The base's top at z = 4 runs on beneath the post, so its triangles alone would make x = 22 to 38
// look free.
meshes.take("post", writeStl(joined([raised(base, 4), post])));
meshes.take("coin", writeStl(raised(disc(0, 0, 20), 4)));
meshes.take("small", writeStl(raised(rounded(0, 0, 14, 14, 1), 8)));
meshes.take("cube", writeStl(raised(rounded(0, 0, 20, 20, 0.01), 20)));

/**
 * The item's id is also its mesh's name, which lets `marksOf` find the answer by it.
 */
const item = (mesh: string, marks: Partial<EngineItem["marks"]> = {}): EngineItem => ({
  ...{ id: mesh, part: mesh, mesh, name: "" },
  marks: { engrave: true, uid: "k7m2p", text: "", choice: 0, depth: 0, textMarks: [], ...marks },
});
const marksOf = (one: EngineItem) => marks({ items: [one] }, meshes).marks[one.id] as EngineMark[];
/** Of a mark on a face that looks to the front or up: from where to where it goes on the part. */
const reach = ({ place, width = 0, height = 0 }: EngineMark) => {
  // Holds only for text that runs along X, since the width is added to X alone. A mark without a
  // place counts as a point at zero.
  const { X = 0, Y = 0, Z = 0 } = place?.Origin ?? {};
  const up = place?.Normal.Z ? Y : Z;
  return { x0: X, x1: X + width, y0: up, y1: up + height };
};

test("the id and what stands under it are one mark, straight in the middle of the largest face", () => {
  const version = { text: "V2", apart: false };
  const codes = { text: "A17", apart: true };
  const [id, line, ...others] = marksOf(item("block", { text: "Left", version, codes }));
  expect(others).toEqual([]);
  expect(id).toMatchObject({ id: "", uid: true, text: "K7M2P\nLeft\nV2", face: "front" });
  // Three lines: one height of capitals and two steps of 1.7 of it, so 3.5 × 4.4 = 15.4 mm.
  expect(id?.height).toBeCloseTo(3.5 * (1 + 2 * 1.7));
  expect(id?.place).toMatchObject({ U: { X: 1, Y: 0, Z: 0 }, Normal: { Y: -1 }, CapHeight: 3.5 });
  const { x0, x1, y0, y1 } = reach(id as EngineMark);
  // Both ends added give twice the middle: 60 and 30 stand for (30, 15) on a face of 60 by 30 mm.
  expect([x0 + x1, y0 + y1].map(Math.round)).toEqual([60, 30]);
  // On its own, and clear of the other.
  expect(line).toMatchObject({ id: "codes", uid: false, text: "A17", face: "front" });
  const own = reach(line as EngineMark);
  expect(own.y0 > y1 + 1 || own.y1 < y0 - 1 || own.x0 > x1 + 1 || own.x1 < x0 - 1).toBe(true);
});

test("a mark keeps off holes, also where a person put it on one, and says so when no face has room", () => {
  const [id] = marksOf(item("holed")) as [EngineMark];
  const isOffHole = (mark: EngineMark) => {
    const { x0, x1, y0, y1 } = reach(mark);
    // Measured against the square around the hole, 30 ± 3 by 10 ± 3, which is stricter than the
    // circle.
    return x1 < 27 || x0 > 33 || y1 < 7 || y0 > 13;
  };
  expect(isOffHole(id)).toBe(true);

  const onHole = { ...id.place, Origin: { X: 25, Y: 8, Z: 4 } } as EngineMark["place"];
  const [beside] = marksOf(item("holed", { place: onHole })) as [EngineMark];
  expect([beside.problem, isOffHole(beside)]).toEqual([undefined, true]);
  // No triangle lies in the plane z = 9, so there is no face to look for room on and the mark is
  // left where it was, with a problem.
  const inAir = { ...id.place, Origin: { X: 25, Y: 8, Z: 9 } } as EngineMark["place"];
  const [kept] = marksOf(item("holed", { place: inAir }));
  expect(kept).toMatchObject({ place: inAir, problem: expect.stringMatching(/^It does not lie/) });

  const [none] = marksOf(item("small"));
  expect(none?.place).toBeUndefined();
  expect(none?.problem).toMatch(/^No flat face has room/);
});

// The face is 20 mm wide, which is 80 cells of 0.25 mm. The narrower id needs all 80, so one spare
// cell for the rim would already turn it away.
test("an id has room wherever a person could put it", () => {
  // With their margins they are 19.8 and 20.1 mm wide.
  expect(marksOf(item("cube", { uid: "a2b3c" }))[0]?.place).toBeDefined();
  expect(marksOf(item("cube", { uid: "a2bcd" }))[0]?.place).toBeUndefined();
});

test("a pressed face takes the mark as near as it can and as small as it must", () => {
  const press = (mesh: string, x: number, z: number) =>
    markOnFace(
      {
        items: [item(mesh)],
        mark: "",
        point: { X: x, Y: 5, Z: z },
        normal: { X: 0, Y: 0, Z: 1 },
      },
      meshes,
    ).place;
  expect(press("holed", 58, 4)).toMatchObject({ CapHeight: 3.5, Normal: { Z: 1 } });
  // The hole ends at x = 33 and the plate at 60, so the mark stays on the pressed side.
  expect(press("holed", 58, 4).Origin.X).toBeGreaterThan(38);
  expect(press("post", 25, 4).Origin.X).toBeLessThan(22 - 4);
  expect(press("small", 7, 8).CapHeight).toBeLessThan(3);
  // z = 2 is halfway through the plate, where no face looks up.
  expect(() => press("holed", 58, 2)).toThrow(Refusal);
});

test("a text that nobody has put anywhere is cut whole, in the middle and smaller if need be", () => {
  // With the id switched off, the text is the first mark in the list.
  const texts = (text: string) =>
    marksOf(item("holed", { engrave: false, textMarks: [{ id: "a", text }] }))[0] as EngineMark;
  for (const [words, cap] of [
    ["Anna", 3.5],
    ["Happy birthday, Grandmother", 2.5],
  ] as const) {
    const text = texts(words);
    expect([text.problem, text.place?.CapHeight]).toEqual([undefined, cap]);
  }
  // Smaller beside the id, before it goes to the other side where nobody sees it.
  const textMarks = [{ id: "a", text: "Anna & Grandmother" }];
  // The id is laid first and the text has to fit beside it: 2.25 is five steps of 0.25 below 3.5.
  const [, beside] = marksOf(item("coin", { textMarks }));
  expect(beside).toMatchObject({ face: "top", place: { CapHeight: 2.25 } });
  const long = texts("Happy birthday, dear Grandmother in Oslo");
  expect([long.place, long.problem]).toEqual([undefined, expect.stringMatching(/even 2 mm high/)]);
});

test("a mark that was put somewhere stays there, or as near as it is cut whole with other words", () => {
  const put = { Origin: { X: 44, Y: 3, Z: 30 }, U: { X: 1, Y: 0, Z: 0 } };
  const place = { ...put, Normal: { X: 0, Y: 0, Z: 1 }, CapHeight: 4 };
  const id = (uid: string) => marksOf(item("block", { uid, place }))[0] as EngineMark;
  expect(id("il1").place).toEqual(place);
  const wide = id("wmwm");
  expect(wide).toMatchObject({ problem: undefined, place: { CapHeight: 4, Normal: { Z: 1 } } });
  expect(reach(wide).x1).toBeLessThan(60 - 1.5);
  // With the line before, this keeps the right end between 57.5 and 58.5: clear of the edge at 60,
  // yet no further in than it must be.
  expect(reach(wide).x1).toBeGreaterThan(60 - 2.5);
  const text = { id: "a", text: "Left", place };
  // Both ask for the same place. The id comes first and keeps it, so the text has to move aside.
  const [own, other] = marksOf(item("block", { uid: "il1", place, textMarks: [text] }));
  expect([own?.place, other?.problem]).toEqual([place, undefined]);
  expect(other?.place).not.toEqual(place);
});
