/*
 * Tests the reading of part files and the search for overhangs on shapes small enough to reckon by
 * hand. One wedge is written out as STL, OBJ and a 3MF project, so that each reader has to arrive
 * at the same size and volume. A table on one leg serves for the overhangs, upright and turned
 * over.
 */
import { strToU8, zipSync } from "fflate";
import { describe, expect, it } from "vitest";
import { overhangs, placesOf } from "./overhangs";
import { partsInZip, readPart } from "./read";
import { polygon, raised } from "./shapes";
import { joined, laid, moved, sizeOf, volumeOf } from "./soup";
import { writeStl } from "./stl";
import { readProject } from "./three-mf";

/**
 * A box with one corner at the origin, x by y on the ground and z high.
 */
const block = (x: number, y: number, z: number) =>
  raised(
    polygon([
      [0, 0],
      [x, 0],
      [x, y],
      [0, y],
    ]),
    z,
  );

/**
 * Three edges of 20, 10 and 30 meet at right angles, so the volume is 20 × 10 × 30 / 6 = 1000.
 */
const POINTS = [
  [0, 0, 0],
  [20, 0, 0],
  [0, 10, 0],
  [0, 0, 30],
] as const;
/**
 * Seen from outside, the corners of each face run counterclockwise.
 */
const FACES = [
  [0, 2, 1],
  [0, 1, 3],
  [1, 2, 3],
  [0, 3, 2],
] as const;

/**
 * The normals are all zero, so a reader has to get the shape from the vertices.
 */
const textStl = `solid wedge\n${FACES.map(
  (face) =>
    `facet normal 0 0 0\nouter loop\n${face.map((i) => `vertex ${POINTS[i].join(" ")}`).join("\n")}\nendloop\nendfacet`,
).join("\n")}\nendsolid`;

/**
 * OBJ counts points from 1, hence the i + 1. The numbers after the slashes point to textures and
 * normals that are not in the text, and must not disturb the reading.
 */
const obj = `${POINTS.map((p) => `v ${p.join(" ")}`).join("\n")}\n${FACES.map((f) => `f ${f.map((i) => `${i + 1}/1/1`).join(" ")}`).join("\n")}`;

/** The wedge in centimetres, put twice on two plates by way of a component. */
function project(): Uint8Array {
  const mesh = `<mesh><vertices>${POINTS.map(([x, y, z]) => `<vertex x="${x / 10}" y="${y / 10}" z="${z / 10}"/>`).join("")}</vertices><triangles>${FACES.map(([a, b, c]) => `<triangle v1="${a}" v2="${b}" v3="${c}"/>`).join("")}</triangles></mesh>`;
  // Each holder shifts the wedge by 5 along x, which is 5 cm in this file.
  const holder = (id: number) =>
    `<object id="${id}"><components><component objectid="1" transform="1 0 0 0 1 0 0 0 1 5 0 0"/></components></object>`;
  const plate = (name: string, id: number) =>
    `<plate><metadata key="plater_name" value="${name}"/><model_instance><metadata key="object_id" value="${id}"/></model_instance></plate>`;
  // Object 2 has a name and a part inside it named "inner", which must not be taken for the
  // object's own. Object 3 has no name here, and its item is shifted by another 30 cm.
  return zipSync({
    "3D/3dmodel.model": strToU8(
      `<model unit="centimeter"><resources><object id="1">${mesh}</object>${holder(2)}${holder(3)}</resources><build><item objectid="2"/><item objectid="3" transform="1 0 0 0 1 0 0 0 1 30 0 0"/></build></model>`,
    ),
    "Metadata/model_settings.config": strToU8(
      `<config><object id="2"><metadata key="name" value="Nuts &amp; bolts"/><part id="1"><metadata key="name" value="inner"/></part></object>${plate("Left", 2)}${plate("", 3)}</config>`,
    ),
  });
}

describe("reading part files", () => {
  // Made by the writer from the text form, so the binary case tests writing and reading together.
  const binary = writeStl(readPart("wedge.stl", strToU8(textStl)));

  it.each([
    ["text.stl", strToU8(textStl)],
    ["binary.STL", binary],
    ["wedge.obj", strToU8(obj)],
  ])("reads the same shape from %s", (name, bytes) => {
    const soup = readPart(name, bytes);
    expect(sizeOf(soup)).toEqual({ x: 20, y: 10, z: 30 });
    expect(volumeOf(soup)).toBeCloseTo(1000);
  });

  it("reads a project's plates, names, units and places", () => {
    const { plates } = readProject(project());
    expect(plates.map(({ name, objects }) => [name, objects.map((o) => o.name)])).toEqual([
      ["Left", ["Nuts & bolts"]],
      ["", ["Part 2"]],
    ]);
    const second = plates[1]?.objects[0]?.soup ?? new Float32Array();
    expect(volumeOf(second)).toBeCloseTo(1000);
    // Every third number is an x. The shifts of 30 cm and 5 cm add up to 350 mm, which shows that
    // both were applied and scaled.
    expect(Math.min(...second.filter((_, i) => i % 3 === 0))).toBeCloseTo(350);
  });

  it("finds the parts of a zip and refuses what is no part", () => {
    // The bytes are the same good STL three times, so the choice rests on the names: the twin that
    // macOS puts beside a file and the file with another ending are passed over.
    const zip = zipSync({ "a/b.stl": binary, "__MACOSX/a/._b.stl": binary, "read.me": binary });
    expect([...partsInZip(zip).keys()]).toEqual(["a/b.stl"]);
    expect(() => partsInZip(strToU8("no zip at all"))).toThrow("the zip is damaged");
    // The face names points 2 and 3, but there is just one.
    expect(() => readPart("x.obj", strToU8("v 0 0 0\nf 1 2 3"))).toThrow("the file is damaged");
    expect(() => readPart("x.step", binary)).toThrow("cannot read STEP");
  });
});

describe("overhangs", () => {
  // A table top of 40 × 20 on one leg of 10 × 20.
  const table = joined([block(10, 20, 15), moved(block(40, 20, 5), 0, 0, 15)]);

  it("finds the underside that nothing holds, and what lies under it", () => {
    // The top's underside measures 40 × 20 = 800 and the leg covers 10 × 20 = 200 of it, which
    // leaves 600 at height 15, with the ground at 0 beneath.
    const { places } = placesOf(table, overhangs(table, 30));
    expect(places).toHaveLength(1);
    expect(places[0]?.minZ).toBeCloseTo(15);
    expect(places[0]?.area).toBeCloseTo(600);
    expect(new Set(places[0]?.spots.map((spot) => spot.floor))).toEqual(new Set([0]));
  });

  it("follows the way the part lies", () => {
    const half = Math.SQRT1_2;
    // Half a turn about x puts the table top flat on the ground with the leg upward, so nothing
    // hangs over. The smallest x then has to be the 7 that was asked for, in spite of the yaw.
    const onItsHead = laid(table, { x: 1, y: 0, z: 0, w: 0 }, { x: 7, y: 9, yawDegrees: 90 });
    expect(placesOf(onItsHead, overhangs(onItsHead, 30)).places).toEqual([]);
    expect(Math.min(...onItsHead.filter((_, i) => i % 3 === 0))).toBeCloseTo(7);
    // A quarter turn about y stands the table on end, so its length of 40 becomes the height.
    const onItsSide = laid(table, { x: 0, y: half, z: 0, w: half });
    expect(sizeOf(onItsSide).z).toBeCloseTo(40);
  });
});
