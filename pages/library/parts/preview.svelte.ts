import { message } from "../../data/formats";
import { partOf } from "../../view3d/on-demand";

type PartMesh = Awaited<ReturnType<typeof partOf>>;

/** The mesh that a part is shown by. */
export class Preview {
  part = $state.raw<PartMesh>();
  reading = $state(false);
  error = $state("");
  #sha256 = "";

  /** Reads another mesh; an answer for one that was left meanwhile is dropped. */
  async show(sha256: string): Promise<void> {
    this.#sha256 = sha256;
    this.part = undefined;
    this.error = "";
    this.reading = sha256 !== "";
    if (!sha256) return;
    try {
      const part = await partOf(sha256);
      if (this.#sha256 === sha256) this.part = part;
    } catch (failure) {
      if (this.#sha256 === sha256) this.error = message(failure);
    }
    if (this.#sha256 === sha256) this.reading = false;
  }

  retry(): Promise<void> {
    return this.show(this.#sha256);
  }
}
