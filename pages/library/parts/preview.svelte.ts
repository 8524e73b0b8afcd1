import { message } from "../../data/formats";
import { partOf } from "../../view3d/on-demand";

type PartMesh = Awaited<ReturnType<typeof partOf>>;

/** The mesh that a part is shown by. */
export class Preview {
  part = $state.raw<PartMesh>();
  reading = $state(false);
  /** Why it could not be read. */
  problem = $state("");
  #sha256 = "";

  /** Reads another mesh. The one that is shown stays as it is. */
  async show(sha256: string): Promise<void> {
    if (sha256 !== this.#sha256) await this.#read(sha256);
  }

  retry(): Promise<void> {
    return this.#read(this.#sha256);
  }

  /** An answer for a mesh that was left meanwhile is dropped. */
  async #read(sha256: string): Promise<void> {
    this.#sha256 = sha256;
    this.part = undefined;
    this.problem = "";
    this.reading = sha256 !== "";
    if (!sha256) return;
    try {
      const part = await partOf(sha256);
      if (this.#sha256 === sha256) this.part = part;
    } catch (failure) {
      if (this.#sha256 === sha256) this.problem = message(failure);
    }
    if (this.#sha256 === sha256) this.reading = false;
  }
}
