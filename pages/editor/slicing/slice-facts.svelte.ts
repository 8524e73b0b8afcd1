import { type Bed, type ReviewGeometry, SliceState } from "../../../protocol";
import { slices } from "../../server/transport";
import { geometryOf } from "../../view3d/supports/review";

const RETRY_MS = 5000;

/** The bed's slice was made of the bed as it is; `settled` is whether all that was done to it is saved. */
export function sliceCurrent(bed: Bed, settled: boolean): boolean {
  return settled && !bed.stale && bed.sliceState === SliceState.READY && bed.sliceId !== "";
}

/** What is known of slices beside what their beds say, by slice. */
export class SliceFacts {
  /** What there is to draw of them; undefined where there is nothing. */
  drawings = $state.raw<ReadonlyMap<string, ReviewGeometry | undefined>>(new Map());
  /** When they were finished, in milliseconds; 0 when not known. */
  finished = $state.raw<ReadonlyMap<string, number>>(new Map());
  readonly #asked = new Set<string>();
  /** By bed, the slice asked for last. */
  readonly #latest = new Map<string, string>();

  /** Reads the facts of a bed's slice, once, and forgets those of the one before. */
  want({ id: bed, sliceId, summary }: Bed): void {
    if (!sliceId) return;
    const before = this.#latest.get(bed);
    this.#latest.set(bed, sliceId);
    if (before && before !== sliceId) this.#forget(before);
    if (this.#asked.has(sliceId)) return;
    this.#asked.add(sliceId);
    void this.#draw(sliceId, summary?.review?.geometrySha256 ?? "");
    void this.#date(sliceId);
  }

  #forget(id: string): void {
    // A copy of a bed has its slice, too.
    if ([...this.#latest.values()].includes(id)) return;
    this.#asked.delete(id);
    this.drawings = without(this.drawings, id);
    this.finished = without(this.finished, id);
  }

  /** Tried until it was read: whoever shows the bed says meanwhile that it is. */
  async #draw(id: string, sha256: string): Promise<void> {
    try {
      const drawing = sha256 ? await geometryOf(sha256) : undefined;
      if (this.#asked.has(id)) this.drawings = new Map(this.drawings).set(id, drawing);
    } catch {
      setTimeout(() => this.#asked.has(id) && this.#draw(id, sha256), RETRY_MS);
    }
  }

  async #date(id: string): Promise<void> {
    try {
      const { slice } = await slices.getSlice({ id });
      const at = Number(slice?.finishedAt || slice?.createdAt || 0);
      if (this.#asked.has(id)) this.finished = new Map(this.finished).set(id, at);
    } catch {
      // Whoever shows it does without.
    }
  }
}

function without<Value>(facts: ReadonlyMap<string, Value>, id: string): Map<string, Value> {
  const others = new Map(facts);
  others.delete(id);
  return others;
}

export const sliceFacts = new SliceFacts();
