/*
 * Checks which edges of a mesh become crease lines, when those lines appear on a part, and what
 * colour they get. The edges are compared as sorted text, so neither the order of the lines nor
 * their direction matters. Fake timers stand in for the moment between drawing a part and drawing
 * its lines.
 */
import { Color, EdgesGeometry, Mesh, MeshStandardMaterial, TorusKnotGeometry } from "three";
import { expect, test, vi } from "vitest";
import { creasesOf } from "../../geometry/crease-lines";
import { geometryIn } from "../../geometry/part-mesh";
import { block, stlOf } from "../../geometry/test-stl";
import { Creases, creaseColor } from "./creases";

/** Each line's ends, whichever comes first. */
function linesOf(at: ArrayLike<number>): string[] {
  const ends = Array.from({ length: at.length / 3 }, (_, i) =>
    [at[3 * i], at[3 * i + 1], at[3 * i + 2]].map((value) => value?.toFixed(3)).join(),
  );
  // Points come in pairs: each even one is joined with the one after it, and the odd ones are
  // skipped.
  return ends.flatMap((end, i) => (i % 2 ? [] : [[end, ends[i + 1]].sort().join(" – ")])).sort();
}

test("creases are the edges of a block, open ends, and what the 3D library finds", () => {
  const all = block([0, 0, 0], [10, 20, 30]);
  const whole = geometryIn(stlOf(all));
  const open = geometryIn(stlOf(all.slice(2)));
  // The same mesh gives the very same lines, which is why `Creases` disposes of its material but
  // not of them.
  expect(creasesOf(whole)).toBe(creasesOf(whole));
  expect([whole, open].map((mesh) => creasesOf(mesh).getAttribute("position").count)).toEqual([
    24, 24,
  ]);
  // A coarse knot has both soft and sharp edges.
  const knot = new TorusKnotGeometry(60, 18, 40, 9).toNonIndexed();
  // Without an index no triangles share a vertex, so each gets its own flat normal.
  knot.computeVertexNormals();
  const found = linesOf(creasesOf(knot).getAttribute("position").array);
  expect(found.length).toBeGreaterThan(100);
  expect(found).toEqual(linesOf(new EdgesGeometry(knot, 30).getAttribute("position").array));
});

test("lines wait until their part was drawn, unless it is marked", () => {
  vi.useFakeTimers();
  const mesh = new Mesh(geometryIn(stlOf(block([0, 0, 0], [1, 1, 1]))));
  // `creases` is declared only on the next line; that works because this runs from a timer, never
  // during construction.
  const again = vi.fn(() => creases.show(undefined, true));
  const creases = new Creases(mesh, new MeshStandardMaterial({ color: "white" }), again);
  const shown = () => mesh.children.filter(({ visible }) => visible).length;

  creases.show(undefined, false);
  vi.runAllTimers();
  expect([shown(), again.mock.calls.length]).toEqual([0, 0]);
  creases.show("red", false);
  expect(shown()).toBe(1);
  creases.show(undefined, true);
  expect(shown()).toBe(0);
  vi.runAllTimers();
  expect(shown()).toBe(1);

  // Lines of the old mesh are hidden and a new wait begins, but `dispose` comes before its timer,
  // which then returns without calling `again`: the count stays at 1.
  mesh.geometry = geometryIn(stlOf(block([0, 0, 0], [2, 2, 2])));
  creases.reset();
  creases.show(undefined, true);
  expect(shown()).toBe(0);
  creases.dispose();
  vi.runAllTimers();
  expect([mesh.children, again.mock.calls.length]).toEqual([[], 1]);
  vi.useRealTimers();
});

test("lines stand out from dark parts and light ones", () => {
  const look = (part: string) => {
    const { color, opacity } = creaseColor(new Color(part));
    return `${color.getHexString()} ${opacity}`;
  };
  // The last two greys lie on either side of the limit of 0.12, at a luminance of about 0.1195 and
  // 0.1221.
  expect(["#000000", "#ffffff", "rgb(97,97,97)", "rgb(98,98,98)"].map(look)).toEqual([
    "b1b6bc 0.7",
    "a0a0a0 0.5",
    expect.stringMatching(/0.7$/),
    expect.stringMatching(/0.5$/),
  ]);
});
