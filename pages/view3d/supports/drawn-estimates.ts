import { BufferAttribute, BufferGeometry } from "three";
import type { SupportRequest } from "../../../geometry/held-triangles";
import { estimateSupports } from "./estimate";

/** With more estimates than this, the oldest that no part carries go. */
const KEEP = 128;

/** An estimate, shared by all parts that lie alike and want the same. */
export interface Drawn {
  body: BufferGeometry;
  lines: BufferGeometry;
  /** How many parts carry it. */
  users: number;
}

/** The estimates of a view, also some that no part carries now: they may be wanted again. */
export class Estimates {
  readonly #drawn = new Map<string, Drawn>();

  /** The estimate for one more part, made if there is none. */
  carry(key: string, wanted: SupportRequest): Drawn {
    const drawn = this.#drawn.get(key) ?? draw(wanted);
    this.#drawn.set(key, drawn);
    drawn.users++;
    this.#forget();
    return drawn;
  }

  dispose(): void {
    for (const drawn of this.#drawn.values()) free(drawn);
    this.#drawn.clear();
  }

  #forget(): void {
    for (const [key, drawn] of this.#drawn) {
      if (this.#drawn.size <= KEEP) return;
      if (drawn.users > 0) continue;
      free(drawn);
      this.#drawn.delete(key);
    }
  }
}

function draw(wanted: SupportRequest): Drawn {
  const { body, lines } = estimateSupports(wanted);
  return { body: geometryOf(body), lines: geometryOf(lines), users: 0 };
}

const geometryOf = (points: Float32Array) =>
  new BufferGeometry().setAttribute("position", new BufferAttribute(points, 3));

function free({ body, lines }: Drawn): void {
  body.dispose();
  lines.dispose();
}

/** Whether it is the same part, turned the same way. */
export function liesAlike(a: SupportRequest, b: SupportRequest): boolean {
  return placeOf(a) === placeOf(b);
}

function placeOf({ part, turn: { x, y, z, w }, lowest }: SupportRequest): string {
  const turn = [x, y, z, w].map((number) => number.toFixed(6));
  return [part.geometry.uuid, ...turn, lowest.toFixed(4)].join("|");
}

/** Requests with the same key have the same estimate. */
export function keyOf(request: SupportRequest): string {
  const { style, threshold, automatic, faces, below, added, removed } = request.want;
  const wants = [style, threshold, automatic, faces, below, hash(added), hash(removed)];
  return `${placeOf(request)}|${wants.join("|")}`;
}

/** A list's length and a hash of it, so that a long one needs no long key. */
function hash(triangles: readonly number[]): string {
  let hash = 2166136261;
  for (const triangle of triangles) hash = Math.imul(hash ^ triangle, 16777619);
  return `${triangles.length}:${hash >>> 0}`;
}
