/*
 * Imports made-up project files through the bed service, and compares the beds with what the
 * projects said. Each import stores the file's bytes first and then names them by their hash. What
 * a bed cannot take over has to turn up in its note, so most tests check both the settings or
 * parts and the "Not kept" line. The last two also look at the library and at a file that is
 * refused.
 */
import { create } from "@bufbuild/protobuf";
import { expect, test } from "vitest";
import {
  BedService,
  type FileRef,
  FileRefSchema,
  LibraryService,
  NewPartSchema,
  Supports,
  VolumeKind,
} from "../../protocol";
import {
  copiesAlone,
  projectOf,
  projectOfCopies,
  projectOfLongNames,
  testProject,
} from "../mesh/test-project";
import { testQuarn } from "../test-quarn";

test("a project's beds keep what quarn knows of it, and say what they do not", async () => {
  const { quarn, client } = await testQuarn();
  quarn.clock.speed = 1e6;
  const sha256 = await quarn.blobs.put(testProject());
  const file = create(FileRefSchema, { name: "Wedges.3mf", sha256 });
  const { beds, folder } = await client(BedService).importProject({ file });
  // The folder is called after the file without its ending, and a plate without a name after its
  // number.
  expect([folder?.name, ...beds.map(({ title }) => title)]).toEqual(["Wedges", "Left", "Plate 2"]);
  expect(beds[0]?.settings).toMatchObject({
    ...{ process: "0.16mm Optimal", filament: "Bambu PLA Basic", supports: Supports.TREE },
    ...{ color: "#FFFFFF", colorCode: "10100", overrides: { layer_height: "0.14" } },
  });
  expect(beds[1]?.settings).toMatchObject({ color: "#C12E1F", colorCode: "10200" });
  expect(beds[1]?.items).toMatchObject([
    {
      overrides: { wall_loops: "5" },
      supportPaint: { triangles: [0] },
      volumes: [{ kind: VolumeKind.NEGATIVE, name: "Hole" }],
    },
  ]);
  // A dot in the pattern matches no line break, so the negative parts must be named in the "Kept"
  // line itself and not further down.
  expect(beds[1]?.note).toMatch(/^Plate 2 of Wedges.3mf.\nKept: its parts; .*negative parts.*\.\n/);
  expect(beds[1]?.note).toContain("Not kept: ironing type.");
});

/** Imports projects of one plate. */
async function start() {
  const { quarn, client } = await testQuarn();
  quarn.clock.speed = 1e6;
  // Imports of one test share a quarn, so what an earlier one brought in is still there for the
  // next.
  return async (...project: Parameters<typeof projectOf>) => {
    const sha256 = await quarn.blobs.put(projectOf(...project));
    const file = create(FileRefSchema, { name: "Made.3mf", sha256 });
    const { beds } = await client(BedService).importProject({ file });
    const { settings, items = [], note = "" } = beds[0] ?? {};
    // Takes what stands between "Not kept: " and the note's last full stop, so "Not kept: ironing
    // type." gives "ironing type". A note without that line gives an empty string, which means
    // that nothing was lost.
    return { settings, items, note, notKept: /Not kept: (.*)\.$/.exec(note)?.[1] ?? "" };
  };
}

/**
 * The names go into one string with semicolons between them: `wall_loops` and `layer_height`
 * become "wall_loops;layer_height".
 */
const changed = (...keys: string[]) => ({ different_settings_to_system: [keys.join(";")] });
const standard = { print_settings_id: "0.20mm Standard @BBL A1" };
/**
 * The parent stands second in `inherits_group`; the first place is left empty.
 */
const filament = (name: string, type: string, parent = "") => ({
  ...{ filament_settings_id: [name], filament_type: [type], inherits_group: ["", parent] },
});

test("a bed is sliced as its project was, by the fields that a person changes there", async () => {
  const imported = await start();
  // Each case holds the project's settings, what the bed must have, and what the note says is
  // lost. Eight walls count in the second case but not in the first, where they are not listed as
  // changed. Values that do not suit the bed's own fields, such as 999 walls or 0% infill, become
  // overrides. A nozzle of 0.8 or 0.2 mm gives way to 0.4 mm: the layer height of 0.4 mm is then
  // lost, while 0.1 mm stays. A filament gives way to its parent if it names one, or else to the
  // generic one of its type.
  const cases: [Record<string, string | string[]>, object, string][] = [
    [
      { ...standard, wall_loops: "8", sparse_infill_density: "35%", layer_height: "0.2" },
      { process: "0.20mm Standard", walls: 0, infillPercent: 0, overrides: {} },
      "",
    ],
    [
      {
        ...{ ...standard, wall_loops: "8", sparse_infill_density: "35%", layer_height: "0.16" },
        ...changed("wall_loops", "sparse_infill_density", "layer_height", "ironing_type"),
      },
      { process: "0.16mm Optimal", walls: 8, infillPercent: 35, overrides: {} },
      "ironing type",
    ],
    [
      {
        ...{ ...standard, wall_loops: "999", sparse_infill_density: "0%", layer_height: "0.14" },
        ...changed("wall_loops", "sparse_infill_density", "layer_height"),
      },
      {
        ...{ process: "0.20mm Standard", walls: 0, infillPercent: 0 },
        overrides: { wall_loops: "999", sparse_infill_density: "0%", layer_height: "0.14" },
      },
      "",
    ],
    [
      {
        ...{ print_settings_id: "0.24mm Strength @BBL A1 0.6 nozzle", nozzle_diameter: ["0.6"] },
        ...{ wall_loops: "6", sparse_infill_density: "25%", layer_height: "0.24" },
      },
      {
        ...{ nozzle: 0.6, process: "0.30mm Standard", walls: 6, infillPercent: 25 },
        overrides: { layer_height: "0.24" },
      },
      "the rest of process 0.24mm Strength",
    ],
    [
      { nozzle_diameter: ["0.8"], layer_height: "0.4" },
      { nozzle: 0.4, process: "0.20mm Standard", overrides: {} },
      "layer height; nozzle of 0.8 mm",
    ],
    [
      { nozzle_diameter: ["0.2"], layer_height: "0.1" },
      { nozzle: 0.4, process: "0.20mm Standard", overrides: { layer_height: "0.1" } },
      "nozzle of 0.2 mm",
    ],
    [
      filament("My PETG", "PETG", "Bambu PETG HF @BBL A1"),
      { filament: "Bambu PETG HF" },
      "filament My PETG: Bambu PETG HF instead",
    ],
    [
      filament("Other PLA+ @BBL A1", "PLA"),
      { filament: "Generic PLA" },
      "filament Other PLA+: Generic PLA instead",
    ],
    [
      filament("Bambu PETG-CF @BBL A1", "PETG-CF"),
      { filament: "Generic PETG" },
      "filament Bambu PETG-CF: Generic PETG instead",
    ],
    [{ printer_model: "Bambu Lab A1 mini" }, { model: "" }, ""],
  ];
  for (const [project, expected, lost] of cases) {
    const { settings, notKept } = await imported([{}], project);
    // The lost part is compared whole, so a loss too many fails as well; settings that a case does
    // not name may be anything.
    expect([settings, notKept]).toEqual([expect.objectContaining(expected), lost]);
  }
  // Another program's file has no settings to keep.
  expect((await imported([{}])).note).toBe("Plate 1 of Made.3mf.\nKept: its parts.");
});

test("supports stand only where they were painted, and nowhere while they were off", async () => {
  const imported = await start();
  const manual = { enable_support: "1", support_type: "tree(manual)" };
  const whole = { paint: 'paint_supports="4"' };
  // A brush has cut the triangle, and one piece of it is to have support.
  const piece = { paint: 'paint_supports="0403"', told: { name: "Arm" } };
  // Three parts under one setting: one painted whole, one painted on a piece of its triangle, one
  // not painted.
  const { settings, items, notKept } = await imported([whole, piece, {}], manual);
  // Painted parts say nothing of their own on supports, and the bed says tree. The part without
  // paint has to be turned off by itself, or the bed's choice would hold for it too.
  const painted = { supports: Supports.UNSPECIFIED, supportsOnlyMarked: true };
  expect(settings?.supports).toBe(Supports.TREE);
  expect(items).toMatchObject([
    { ...painted, supportPaint: { triangles: [0] } },
    { ...painted, supportPaint: { triangles: [0] } },
    { supports: Supports.OFF, supportsOnlyMarked: false },
  ]);
  // Triangle 0 is marked as a whole although the brush covered a piece of it, and that difference
  // is what the note tells.
  expect(notKept).toBe("the exact edges of painted supports on Arm");

  // With supports off in the project, the paint is dropped rather than kept for later, and the
  // note gives the reason.
  const off = await imported([{ ...whole, told: { name: "Arm" } }], { enable_support: "0" });
  expect(off.items[0]?.supportPaint).toBeUndefined();
  expect(off.notKept).toBe("painted supports on Arm: its supports are off");
});

test("what a bed cannot have of a project's parts is named, and what was not to print stays out", async () => {
  const imported = await start();
  // Extruders count from 1 in this list: 2 is the black PLA, 3 the black TPU, and a part that
  // names none has the first, white.
  const settings = {
    filament_settings_id: ["Bambu PLA Basic", "Bambu PLA Basic", "Bambu TPU 95A HF"],
    filament_colour: ["#FFFFFF", "#000000", "#000000"],
  };
  const named = (name: string, more = {}) => ({ name, ...more });
  // "Black" has a single part, so its five walls can hold for the whole item. In "Mixed" one part
  // of two has them, and they are lost. The second "Tire" is marked as not to be printed, so it
  // must show up in the note and not among the items.
  const { items, note, notKept } = await imported(
    [
      { told: named("Logo"), paint: 'paint_color="8"' },
      { told: named("Two"), parts: [{ told: { extruder: 2 } }, {}] },
      {
        told: named("Black", { brim_type: "no_brim" }),
        parts: [{ told: { extruder: 2, wall_loops: 5 } }],
      },
      { told: named("Tire", { extruder: 3, layer_height: "0.4" }) },
      { told: named("Mixed"), parts: [{ told: named("Core", { wall_loops: 5 }) }, {}] },
      { told: named("Tire"), printable: 0 },
    ],
    settings,
    {
      "Metadata/custom_gcode_per_layer.xml":
        '<all><plate><plate_info id="1"/><layer top_z="9" type="1"/></plate></all>',
      "Metadata/layer_config_ranges.xml": '<objects><object id="4"><range/></object></objects>',
    },
  );
  // An empty color leaves the part with that of the bed. "Two" comes out black like its first
  // part, and its white is told as lost.
  expect(items.map(({ name, color, overrides }) => [name, color, overrides])).toEqual([
    ["Logo", "", {}],
    ["Two", "#000000", {}],
    ["Black", "#000000", { wall_loops: "5" }],
    ["Tire", "#000000", {}],
    ["Mixed", "", {}],
  ]);
  // The order counts too: what concerns the whole plate comes before what concerns single parts.
  // The height ranges belong to object 4, which is "Tire", the fourth in the list.
  expect(notKept.split("; ")).toEqual([
    "pauses at a layer",
    "1 × Tire, not to be printed",
    "more than one color on Logo",
    "more than one color on Two",
    "filament Bambu TPU 95A HF on Tire",
    "brim type on Black",
    "height ranges on Tire",
    "layer height on Tire",
    "settings that only Core has in Mixed",
  ]);
  // Some colors of "Logo" and "Two" are gone, so the note must not count colors among what was
  // kept.
  expect(note).not.toContain("colors;");
});

test("copies of one part stay so, each on its own plate, and the file itself is another part", async () => {
  const { quarn, client } = await testQuarn();
  quarn.clock.speed = 1e6;
  const sha256 = await quarn.blobs.put(projectOfCopies());
  const file = create(FileRefSchema, { name: "Wedges.3mf", path: "/p/Wedges.3mf", sha256 });
  const { beds } = await client(BedService).importProject({ file });
  // In the middle of the plate of any printer, not of the one that it was made for.
  const placed = (x: number, y: number, yawDegrees = 0) => ({ placement: { x, y, yawDegrees } });
  // The first plate holds two copies 40 mm apart, one of them turned by 90 degrees, and the second
  // plate holds the third.
  expect(beds.map(({ items }) => items)).toMatchObject([
    [placed(103, 118), placed(143, 118, 90)],
    [placed(118, 123)],
  ]);
  // Three copies on two plates make one part in the library, with one revision.
  const [part, ...others] = quarn.entries.list();
  expect([part?.name, part?.revisionCount, others]).toEqual(["Wedge", 1, []]);

  const library = client(LibraryService);
  const bring = (value: FileRef) =>
    library.bringParts({ parts: [create(NewPartSchema, { source: { case: "file", value } })] });
  // The very file that was just imported as beds is refused as a part, because it has two plates.
  await expect(bring(file)).rejects.toThrow("It holds 2 plates: import it as beds");
  // Same name and path, but other contents. It becomes a part called after the file, and "Wedge"
  // must not change or get a new revision through it.
  const { parts } = await bring({ ...file, sha256: await quarn.blobs.put(copiesAlone()) });
  expect(parts[0]?.entry?.name).toBe("Wedges.3mf");
  expect(quarn.entries.get(part?.id ?? "")).toEqual(part);
});

test("a small file whose beds would fill the memory is refused", async () => {
  const { quarn, client } = await testQuarn();
  const sha256 = await quarn.blobs.put(projectOfLongNames());
  const file = create(FileRefSchema, { name: "Wedges.3mf", sha256 });
  // Storing the bytes goes through, as the file itself is small; the refusal has to come from the
  // import.
  await expect(client(BedService).importProject({ file })).rejects.toThrow("than quarn takes");
});
