import { untrack } from "svelte";
import { type Bed, type ReviewGeometry, SliceState } from "../../../protocol";
import { slices } from "../../server/transport";
import { geometryOf } from "../../view3d/supports/review";

const RETRY_MS = 5000;

/** The bed's slice was made of the bed as it is; `settled` is whether all that was done to it is saved. */
export function sliceCurrent(bed: Bed, settled: boolean): boolean {
  return settled && !bed.stale && bed.sliceState === SliceState.READY && bed.sliceId !== "";
}

/** So many slices are remembered, unless more are on view: one that leaves much hanging has many supports. */
const KEPT = 16;

/** What is known of slices beside what their beds say, by slice. */
export class SliceFacts {
  /** What there is to draw of them; undefined where there is nothing. */
  drawings = $state.raw<ReadonlyMap<string, ReviewGeometry | undefined>>(new Map());
  /** When they were finished, in milliseconds; 0 when not known. */
  finished = $state.raw<ReadonlyMap<string, number>>(new Map());
  /** By slice, how many show it; the one asked for longest ago first. */
  readonly #users = new Map<string, number>();

  /** Reads the facts of a bed's slice, which stay at least until the function given back is called. */
  want({ sliceId: id, summary }: Bed): () => void {
    if (!id) return () => {};
    const users = this.#users.get(id);
    this.#users.delete(id);
    this.#users.set(id, (users ?? 0) + 1);
    if (users === undefined)
      untrack(() => {
        this.#forgetOld();
        void this.#draw(id, summary?.review?.geometrySha256 ?? "");
        void this.#date(id);
      });
    return () => void this.#users.set(id, (this.#users.get(id) ?? 1) - 1);
  }

  #forgetOld(): void {
    for (const [id, users] of this.#users) {
      if (this.#users.size <= KEPT) return;
      if (users > 0) continue;
      this.#users.delete(id);
      this.drawings = without(this.drawings, id);
      this.finished = without(this.finished, id);
    }
  }

  /** Tried until it was read: whoever shows the bed says meanwhile that it is. */
  async #draw(id: string, sha256: string): Promise<void> {
    try {
      const drawing = sha256 ? await geometryOf(sha256) : undefined;
      if (this.#users.has(id)) this.drawings = new Map(this.drawings).set(id, drawing);
    } catch {
      setTimeout(() => this.#users.has(id) && this.#draw(id, sha256), RETRY_MS);
    }
  }

  async #date(id: string): Promise<void> {
    try {
      const { slice } = await slices.getSlice({ id });
      const at = Number(slice?.finishedAt || slice?.createdAt || 0);
      if (this.#users.has(id)) this.finished = new Map(this.finished).set(id, at);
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
