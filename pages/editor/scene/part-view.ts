import {
  BoxGeometry,
  type BufferGeometry,
  Mesh,
  type MeshStandardMaterial,
  Quaternion,
} from "three";
import { type Footprint, turning } from "../../../geometry/footprint";
import type { SupportRequest } from "../../../geometry/held-triangles";
import type { Bounds } from "../../../geometry/outline";
import type { PartMesh } from "../../../geometry/part-mesh";
import { pickable } from "../../../geometry/triangles";
import { turnOf } from "../../../geometry/turns";
import { Creases } from "../../view3d/creases";
import { partMaterial } from "../../view3d/palette";
import { haloOf } from "./halo";
import type { PlateSlot } from "./plate-slot";
import type { PartShape } from "./records";
import { type Lying, SupportMarks } from "./support-marks";
import { VolumeShapes } from "./volume-shapes";

const RED = "#FF3B30";
const ACCENT = "#0A84FF";
const HOVER = "#64A8FF";

/** In mm: the side of what stands in for a part whose size is not known. */
const SIDE = 10;

export interface Standing {
  /** It cannot print where it is. */
  bad: boolean;
  chosen: boolean;
  hovered: boolean;
  /** There is time for the lines of its edges: finding them takes as long as reading the part. */
  edged: boolean;
}

const resting: Standing = { bad: false, chosen: false, hovered: false, edged: false };

/** A part drawn in the scene. */
export class PartView {
  readonly id: string;
  /** Named by the part's id. */
  readonly mesh = new Mesh<BufferGeometry, MeshStandardMaterial>(
    undefined,
    partMaterial("#ffffff"),
  );
  readonly marks = new SupportMarks(this.mesh);
  readonly volumes: VolumeShapes;
  /** As the page gave it, or as the person's hand has it since. */
  shape: PartShape;
  slot: PlateSlot;
  /** The id of the plate that it is on, which may come to stand on another slot. */
  plate: string;
  part: PartMesh | undefined;
  turn = new Quaternion();
  footprint: Footprint;
  /** Its mesh could not be read yet. */
  lost = false;
  readonly #creases: Creases;
  /**
   * The hash of the mesh that it wears, which is the old one until a new one is read, or the size of the
   * box that stands in for it.
   */
  worn: string;
  #look = "";
  #standing = resting;
  #halo: Mesh | undefined;

  constructor(shape: PartShape, slot: PlateSlot, redraw: () => void) {
    this.id = shape.id;
    this.shape = shape;
    this.slot = slot;
    this.plate = slot.id;
    this.mesh.name = shape.id;
    const { x, y, z } = shape.size ?? { x: SIDE, y: SIDE, z: SIDE };
    this.mesh.geometry = new BoxGeometry(x, y, z).toNonIndexed();
    this.worn = [x, y, z].join(" × ");
    this.footprint = this.footprintAt(this.turn);
    this.volumes = new VolumeShapes(this.mesh, redraw);
    this.#creases = new Creases(this.mesh, this.mesh.material, () => {
      this.#outline();
      redraw();
    });
    slot.group.add(this.mesh);
  }

  /** It wears the mesh that its shape names, or still has to read it. */
  get ready(): boolean {
    return !this.shape.sha || this.worn === this.shape.sha || this.lost;
  }

  wear(part: PartMesh, sha: string): void {
    if (!this.part) this.mesh.geometry.dispose();
    this.part = part;
    this.worn = sha;
    this.lost = false;
    this.mesh.geometry = part.geometry;
    if (this.#halo) this.#halo.geometry = part.geometry;
    pickable(this.mesh, part.tris);
    this.#creases.reset();
    this.#look = "";
  }

  seat(slot: PlateSlot): void {
    this.slot = slot;
    this.plate = slot.id;
    slot.group.add(this.mesh);
  }

  /** Turns it as its shape says, and stands it there. */
  place(): void {
    this.turn = turnOf(this.shape.rotation, this.shape.yaw);
    this.mesh.quaternion.copy(this.turn);
    this.footprint = this.footprintAt(this.turn);
    this.stand(this.shape.x, this.shape.y);
  }

  /** Moves its footprint's low corner, and the part as it lies with it. */
  stand(x: number, y: number): void {
    if (x !== this.shape.x || y !== this.shape.y) this.shape = { ...this.shape, x, y };
    const { min } = this.footprint;
    this.mesh.position.set(x - min.x, y - min.y, -min.z);
  }

  footprintAt(turn: Quaternion): Footprint {
    return turning(this.worn, this.mesh.geometry, turn);
  }

  /** The box of its footprint on its plate. */
  get seatBox(): Bounds {
    const { x, y } = this.shape;
    const { x0, y0, x1, y1 } = this.footprint.box;
    return { x0: x, y0: y, x1: x + x1 - x0, y1: y + y1 - y0 };
  }

  /** Where its low corner goes for the middle of its footprint to stay when it is turned so. */
  keepMiddle(turn: Quaternion): { x: number; y: number } {
    const now = this.seatBox;
    const { x0, y0, x1, y1 } = this.footprintAt(turn).box;
    return { x: (now.x0 + now.x1 - x1 + x0) / 2, y: (now.y0 + now.y1 - y1 + y0) / 2 };
  }

  get lying(): Lying | undefined {
    const { part, turn } = this;
    return part && { part, turn, lowest: this.footprint.min.z };
  }

  /** What an estimate of its supports goes by. */
  get supports(): SupportRequest | undefined {
    return this.lying && { ...this.lying, want: this.shape };
  }

  /** Tells whether it looks otherwise now. */
  restyle(standing: Standing): boolean {
    const { bad, chosen, hovered, edged } = standing;
    const { color } = this.shape;
    const look = [bad, chosen, hovered, edged, color].join();
    if (look === this.#look) return false;
    this.#look = look;
    this.#standing = standing;
    const { material } = this.mesh;
    material.color.set(color);
    material.emissive.set(bad ? RED : color);
    if (bad) material.emissiveIntensity = 0.45;
    else if (chosen) material.emissiveIntensity = 0.22;
    else material.emissiveIntensity = hovered ? 0.1 : 0;
    this.#outline();
    return true;
  }

  #outline(): void {
    const { bad, chosen, hovered, edged } = this.#standing;
    let color: string | undefined;
    if (bad) color = RED;
    if (hovered) color = HOVER;
    if (chosen) color = ACCENT;
    this.#creases.show(color, edged && this.part !== undefined);
    if (chosen && !this.#halo) {
      this.#halo = haloOf(this.mesh);
      this.mesh.add(this.#halo);
    } else if (!chosen) {
      this.#halo?.removeFromParent();
      this.#halo = undefined;
    }
  }

  dispose(): void {
    this.mesh.removeFromParent();
    this.#creases.dispose();
    this.marks.dispose();
    this.volumes.dispose();
    if (!this.part) this.mesh.geometry.dispose();
    this.mesh.material.dispose();
  }
}
