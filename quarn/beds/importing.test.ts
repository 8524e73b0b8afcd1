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
  expect([folder?.name, ...beds.map(({ title }) => title)]).toEqual(["Wedges", "Left", "Plate 2"]);
  expect(beds[0]?.settings).toMatchObject({
    ...{ process: "0.16mm Optimal", filament: "Bambu PLA Basic", supports: Supports.TREE },
    ...{ color: "#FFFFFF", colorCode: "10100", overrides: { layer_height: "0.14" } },
  });
  expect(beds[1]?.items).toMatchObject([
    {
      ...{ color: "#C12E1F", colorCode: "10200", overrides: { wall_loops: "5" } },
      supportPaint: { triangles: [0] },
      volumes: [{ kind: VolumeKind.NEGATIVE, name: "Hole" }],
    },
  ]);
  expect(beds[1]?.note).toMatch(/^Plate 2 of Wedges.3mf.\nKept: its parts; .*negative parts.*\.\n/);
  expect(beds[1]?.note).toContain("Not kept: ironing type.");
});

test("copies of one part stay so, each on its own plate, and the file itself is another part", async () => {
  const { quarn, client } = await testQuarn();
  quarn.clock.speed = 1e6;
  const sha256 = await quarn.blobs.put(projectOfCopies());
  const file = create(FileRefSchema, { name: "Wedges.3mf", path: "/p/Wedges.3mf", sha256 });
  const { beds } = await client(BedService).importProject({ file });
  // In the middle of this printer's plate, which is 180 mm wide and deep.
  const placed = (x: number, y: number, yawDegrees = 0) => ({ placement: { x, y, yawDegrees } });
  expect(beds.map(({ items }) => items)).toMatchObject([
    [placed(65, 80), placed(105, 80, 90)],
    [placed(80, 85)],
  ]);
  const [part, ...others] = quarn.entries.list();
  expect([part?.name, part?.revisionCount, others]).toEqual(["Wedge", 1, []]);

  const library = client(LibraryService);
  const bring = (value: FileRef) =>
    library.bringParts({ parts: [create(NewPartSchema, { source: { case: "file", value } })] });
  await expect(bring(file)).rejects.toThrow("It holds 2 plates: import it as beds");
  const { parts } = await bring({ ...file, sha256: await quarn.blobs.put(copiesAlone()) });
  expect(parts[0]?.entry?.name).toBe("Wedges.3mf");
  expect(quarn.entries.get(part?.id ?? "")).toEqual(part);
});

test("a small file whose beds would fill the memory is refused", async () => {
  const { quarn, client } = await testQuarn();
  const sha256 = await quarn.blobs.put(projectOfLongNames());
  const file = create(FileRefSchema, { name: "Wedges.3mf", sha256 });
  await expect(client(BedService).importProject({ file })).rejects.toThrow("than quarn takes");
});
