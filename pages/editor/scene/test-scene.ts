import { Quaternion, Vector3 } from "three";
import { vi } from "vitest";
import { block, stlOf } from "../../../geometry/test-stl";
import { Viewer } from "../../view3d/viewer";
import { BedScene } from "./bed-scene";
import type { BedSceneEvents, PartShape, PlateSpec } from "./records";

// For tests: a scene that is worked by the pointer and the keys as a person does, and draws nothing.

const WIDE = 1000;

/** A table: a top of 30 × 20 mm at 10 to 12 mm, on a foot of 10 × 20 mm at its left end. */
const table = [...block([0, 0, 0], [10, 20, 10]), ...block([0, 0, 10], [30, 20, 12])];
/** The table's triangles that hang in the air: the underside of its top. */
export const UNDERSIDE = [12, 13];

/** Meshes by hash. Others cannot be fetched. */
export const meshes: Record<string, Uint8Array<ArrayBuffer>> = {
  table: stlOf(table),
  cube: stlOf(block([0, 0, 0], [20, 20, 20])),
};

/** A part by its id, which begins with its mesh's hash. */
export function part(id: string, x: number, y: number, more: Partial<PartShape> = {}): PartShape {
  const own = { rotation: new Quaternion(), yaw: 0, color: "#3355aa", volumes: [] };
  const want = {
    style: "normal",
    threshold: 30,
    automatic: false,
    faces: false,
    below: 0,
  } as const;
  const sha = id.replace(/\d+$/, "");
  return { id, sha, name: id, x, y, ...own, ...want, added: [], removed: [], ...more };
}

export function plate(id: string, ...items: PartShape[]): PlateSpec {
  const shape = { width: 200, depth: 200, height: 0, keepOut: [], gap: 6, look: undefined };
  return { id, name: id, parts: items.length, shape, items };
}

export async function openScene(specs: PlateSpec[]) {
  const blob = async (address: string) => {
    const mesh = meshes[address.split("/").at(-1) ?? ""];
    return new Response(mesh, { status: mesh ? 200 : 404 });
  };
  vi.stubGlobal("fetch", vi.fn(blob));
  const frames = new Map<number, () => void>();
  let asked = 0;
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => frames.set(++asked, run) && asked);
  vi.stubGlobal("cancelAnimationFrame", (id: number) => frames.delete(id));
  vi.stubGlobal("ResizeObserver", Sized);
  const host = document.createElement("div");
  document.body.append(host);
  const view = new Viewer(sized(host));
  Object.assign(sized(view.canvas), {
    setPointerCapture() {},
    releasePointerCapture() {},
    hasPointerCapture: () => false,
  });

  const told = {
    select: vi.fn(),
    change: vi.fn<BedSceneEvents["change"]>(),
    paint: vi.fn<BedSceneEvents["paint"]>(),
    mark: vi.fn(),
    marking: vi.fn(),
    editingMark: vi.fn(),
    markOn: vi.fn(),
    hint: vi.fn(),
    remove: vi.fn(),
    duplicate: vi.fn(),
    escape: vi.fn(),
    plate: vi.fn(),
    labels: vi.fn(),
    check: vi.fn<BedSceneEvents["check"]>(async () => ({ problems: new Map(), towers: new Map() })),
    problems: vi.fn(),
  };
  const scene = new BedScene(view, told);
  scene.setPlates(specs);
  await Promise.all(specs.map(({ id }) => scene.drawn(id)));

  /** Runs what waits for the next picture. */
  const frame = () => {
    const due = [...frames.values()];
    frames.clear();
    for (const run of due) run();
  };
  const meshOf = (id: string) => {
    const mesh = view.parts().find(({ name }) => name === id);
    if (!mesh) throw new Error(`There is no part ${id}.`);
    mesh.updateWorldMatrix(true, true);
    return mesh;
  };
  /** Where a point of a part, in its own frame, is seen. */
  const seen = (id: string, ...own: [number, number, number]) =>
    onPage(meshOf(id).localToWorld(new Vector3(...own)));
  const onPage = (point: Vector3) => {
    view.camera.updateMatrixWorld();
    const { x, y } = point.clone().project(view.camera);
    return { clientX: ((x + 1) / 2) * WIDE, clientY: ((1 - y) / 2) * WIDE };
  };
  const pointer = (type: string, at: object, more: object = {}) => {
    view.canvas.dispatchEvent(new PointerEvent(type, { pointerId: 1, ...at, ...more }));
  };
  frame();
  return {
    scene,
    told,
    view,
    frame,
    seen,
    onPage,
    pointer,
    meshOf,
    hover(at: object, more?: object) {
      pointer("pointermove", at, more);
      frame();
    },
    press: (at: object, more?: object) => pointer("pointerdown", at, { buttons: 1, ...more }),
    move: (at: object) => pointer("pointermove", at, { buttons: 1 }),
    release: (at: object) => pointer("pointerup", at),
    click(at: object, more?: object) {
      pointer("pointerdown", at, { buttons: 1, ...more });
      pointer("pointerup", at, more);
    },
    key: (key: string, more = {}) =>
      view.canvas.dispatchEvent(new KeyboardEvent("keydown", { key, ...more })),
    /** Where the part's own origin stands in the view, to a tenth of a millimetre. */
    place(id: string) {
      const { x, y, z } = meshOf(id).localToWorld(new Vector3());
      return [x, y, z].map((mm) => Math.round(mm * 10) / 10 + 0);
    },
  };
}

function sized<T extends HTMLElement>(element: T): T {
  for (const side of ["clientWidth", "clientHeight"])
    Object.defineProperty(element, side, { value: WIDE });
  const box = new DOMRect(0, 0, WIDE, WIDE);
  element.getBoundingClientRect = () => box;
  return element;
}

/** Tells the size at once. */
class Sized {
  readonly #told: () => void;
  constructor(told: () => void) {
    this.#told = told;
  }
  observe(): void {
    this.#told();
  }
  disconnect(): void {}
}
