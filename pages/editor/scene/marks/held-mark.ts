import { Matrix4, Plane, Vector3 } from "three";
import type { MarkPlace } from "../../../../protocol";
import { Face, faceTriangles, resize } from "../../marks/face";
import type { MarkShape } from "../../marks/item-marks.svelte";
import {
  type Box,
  boxAt,
  type FaceSpot,
  moved,
  nOf,
  originOf,
  sized,
  spotOf,
} from "../../marks/mark-place";
import type { PartView } from "../part-view";
import type { Press } from "../pointer";
import type { Stage } from "../stage";
import { vector } from "./mark-drawing";

interface HeldMarkEvents {
  /** Lies elsewhere or is larger now. */
  laid: (place: MarkPlace, box: Box) => void;
  /** Its cap height while it is sized. */
  sized: (cap: number) => void;
  /** It was let go: where it was taken to, if anywhere. */
  ended: (taken: { place: MarkPlace; box: Box } | undefined) => void;
}

/** Halvings of the way to where a mark cannot go, to bring it close to the edge that stops it. */
const NEARER = 7;
const hundredth = (mm: number) => Math.round(mm * 100) / 100;

/** A mark in the person's hand: carried over its face, or sized by its far corner. */
export class HeldMark implements Press {
  readonly takes = true;
  /** Its part. */
  readonly view: PartView;
  readonly #shape: MarkShape;
  readonly #kind: "move" | "scale";
  readonly #stage: Stage;
  readonly #face: Face;
  readonly #grab: FaceSpot;
  readonly #events: HeldMarkEvents;
  /** How far it has been carried. */
  #at: FaceSpot = { a: 0, b: 0 };
  #cap: number;

  constructor(
    stage: Stage,
    view: PartView,
    shape: MarkShape,
    kind: "move" | "scale",
    event: PointerEvent,
    events: HeldMarkEvents,
  ) {
    this.#shape = shape;
    this.#kind = kind;
    this.#stage = stage;
    this.view = view;
    this.#events = events;
    this.#cap = shape.place.capHeight;
    this.#face = faceUnder(view, shape.place);
    this.#grab = this.#spot(event) ?? this.#at;
  }

  move(event: PointerEvent): void {
    const spot = this.#spot(event);
    if (!spot) return;
    if (this.#kind === "move") {
      const to = { a: spot.a - this.#grab.a, b: spot.b - this.#grab.b };
      this.#at = carried(this.#face, this.#at, to, this.#shape.box, this.#cap);
    } else {
      const { box, place } = this.#shape;
      // How far along the box's diagonal the pointer is.
      const along = (spot.a * box.w + spot.b * box.h) / (box.w ** 2 + box.h ** 2);
      const { capHeight } = place;
      this.#cap = resize(this.#face, { a: 0, b: 0 }, box, capHeight, capHeight * along);
      this.#events.sized(this.#cap);
    }
    this.#events.laid(...this.#lying);
  }

  end(): void {
    const { capHeight } = this.#shape.place;
    const isElsewhere = this.#at.a !== 0 || this.#at.b !== 0 || this.#cap !== capHeight;
    this.#cap = hundredth(this.#cap);
    const [place, box] = this.#lying;
    this.#events.ended(isElsewhere ? { place, box } : undefined);
  }

  cancel(): void {
    this.#events.ended(undefined);
  }

  get #lying(): [MarkPlace, Box] {
    const { place, box } = this.#shape;
    const carried = moved(place, this.#at.a, this.#at.b);
    return [sized(carried, this.#cap), boxAt(box, place.capHeight, this.#cap)];
  }

  /** Where the pointer is on the face's plane, from the mark's corner as it was pressed. */
  #spot(event: PointerEvent): FaceSpot | undefined {
    const { place } = this.#shape;
    const { mesh } = this.view;
    mesh.updateWorldMatrix(true, false);
    const ray = this.#stage.view.ray(event).clone();
    ray.applyMatrix4(new Matrix4().copy(mesh.matrixWorld).invert());
    const origin = originOf(place);
    const plane = new Plane().setFromNormalAndCoplanarPoint(vector(nOf(place)), vector(origin));
    const point = ray.intersectPlane(plane, new Vector3());
    return point ? spotOf(place, origin, point) : undefined;
  }
}

function faceUnder({ part }: PartView, place: MarkPlace): Face {
  if (!part) return new Face([], [], place);
  const triangles = faceTriangles(part.normals, part.planes, nOf(place), originOf(place));
  return new Face(part.geometry.getAttribute("position").array, triangles, place);
}

/**
 * Where a mark comes that is carried towards `to`: there if it fits, or along one axis alone, or as
 * near as it gets on the way.
 */
export function carried(
  face: Pick<Face, "fits">,
  from: FaceSpot,
  to: FaceSpot,
  { w, h }: Box,
  cap: number,
): FaceSpot {
  const fits = ({ a, b }: FaceSpot) => face.fits(a, b, w, h, cap);
  const ways = [to, { a: to.a, b: from.b }, { a: from.a, b: to.b }];
  const there = ways.find(fits) ?? from;
  if (there === to) return to;
  let [near, far] = [there, to];
  for (const way of ["a", "b"] as const) {
    let [good, bad] = [near[way], far[way]];
    for (let i = 0; i < NEARER && good !== bad; i++) {
      const middle = (good + bad) / 2;
      if (fits({ ...near, [way]: middle })) good = middle;
      else bad = middle;
    }
    near = { ...near, [way]: good };
  }
  return near;
}
