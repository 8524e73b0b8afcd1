// @vitest-environment jsdom
import { flushSync, mount, unmount } from "svelte";
import { Box3, Group, type Mesh, Scene, Vector3 } from "three";
import { beforeEach, expect, test, vi } from "vitest";
import { read } from "../../../geometry/part-mesh";
import { block, stlOf } from "../../../geometry/test-stl";
import FileView from "../FileView.svelte";
import type { Viewer } from "../viewer";
import { FileScene } from "./file-scene";

/**
 * Stands for what ends the use of the context, so that the last test can count how often a view
 * lets go.
 */
const letGo = vi.hoisted(() => vi.fn());
vi.mock("../context", () => ({ openContext: () => ({ use: () => letGo, draw() {} }) }));

/** A view whose camera only adds up how far it was moved. */
class FakeView {
  scene = new Scene();
  parts: () => Mesh[] = () => [];
  shows: () => Box3 | undefined = () => undefined;
  moved = new Vector3();
  shown = vi.fn();
  plate() {
    const object = new Group();
    return { object, dispose: () => object.removeFromParent() };
  }
  /**
   * Sums the moves, so a camera carried twice for one change of plate would show in the total.
   */
  carry(by: Vector3) {
    this.moved.add(by);
  }
  draw() {}
  renew() {}
  dispose() {}
}

/**
 * Its size is 50 by 30 by 10, away from the origin and with its lowest point at -3, so that a
 * missing shift or lift shows.
 */
const part = read(stlOf(block([100, 50, -3], [150, 80, 7])));
const printer = { width: 256, depth: 256, look: { model: "bed", texture: "" } };
let view: FakeView;
let scene: FileScene;
beforeEach(() => {
  view = new FakeView();
  scene = new FileScene(view as unknown as Viewer);
  // Vitest runs the function that a `beforeEach` returns after the test.
  return () => scene.dispose();
});

/** Where the part stands in the view. */
function place(): number[][] {
  view.scene.updateMatrixWorld();
  const { min, max } = new Box3().setFromObject(view.parts()[0] as Mesh);
  return [min.toArray(), max.toArray()];
}

// The plate made for the part is 70 by 50, with its middle at 35, 25; the printer's has it at 128,
// 128. The camera must therefore move by 93 and 103.
test("a printer's plate that comes late moves the camera along with the part", () => {
  scene.setPart(part);
  expect(place()).toEqual([
    [10, 10, 0],
    [60, 40, 10],
  ]);
  expect(view.shown).toHaveBeenCalledWith(true);
  scene.setPlate(printer);
  expect(place()).toEqual([
    [103, 113, 0],
    [153, 143, 10],
  ]);
  expect(view.moved.toArray()).toEqual([93, 103, 0]);
  // The same plate out of a newer answer.
  scene.setPlate({ ...printer });
  expect(view.shown).toHaveBeenCalledTimes(1);
  // The part's mesh and one plate: the earlier plate has left the scene.
  expect(view.scene.children).toHaveLength(2);
});

test("without a part there is nothing to pick or to frame", () => {
  scene.setPart(part);
  expect(view.shows()).toBeInstanceOf(Box3);
  scene.setPart(undefined);
  expect([view.parts(), view.shows()]).toEqual([[], undefined]);
});

test("a file that is left leaves no view behind", () => {
  const page = mount(FileView, { target: document.body, props: { part, retry() {} } });
  // Runs the pending effects now, so the page is fully up before it is unmounted.
  flushSync();
  expect(letGo).not.toHaveBeenCalled();
  unmount(page);
  expect(letGo).toHaveBeenCalledOnce();
});
