/*
 * Drives a support layer through its public calls and checks what then hangs on plain three.js
 * objects. Estimates are made in timer callbacks, so the clock is faked and each test decides when
 * a waiting request is served. Drawings are compared by identity: the same geometry object means
 * that an estimate was reused, another that it was made anew.
 */
import { create } from "@bufbuild/protobuf";
import { Group, type Mesh, Object3D } from "three";
import { beforeEach, expect, test, vi } from "vitest";
import type { SupportRequest, SupportWant } from "../../../geometry/held-triangles";
import { read } from "../../../geometry/part-mesh";
import { block, stlOf } from "../../../geometry/test-stl";
import { ReviewGeometrySchema } from "../../../protocol";
import { SupportLayer } from "./layer";

const part = read(stlOf(block([0, 0, 10], [10, 10, 12])));
const UNTURNED = { x: 0, y: 0, z: 0, w: 1 };

/**
 * Another `lowest` makes the part lie differently; another `want` changes only the key, so the two
 * take different paths through the layer.
 */
function request(lowest = 0, want: Partial<SupportWant> = {}): SupportRequest {
  const automatic = { style: "normal", automatic: true, faces: false, below: 0 } as const;
  return { part, turn: UNTURNED, lowest, want: { ...automatic, added: [], removed: [], ...want } };
}

/** The drawing that a part carries. */
const carried = (host: Object3D) => (host.children[0]?.children[0] as Mesh | undefined)?.geometry;

let layer: SupportLayer;
beforeEach(() => {
  vi.useFakeTimers();
  layer = new SupportLayer(() => {});
  layer.show(true);
  // Vitest runs the returned function after each test. The layer goes first, while the clock that
  // holds its timer is still the fake one.
  return () => {
    layer.dispose();
    vi.useRealTimers();
  };
});

test("parts get their estimates one turn at a time, and those that lie alike share one", () => {
  const hosts = [new Object3D(), new Object3D(), new Object3D()] as const;
  hosts.forEach((host, i) => {
    layer.part(`${i}`, host, request(i === 2 ? 1 : 0));
  });
  // Asking again replaces the waiting request but keeps its place in the queue, so part 0 is still
  // served first.
  layer.part("0", hosts[0], request());
  expect(hosts.map(carried)).toEqual([undefined, undefined, undefined]);
  vi.advanceTimersToNextTimer();
  expect(hosts.map((host) => host.children.length)).toEqual([1, 0, 0]);
  vi.runAllTimers();
  expect(carried(hosts[1])).toBe(carried(hosts[0]));
  expect(carried(hosts[2])).not.toBe(carried(hosts[0]));
});

test("what was withdrawn is not made, and what was made is shown again at once", () => {
  const host = new Object3D();
  layer.part("a", host, request());
  // The timer is already set; it fires and finds nothing waiting.
  layer.gone("a");
  vi.runAllTimers();
  expect(host.children).toEqual([]);

  layer.part("a", host, request());
  vi.runAllTimers();
  const first = carried(host);
  layer.show(false);
  // A request while the layer is off takes the estimate off the part, but its drawing stays
  // cached.
  layer.part("a", host, request());
  expect(host.children).toEqual([]);
  layer.show(true);
  layer.part("a", host, request());
  vi.runAllTimers();
  expect(carried(host)).toBe(first);
});

test("under a brush the last estimate stays until the next; of a part that turned it goes", () => {
  const host = new Object3D();
  layer.part("a", host, request());
  vi.runAllTimers();
  const first = carried(host);
  layer.part("a", host, request(0, { removed: [0] }));
  expect(carried(host)).toBe(first);
  vi.runAllTimers();
  expect(host.children.length).toBe(1);
  expect(carried(host)).not.toBe(first);
  // Painted and wiped again before its turn came.
  layer.part("a", host, request(0, { removed: [0, 1] }));
  layer.part("a", host, request(0, { removed: [0] }));
  const second = carried(host);
  vi.runAllTimers();
  expect(carried(host)).toBe(second);
  // Now the part lies differently, so the old estimate goes at once, before any timer runs.
  layer.part("a", host, request(1));
  expect(host.children).toEqual([]);
});

test("of many estimates the oldest that no part carries are freed", () => {
  const hosts = Array.from({ length: 130 }, () => new Object3D());
  const freed: number[] = [];
  hosts.forEach((host, i) => {
    layer.part(`${i}`, host, request(i / 100));
    vi.runAllTimers();
    carried(host)?.addEventListener("dispose", () => freed.push(i));
    if (i > 0) layer.gone(`${i}`);
  });
  // Up to 128 estimates are kept. The 129th pushes out number 1, as part 0 still carries the older
  // one; the 130th pushes out number 2.
  expect(freed).toEqual([1, 2]);
  layer.dispose();
  expect(freed.length).toBe(130);
});

test("the slicer's supports are put away during a drag", () => {
  const plate = new Group();
  const sliced = create(ReviewGeometrySchema, {
    supports: [{ points: [0, 0, 0, 1, 0, 0, 1, 1, 0] }, { points: [5, 5, 5] }],
  });
  layer.slice(plate, "first", sliced);
  const [lines] = plate.children as [Mesh];
  const ends = [...lines.geometry.getAttribute("position").array];
  // Three points give two segments with both ends each; the path of a single point adds none.
  expect(ends).toEqual([0, 0, 0, 1, 0, 0, 1, 0, 0, 1, 1, 0]);
  layer.slice(plate, "first", sliced);
  expect(plate.children).toEqual([lines]);
  layer.hideSlices(true);
  // Showing the layer must not bring the lines back while the drag lasts.
  layer.show(true);
  expect(lines.visible).toBe(false);
  layer.hideSlices(false);
  expect(lines.visible).toBe(true);
  layer.slice(plate, "second", create(ReviewGeometrySchema));
  expect(plate.children).toEqual([]);
});
