import { type Bed, BedSchema, BedService } from "../../protocol";
import { soon } from "./debounce";
import { isMissing } from "./freshness";
import { readList } from "./long-lists";
import { COPIES } from "./offline-copies";
import { Slot } from "./slot.svelte";
import { folders as folderService } from "./transport";

/** Up to this many changed beds are read by themselves, more lead to a read of all. */
const MANY_BEDS = 12;

/** Every bed and folder, kept current by reading the beds that the stream tells of. */
export class LiveBeds {
  readonly beds = new Slot(COPIES.beds);
  readonly folders = new Slot(COPIES.folders);

  /** Changed beds that no read has covered yet. */
  #heard = new Set<string>();
  /** The next read must be of all beds. */
  #everything = true;

  /** The stream told of a changed bed or folder, or of several when the id is empty. */
  hear(id: string): void {
    const isFolder = this.folders.data?.some((other) => other.id === id);
    if (id && !isFolder) this.#heard.add(id);
    else this.#everything = true;
    if (this.#everything || this.#heard.size > MANY_BEDS) this.#foldersSoon();
    this.#bedsSoon();
  }

  readonly #foldersSoon = soon(() => this.#readFolders());
  readonly #bedsSoon = soon(() => {
    // Another read may have covered them meanwhile.
    if (this.#everything || this.#heard.size > 0) void this.beds.request(this.#read);
  });

  /** Reads all beds and folders again, or only the beds that are named. */
  async refresh(ids: readonly string[] = []): Promise<void> {
    if (ids.length > 0) {
      for (const id of ids) this.#heard.add(id);
      return this.beds.request(this.#read);
    }
    this.#everything = true;
    await Promise.all([this.beds.request(this.#read), this.#readFolders()]);
  }

  #readFolders(): Promise<void> {
    return this.folders.request(async () => (await folderService.listFolders({})).folders);
  }

  /**
   * The one reader of the beds. What it must read is decided when it starts, and is forgotten only
   * once it was read.
   */
  readonly #read = async (): Promise<Bed[]> => {
    const heard = this.#heard;
    const everything = this.#everything || heard.size === 0 || heard.size > MANY_BEDS;
    this.#heard = new Set();
    this.#everything = false;
    try {
      const ids = everything ? [] : [...heard];
      const beds = await readList(BedService.method.listBeds, { ids }, BedSchema, this.beds.known);
      return everything ? beds : this.#merged(heard, beds);
    } catch (error) {
      for (const id of heard) this.#heard.add(id);
      // It may refuse to list any where one of them is gone.
      const isGone = !everything && isMissing(error);
      this.#everything ||= everything || isGone;
      if (isGone) return this.#read();
      throw error;
    }
  };

  /** The beds as last told, with those asked for as they are now. */
  #merged(asked: Set<string>, answer: Bed[]): Bed[] {
    const now = new Map(answer.map((bed) => [bed.id, bed]));
    const told = this.beds.said ?? [];
    const beds = told.flatMap((bed) => (asked.has(bed.id) ? (now.get(bed.id) ?? []) : bed));
    const known = new Set(told.map(({ id }) => id));
    // Neither a bed we show nor one the server has: perhaps a new folder.
    if ([...asked].some((id) => !known.has(id) && !now.has(id))) this.hear("");
    for (const id of known) now.delete(id);
    for (const bed of now.values()) {
      const place = beds.findIndex(({ createdAt }) => createdAt < bed.createdAt);
      beds.splice(place < 0 ? beds.length : place, 0, bed);
    }
    return beds;
  }

  /** Shows a change of these beds at once and sends it; a refusal takes it back and is passed on. */
  change(ids: string[], apply: (bed: Bed) => Bed, send: () => Promise<unknown>): Promise<void> {
    const changed = new Set(ids);
    return this.beds.change(
      (beds) => beds.map((bed) => (changed.has(bed.id) ? apply(bed) : bed)),
      async () => {
        try {
          await send();
        } finally {
          for (const id of ids) this.#heard.add(id);
        }
      },
    );
  }
}
