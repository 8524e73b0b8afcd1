/*
 * Writes one small wedge in several file formats, reads it back and expects the same size, volume
 * and inside, so that a slip in units, axes or corner order shows up as a wrong number. The
 * helpers before the tests turn the shared POINTS and FACES into file contents; the tests then
 * rename, cut or spoil these to reach the refusals. The overhang tests build a table from blocks
 * instead, and go from its hanging triangles to the places they form.
 */
import { strToU8, zipSync } from "fflate";
import { describe, expect, it } from "vitest";
import { overhangs, placesOf } from "./overhangs";
import { partsInZip, readPart } from "./read";
import { polygon, raised } from "./shapes";
import { boundsOf, isInside, joined, laid, moved, sizeOf, volumeOf } from "./soup";
import { readStl, writeStl } from "./stl";
import { FACES, POINTS, projectOf, testProject } from "./test-project";
import { readProject, wholeOf } from "./three-mf";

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

const textStl = `solid wedge\n${FACES.map(
  (face) =>
    `facet normal 0 0 0\nouter loop\n${face.map((i) => `vertex ${POINTS[i].join(" ")}`).join("\n")}\nendloop\nendfacet`,
).join("\n")}\nendsolid`;

/**
 * OBJ counts points from 1, hence i + 1. The "/1/1" after it stands for texture and normal, which
 * readObj drops because parseInt stops at the slash.
 */
const objOf = (faces: readonly (readonly number[])[]) =>
  `${POINTS.map((p) => `v ${p.join(" ")}`).join("\n")}\n${faces.map((f) => `f ${f.map((i) => `${i + 1}/1/1`).join(" ")}`).join("\n")}`;

/**
 * The unit is the inch, so each coordinate is divided by 25.4 and must come back in millimetres.
 */
const amf = `<amf unit="inch"><object id="0"><mesh><vertices>${POINTS.map((point) => `<vertex><coordinates>${["x", "y", "z"].map((axis, i) => `<${axis}>${(point[i] ?? 0) / 25.4}</${axis}>`).join("")}</coordinates></vertex>`).join("")}</vertices><volume>${FACES.map(([a, b, c]) => `<triangle><v1>${a}</v1><v2>${b}</v2><v3>${c}</v3></triangle>`).join("")}</volume></mesh></object></amf>`;

/** In metres, with y up. */
function gltf(): Uint8Array {
  const corners = FACES.flatMap((face) => face.map((i) => POINTS[i]));
  // Turns the part from z up to y up: (x, y, z) becomes (x, z, -y), so the height of 30 lands on
  // the second axis.
  const floats = Float32Array.from(corners.flatMap(([x, y, z]) => [x, z, -y]));
  const bytes = Buffer.from(floats.map((mm) => mm / 1000).buffer);
  const byteLength = bytes.length;
  const uri = `data:application/octet-stream;base64,${bytes.toString("base64")}`;
  const file = {
    asset: { version: "2.0" },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
    accessors: [
      {
        ...{ bufferView: 0, componentType: 5126, count: corners.length, type: "VEC3" },
        ...{ min: [0, 0, -0.01], max: [0.02, 0.03, 0] },
      },
    ],
    bufferViews: [{ buffer: 0, byteLength }],
    buffers: [{ uri, byteLength }],
  };
  return strToU8(JSON.stringify(file));
}

/** In centimetres, with y up; a camera and a picture on the part come along. */
const fbx = `; FBX 7.4.0 project file
FBXHeaderExtension:  {
	FBXVersion: 7400
}
Objects:  {
	Geometry: 1, "Geometry::", "Mesh" {
		Vertices: *12 {
			a: ${POINTS.flatMap(([x, y, z]) => [x / 10, z / 10, -y / 10]).join()}
		}
		PolygonVertexIndex: *12 {
			a: ${FACES.flatMap(([a, b, c]) => [a, b, -1 - c]).join()}
		}
	}
	Model: 2, "Model::Wedge", "Mesh" {
	}
	Model: 3, "Model::Camera", "Camera" {
	}
	NodeAttribute: 4, "NodeAttribute::", "Camera" {
	}
	Material: 5, "Material::", "" {
		ShadingModel: "phong"
	}
	Texture: 6, "Texture::", "" {
		FileName: "wood.png"
	}
	Video: 7, "Video::", "Clip" {
		RelativeFilename: "wood.png"
	}
}
Connections:  {
	C: "OO",2,0
	C: "OO",1,2
	C: "OO",3,0
	C: "OO",4,3
	C: "OO",5,2
	C: "OP",6,5, "DiffuseColor"
	C: "OO",7,6
}
`;

describe("reading part files", () => {
  const binary = writeStl(readStl(strToU8(textStl)));
  const miscounted = binary.slice();
  // Byte 80 is the lowest of the triangle count, stored with its low byte first. Four triangles
  // become none, though their data is still there, so the count alone can't be relied on.
  miscounted[80] = 0;
  const named = binary.slice();
  // Text STLs begin with "solid" too. This overwrites only the start of the 80 bytes of header, so
  // the file stays binary and its first word can't settle which kind it is.
  named.set(strToU8("solid of some program"));
  const longer = new Uint8Array([...named, ...strToU8("written after it")]);

  it.each([
    ["text.stl", strToU8(textStl)],
    ["capitals.stl", strToU8(textStl.toUpperCase())],
    ["binary.STL", binary],
    ["miscounted.stl", miscounted],
    ["longer.stl", longer],
    ["wedge.obj", strToU8(objOf(FACES))],
    ["inside-out.obj", strToU8(objOf(FACES.map((face) => face.toReversed())))],
    ["wedge.amf", strToU8(amf)],
    ["wedge.gltf", gltf()],
    ["wedge.fbx", strToU8(fbx)],
  ])("reads the same shape from %s", async (name, bytes) => {
    const soup = await readPart(name, bytes);
    const { x, y, z } = sizeOf(soup);
    // Rounded to a thousandth of a millimetre, since inches, metres and 32-bit floats don't bring
    // back exact numbers.
    expect([x, y, z].map((mm) => Math.round(mm * 1000) / 1000)).toEqual([20, 10, 30]);
    // A sixth of the box around it: 20 · 10 · 30 / 6 = 1000. The positive sign matters for the
    // inside-out file, whose faces have to be turned round.
    expect(volumeOf(soup)).toBeCloseTo(1000, 1);
    expect(isInside(soup, 1, 1, 1)).toBe(true);
  });

  it("reads a project's plates, names, units and places, and what its parts carry", () => {
    const { plates } = readProject(testProject());
    expect(plates.map(({ name, copies }) => [name, copies.map((c) => c.object.name)])).toEqual([
      ["Left", ["Nuts & bolts"]],
      ["", ["Part 2"]],
    ]);
    const [second] = plates[1]?.copies ?? [];
    expect(volumeOf(second?.object.soup ?? new Float32Array())).toBeCloseTo(1000);
    expect(second?.object).toMatchObject({
      filaments: [2],
      paint: { triangles: [0], blocked: [] },
      volumes: [{ kind: "negative_part", name: "Hole" }],
    });
    // The second plate is put together without the first, and its part still begins at x = 350: a
    // plate keeps its place and isn't moved to the origin.
    const whole = wholeOf({ plates: plates.slice(1), settings: {} });
    expect(boundsOf(whole).min[0]).toBeCloseTo(350);
  });

  it("leaves out of a project what the slicer was not to print", async () => {
    const part = await readPart("p.3mf", projectOf([{}, { printable: 0 }]));
    expect(sizeOf(part).x).toBeCloseTo(20);
  });

  it("reads tags with prefixes, and leaves alone what extensions call by the same names", () => {
    const corners = POINTS.map(([x, y, z]) => `<m:vertex x="${x}" y="${y}" z="${z}"/>`).join("");
    const faces = FACES.map(([a, b, c]) => `<m:triangle v1="${a}" v2="${b}" v3="${c}"/>`).join("");
    // These vertices share their local name with those of a mesh and come before the object. The
    // slicestack is left open here and closed where the whole text is joined.
    const other =
      '<s:slicestack><s:slice><s:vertices><s:vertex x="9" y="9"/></s:vertices></s:slice>';
    const mesh = `<m:mesh><m:vertices>${corners}</m:vertices><m:triangles>${faces}</m:triangles></m:mesh>`;
    const object = `<m:object id="1" name="Wedge">${mesh}</m:object>`;
    // Mirrored, the faces still look outwards.
    const item = '<m:item objectid="1" transform="-1 0 0 0 1 0 0 0 1 0 0 0"/>';
    const text = `<m:model><m:resources>${other}</s:slicestack>${object}</m:resources><m:build>${item}</m:build></m:model>`;
    const project = readProject(zipSync({ "3D/3dmodel.model": strToU8(text) }));
    expect(project.plates[0]?.copies[0]?.object.name).toBe("Wedge");
    const whole = wholeOf(project);
    // The item's matrix negates x, so 0 to 20 becomes -20 to 0. Mirroring also reverses the order
    // of corners, which is why a point inside is tested next.
    expect(boundsOf(whole)).toEqual({ min: [-20, 0, 0], max: [0, 10, 30] });
    expect(isInside(whole, -1, 1, 1)).toBe(true);
  });

  it("reads a glTF file with what lies beside it in its zip, and else says what is missing", async () => {
    const file = JSON.parse(new TextDecoder().decode(gltf()));
    const [buffer] = file.buffers;
    const corners = Buffer.from(buffer.uri.split(",")[1], "base64");
    // Written as in a URL, while the message and the zip entry have a plain space: the name must
    // be decoded before it is looked up. `buffer` belongs to `file`, so each later stringify picks
    // up such changes.
    buffer.uri = "My%20wedge.bin";
    const alone = strToU8(JSON.stringify(file));
    // Also when it is tried again.
    for (let tries = 0; tries < 2; tries++)
      await expect(readPart("wedge.gltf", alone)).rejects.toThrow("its shape is in My wedge.bin");
    // The default gives an empty name when no part is found, so the comparison below fails on it
    // rather than the destructuring.
    const [[name, whole] = ["", alone]] = partsInZip(
      zipSync({ "a/wedge.gltf": alone, "a/My wedge.bin": corners }),
    );
    expect([name, volumeOf(await readPart(name, whole))]).toEqual([
      "a/wedge.gltf",
      expect.closeTo(1000, 1),
    ]);
    buffer.uri = "http://127.0.0.1:9/wedge.bin";
    const elsewhere = strToU8(JSON.stringify(file));
    await expect(readPart("wedge.gltf", elsewhere)).rejects.toThrow("lies at an address");
    // The buffer still has its web address, so this message also shows that compression is
    // reported ahead of it.
    file.extensionsRequired = ["KHR_draco_mesh_compression"];
    const packed = strToU8(JSON.stringify(file));
    await expect(readPart("wedge.gltf", packed)).rejects.toThrow("its shape is compressed");
  });

  it("finds the parts of a zip and refuses what is no part", async () => {
    const zip = zipSync({ "a/b.stl": binary, "__MACOSX/a/._b.stl": binary, "read.me": binary });
    expect([...partsInZip(zip).keys()]).toEqual(["a/b.stl"]);
    expect(() => partsInZip(strToU8("no zip at all"))).toThrow("the zip is damaged");
    // Only the first match is replaced, which moves a single corner. 2e28 still fits a 32-bit
    // float, so looking for infinite coordinates wouldn't be enough to refuse it.
    const vast = strToU8(textStl.replace("vertex 20", "vertex 2e28"));
    for (const [name, bytes] of [
      ["x.obj", strToU8("v 0 0 0\nf 1 2 3")],
      ["x.step", binary],
      ["x.stl", vast],
    ] as const)
      await expect(readPart(name, bytes)).rejects.toThrow("the file is damaged");
  });

  it("refuses an STL that was cut off, wherever that is, and what is no solid", async () => {
    // `named` is in the list because it is binary but begins like a text. Steps of 7 bytes fall at
    // changing offsets within the 50 bytes of a triangle, so cuts land inside numbers as well as
    // between them.
    for (const whole of [binary, named, strToU8(textStl)])
      for (let end = 1; end < whole.length - "solid".length; end += 7)
        await expect(readPart("x.stl", whole.subarray(0, end))).rejects.toThrow(
          /cut short|no shape/,
        );
    // An OBJ has no end to look for, but its last points lack their faces.
    const obj = `${objOf(FACES.toSorted((a, b) => Math.max(...a) - Math.max(...b)))}\n`;
    // Keeps the first face, on points 1 to 3, and one corner of the second. In readObj `lastUsed`
    // is then 6, and 6 + 3 is less than the 12 numbers read, so the fourth point has no face; the
    // last line isn't empty either.
    const cut = strToU8(obj.slice(0, obj.indexOf("f", obj.indexOf("f") + 1) + 4));
    await expect(readPart("x.obj", cut)).rejects.toThrow("cut short");
    // At about 1e-30 the corners are still distinct 32-bit floats, so this differs from a shape
    // that has collapsed into a point.
    const speck = writeStl(readStl(binary).map((mm) => mm * 1e-31));
    await expect(readPart("x.stl", speck)).rejects.toThrow("too small to be printed");
    // Nine numbers are a single triangle: a well-formed file that encloses nothing.
    const one = writeStl(readStl(binary).subarray(0, 9));
    await expect(readPart("x.stl", one)).rejects.toThrow("make no solid");
  });
});

describe("overhangs", () => {
  // A table top of 40 × 20 on one leg of 10 × 20.
  const table = joined([block(10, 20, 15), moved(block(40, 20, 5), 0, 0, 15)]);

  it("finds the underside that nothing holds, and what lies under it", () => {
    const { places } = placesOf(table, overhangs(table, 30));
    expect(places).toHaveLength(1);
    expect(places[0]?.minZ).toBeCloseTo(15);
    // The top covers 40 · 20 = 800 and the leg 10 · 20 = 200 of it, which leaves 600. With cells
    // of 1 mm, those over the leg drop out because its upward face at 15 and the top's at 20
    // outweigh the one downward face at 15.
    expect(places[0]?.area).toBeCloseTo(600);
    // No upward face lies below these spots, so the floor is the plate itself, at 0.
    expect(new Set(places[0]?.spots.map((spot) => spot.floor))).toEqual(new Set([0]));
  });

  it("follows the way the part lies", () => {
    const half = Math.SQRT1_2;
    // A half turn about x puts the table top on the plate with the leg pointing up, so nothing
    // hangs.
    const onItsHead = laid(table, { x: 1, y: 0, z: 0, w: 0 }, { x: 7, y: 9, yawDegrees: 90 });
    expect(placesOf(onItsHead, overhangs(onItsHead, 30)).places).toEqual([]);
    // Every third number is an x. The lowest is 7 even after the yaw of 90 degrees, so the place
    // given is where the turned part begins, not where its own origin goes.
    expect(Math.min(...onItsHead.filter((_, i) => i % 3 === 0))).toBeCloseTo(7);
    // A quarter turn about y, which stands the length of 40 upright.
    const onItsSide = laid(table, { x: 0, y: half, z: 0, w: half });
    expect(sizeOf(onItsSide).z).toBeCloseTo(40);
  });
});
