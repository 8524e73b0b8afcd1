import type { Quaternion } from "three";
import type { CheckPlate } from "../../../engine/bed-records";
import type { Rectangle } from "../../../engine/records";
import type { SupportWant } from "../../../geometry/held-triangles";
import type { ReviewGeometry, Size3, VolumeKind } from "../../../protocol";
import type { BedLook } from "../../view3d/plate";
import type { CheckAnswer, Problems } from "../engine-calls/check";
import type { MarkReports } from "./marks/mark-reports";

// What the page gives the scene to draw, and what the scene tells it. Places are in mm on their plate.

/** What the pointer does to parts. */
export type Mode = "move" | "lay" | "add" | "remove" | "erase" | "mark";

export interface PlateShape {
  width: number;
  depth: number;
  /** How high it prints; 0 when that is not known. */
  height: number;
  keepOut: Rectangle[];
  /** What is to stay free around a prime tower. */
  gap: number;
  look: BedLook | undefined;
}

export interface Volume {
  id: string;
  kind: VolumeKind;
  sha: string;
}

export interface PartShape extends SupportWant {
  id: string;
  /** The hash of its mesh; may be empty. */
  sha: string;
  /** In its own frame; none where its record does not tell. */
  size?: Pick<Size3, "x" | "y" | "z"> | undefined;
  name: string;
  /** Its own turn, before `yaw`. */
  rotation: Quaternion;
  /** In degrees, counter-clockwise seen from above. */
  yaw: number;
  /** Where the low corner of its footprint's box stands. */
  x: number;
  y: number;
  color: string;
  threshold: number;
  volumes: readonly Volume[];
}

export interface PlateSpec {
  id: string;
  name: string;
  /** How many parts its label tells of. */
  parts: number;
  shape: PlateShape;
  items: PartShape[];
  /** The slicer's own supports; `key` names the slice. */
  slice?: { key: string; geometry: ReviewGeometry } | undefined;
}

/** Where a part went. */
export interface PlaceChange {
  id: string;
  plate: string;
  x: number;
  y: number;
  yaw: number;
  /** Only when it was laid on a face. */
  rotation?: Quaternion;
}

/** Triangles that a person painted. */
export interface Paint {
  added: number[];
  removed: number[];
}

/** Words beside the pointer, at a place in the view in px. */
export interface SceneHint {
  text: string;
  x: number;
  y: number;
  /** They stand to the left of it. */
  left: boolean;
}

/** Where a plate's front edge is seen, in px. */
export interface PlateLabel {
  id: string;
  name: string;
  parts: number;
  x: number;
  y: number;
}

export type Triple = [x: number, y: number, z: number];

/**
 * What the scene tells the page. Edits show in the scene at once; a promise given back for one says
 * when the plates given hold it, or that they will not.
 */
export interface BedSceneEvents {
  select: (parts: string[]) => void;
  change: (places: PlaceChange[]) => unknown;
  /** `mesh` is the hash of the one whose triangles these are. */
  paint: (parts: Map<string, Paint & { mesh: string }>) => unknown;
  mark: MarkReports["place"];
  marking: MarkReports["live"];
  editingMark: MarkReports["editing"];
  /** A face was chosen for the engraved id: a point and the normal, in the part's own frame. */
  markOn: (part: string, point: Triple, normal: Triple) => void;
  hint: (hint: SceneHint | undefined) => void;
  remove: (parts: string[]) => void;
  duplicate: (parts: string[]) => void;
  escape: () => void;
  plate: (id: string) => void;
  labels: (labels: PlateLabel[]) => void;
  check: (plates: CheckPlate[]) => Promise<CheckAnswer>;
  problems: (problems: Problems) => void;
}
