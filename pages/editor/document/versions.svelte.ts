import type { Bed, BedVersion } from "../../../protocol";
import { keep } from "../../server/compare";
import { beds } from "../../server/transport";
import type { EditedPlates } from "./edited-plates.svelte";

/** The versions of the set of the plate open. */
export class Versions {
  list = $state.raw<BedVersion[]>([]);
  /** The number of the one that the plates are at. */
  current = $state(0);
  readonly #plates: EditedPlates;
  /** The set that they are of. */
  #of = "";
  #reading: { for: string; done: Promise<void> } | undefined;

  constructor(plates: EditedPlates) {
    this.#plates = plates;
  }

  /** The one before another, if nobody else has changed anything since; 0 for none. */
  before(number: number): number {
    const since = this.list.filter((version) => version.number > number);
    const isThere = this.list.some((version) => version.number === number - 1);
    return isThere && since.every(({ by }) => by === since[0]?.by) ? number - 1 : 0;
  }

  /** Reads them, once for each that the plates are at. Where that fails, those last read stay. */
  read(): Promise<void> {
    const { setId, bed } = this.#plates;
    const at = `${setId} ${bed?.version}`;
    // A set without plates does not say which it is at.
    if (bed && this.#reading?.for === at) return this.#reading.done;
    const done = this.#read(setId, () => this.#reading === reading);
    const reading = { for: at, done };
    this.#reading = reading;
    done.catch(() => {
      if (this.#reading === reading) this.#reading = undefined;
    });
    return done;
  }

  /** `isNewest` is whether nothing was asked since: answers may come in another order. */
  async #read(groupId: string, isNewest: () => boolean): Promise<void> {
    if (!groupId) return;
    if (groupId !== this.#of) {
      // Nobody may go back to a version of another set.
      this.list = [];
      this.current = 0;
    }
    this.#of = groupId;
    const { versions, current } = await beds.listBedVersions({ groupId });
    if (groupId !== this.#plates.setId || !isNewest()) return;
    this.list = keep(this.list, versions);
    this.current = current;
  }
}

/** Takes a deleted set back to what it was, and gives its beds; none where there is nothing to go back to. */
export async function broughtBack(groupId: string): Promise<Bed[]> {
  const { versions, current: version } = await beds.listBedVersions({ groupId });
  const number = version - 1;
  if (!versions.some((one) => one.number === number)) return [];
  return (await beds.restoreBedVersion({ groupId, number, version })).beds;
}
