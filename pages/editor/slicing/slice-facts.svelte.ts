import { type Bed, type ReviewGeometry, SliceState } from "../../../protocol";
import { slices } from "../../server/transport";
import { geometryOf } from "../../view3d/supports/review";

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

  /** Reads the facts of a bed's slice, once. */
  want({ sliceId, summary }: Bed): void {
    if (!sliceId || this.#asked.has(sliceId)) return;
    this.#asked.add(sliceId);
    this.#draw(sliceId, summary?.review?.geometrySha256 ?? "");
    this.#date(sliceId);
  }

  async #draw(id: string, sha256: string): Promise<void> {
    try {
      const drawing = sha256 ? await geometryOf(sha256) : undefined;
      this.drawings = new Map(this.drawings).set(id, drawing);
    } catch {
      this.#asked.delete(id);
    }
  }

  async #date(id: string): Promise<void> {
    try {
      const { slice } = await slices.getSlice({ id });
      const at = Number(slice?.finishedAt || slice?.createdAt || 0);
      this.finished = new Map(this.finished).set(id, at);
    } catch {
      // Whoever shows it does without.
    }
  }
}

export const sliceFacts = new SliceFacts();
