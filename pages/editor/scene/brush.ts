import { DoubleSide, Matrix4, Mesh, MeshBasicMaterial, RingGeometry, Vector3 } from "three";
import { near } from "../../../geometry/part-mesh";
import { drop, type Mark, overlay } from "../../view3d/supports/overhang-tints";
import { type Painting, type Tool, taken } from "./brushes";
import { hintAt } from "./hints";
import type { PartView } from "./part-view";
import type { BedSceneEvents } from "./records";
import type { Hit, Stage } from "./stage";
import { BLOCK, PAINT } from "./support-marks";

/** So far the ring stands off the face, in mm. */
const OFF = 0.1;
const OUT = new Vector3(0, 0, 1);

const colors: Record<Tool, number> = { add: PAINT, remove: BLOCK, erase: 0xaeaeb2 };
const nothing: Record<Tool, string> = {
  add: "Nothing to hold up here: supports go under faces that face down",
  remove: "Nothing to hold up here: supports go under faces that face down",
  erase: "Nothing painted here",
};

type Paintings = (view: PartView) => Painting<ReadonlySet<number>>;

/** The brush that paints supports: where it goes, and what it would take there. */
export class Brush {
  /** In mm. */
  radius = 3;
  readonly #stage: Stage;
  readonly #hint: BedSceneEvents["hint"];
  readonly #ring = new Mesh(
    new RingGeometry(0.85, 1, 48),
    new MeshBasicMaterial({
      color: PAINT,
      opacity: 0.9,
      transparent: true,
      side: DoubleSide,
      depthTest: false,
    }),
  );
  #preview: Mark | undefined;

  constructor(stage: Stage, hint: BedSceneEvents["hint"]) {
    this.#stage = stage;
    this.#hint = hint;
    this.#ring.visible = false;
    this.#ring.renderOrder = 5;
    stage.view.scene.add(this.#ring);
  }

  /** The part's triangles that it touches from a point of the view. */
  reached(view: PartView, point: Vector3): number[] {
    if (!view.part) return [];
    const { x, y, z } = view.mesh.worldToLocal(point.clone());
    return near(view.part, x, y, z, this.radius);
  }

  /**
   * Where the tool takes anything along the pointer's line, the nearest first, also inside a part or
   * behind its face; else the part under the pointer.
   */
  hit(
    event: Pick<MouseEvent, "clientX" | "clientY">,
    tool: Tool,
    painting: Paintings = paintingOf,
  ): Hit | undefined {
    const crossings: (Hit & { distance: number })[] = [];
    const ray = this.#stage.view.ray(event).clone();
    for (const view of this.#stage.parts.values()) {
      if (!view.part) continue;
      const own = ray.clone().applyMatrix4(new Matrix4().copy(view.mesh.matrixWorld).invert());
      for (const { distance, triangle } of view.part.tris.through(own))
        crossings.push({ view, triangle, distance, point: ray.at(distance, new Vector3()) });
    }
    crossings.sort((a, b) => a.distance - b.distance);
    return (
      crossings.find(
        ({ view, point }) => this.takes(view, point, tool, painting(view)).length > 0,
      ) ?? this.#stage.hit(event)
    );
  }

  takes(
    view: PartView,
    point: Vector3,
    tool: Tool,
    painting: Painting<ReadonlySet<number>>,
  ): number[] {
    const { lying } = view;
    return lying ? taken(tool, this.reached(view, point), view.marks.needs(lying), painting) : [];
  }

  /** Shows where it would go and what it would take, or why it would take nothing. */
  show(event: PointerEvent, tool: Tool): void {
    const hit = this.hit(event, tool);
    this.ring(hit);
    this.#drop();
    const part = hit?.view.part;
    if (!hit || !part || hit.triangle < 0) {
      this.#hint(undefined);
      return;
    }
    const { view, point } = hit;
    const triangles = this.takes(view, point, tool, paintingOf(view));
    this.#preview = overlay(part, triangles, colors[tool], 0.55, 0.14, 4);
    if (this.#preview) {
      this.#preview.material.depthTest = false;
      view.mesh.add(this.#preview);
    }
    this.#hint(this.#preview ? undefined : hintAt(this.#stage.view, event, nothing[tool]));
  }

  /** Lays the ring on the face hit, or puts it away. */
  ring(hit: Hit | undefined): void {
    const { part, turn } = hit?.view ?? {};
    this.#ring.visible = part !== undefined && (hit?.triangle ?? -1) >= 0;
    if (hit && part && turn && this.#ring.visible) {
      const normal = new Vector3().fromArray(part.normals, 3 * hit.triangle).applyQuaternion(turn);
      this.#ring.position.copy(hit.point).addScaledVector(normal, OFF);
      this.#ring.quaternion.setFromUnitVectors(OUT, normal);
      this.#ring.scale.setScalar(this.radius);
    }
    this.#stage.view.draw();
  }

  clear(): void {
    this.#drop();
    this.ring(undefined);
  }

  dispose(): void {
    this.#drop();
    this.#ring.removeFromParent();
    this.#ring.geometry.dispose();
    this.#ring.material.dispose();
  }

  #drop(): void {
    drop(this.#preview);
    this.#preview = undefined;
  }
}

const sets = new WeakMap<readonly number[], ReadonlySet<number>>();

function setOf(triangles: readonly number[]): ReadonlySet<number> {
  const set = sets.get(triangles) ?? new Set(triangles);
  sets.set(triangles, set);
  return set;
}

/** What the page last gave as painted on a part. */
export const paintingOf: Paintings = ({ shape: { added, removed } }) => ({
  added: setOf(added),
  removed: setOf(removed),
});
