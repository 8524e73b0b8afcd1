/*
 * Shows one volume, then none, then the same one again before the first read has ended, and checks
 * that just the list shown last gets its drawing.
 */
import { BoxGeometry, Mesh } from "three";
import { expect, test, vi } from "vitest";
import { VolumeKind } from "../../../protocol";
import { partOf } from "../../view3d/part-cache";
import { VolumeShapes } from "./volume-shapes";

vi.mock("../../view3d/part-cache", () => ({ partOf: vi.fn() }));

test("a shape that is taken off and put back while it is read is drawn once", async () => {
  const part = { geometry: new BoxGeometry().toNonIndexed() } as Awaited<ReturnType<typeof partOf>>;
  vi.mocked(partOf).mockResolvedValue(part);
  const mesh = new Mesh();
  const drawn = vi.fn();
  const shapes = new VolumeShapes(mesh, drawn);
  const volumes = [{ id: "a", kind: VolumeKind.MODIFIER, sha: "a" }];
  // Each call has another key than the one before, so two reads start, for two different lists.
  shapes.show(volumes);
  shapes.show([]);
  shapes.show(volumes);
  await vi.waitFor(() => expect(drawn).toHaveBeenCalled());
  const fills = mesh.children.filter((child) => child instanceof Mesh);
  expect(fills).toHaveLength(1);
});
