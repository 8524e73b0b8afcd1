import type { Bed } from "../../../protocol";
import { keep } from "../../server/compare";

/** A set as a save sends it. */
export interface SentSet {
  groupId: string;
  version: number;
  beds: Bed[];
}

/**
 * The sets that plates belong to: the beds of one folder together, one at the top by itself. A bed at
 * the top that gets a second plate goes into a folder of its own with it.
 */
export class Sets {
  ids: string[];
  /** The versions they were last read or saved at. */
  readonly #versions = new Map<string, number>();
  /** Where the beds of former sets are now. */
  readonly #moved = new Map<string, string>();

  constructor(ids: readonly string[]) {
    this.ids = [...new Set(ids)];
  }

  /** Takes plates as they were read: set by set, in each from the oldest to the newest. */
  read(plates: readonly Bed[]): Bed[] {
    this.#versions.clear();
    for (const plate of plates) this.#note(plate);
    const place = new Map(this.ids.map((id, i) => [id, i]));
    const placeOf = ({ groupId }: Bed) => place.get(groupId) ?? place.size;
    return plates.toSorted((a, b) => placeOf(a) - placeOf(b) || Number(a.createdAt - b.createdAt));
  }

  /** What to send for the server to have other plates than it has. */
  changed(held: readonly Bed[], plates: readonly Bed[]): SentSet[] {
    const [was, will] = [new Set(held), new Set(plates)];
    const changed = [
      ...plates.filter((plate) => !was.has(plate)),
      ...held.filter((plate) => !will.has(plate)),
    ];
    return [...new Set(changed.map(({ groupId }) => groupId))].map((groupId) => ({
      groupId,
      version: this.#versions.get(groupId) ?? 0,
      beds: plates.filter((plate) => plate.groupId === groupId),
    }));
  }

  /** The plates that were sent, as the server's answer has them. */
  saved(plates: readonly Bed[], sent: readonly SentSet[], answer: readonly Bed[]): Bed[] {
    const said = new Map(answer.map((plate) => [plate.id, plate]));
    for (const { groupId } of sent) this.#versions.delete(groupId);
    const now = plates.map((plate) => {
      const saved = said.get(plate.id);
      if (!saved) return plate;
      if (saved.groupId !== plate.groupId) this.#moved.set(plate.groupId, saved.groupId);
      this.#note(saved);
      return keep(plate, saved);
    });
    this.ids = [...new Set(this.ids.map((id) => this.#moved.get(id) ?? id))];
    return now;
  }

  #note({ groupId, version }: Bed): void {
    this.#versions.set(groupId, Math.max(version, this.#versions.get(groupId) ?? 0));
  }

  /**
   * The plates, each in a set that is there: one that comes back may have lost its own. Where there is
   * none any more, they begin one at the top.
   */
  homed(plates: Bed[]): Bed[] {
    if (plates.every(({ groupId }) => this.ids.includes(groupId))) return plates;
    return plates.map((plate) => {
      if (this.ids.includes(plate.groupId)) return plate;
      const moved = this.#moved.get(plate.groupId) ?? "";
      const groupId = this.ids.includes(moved) ? moved : (this.ids[0] ?? plates[0]?.id ?? plate.id);
      if (groupId === plate.groupId) return plate;
      const neighbor = plates.find((other) => other.groupId === groupId);
      return { ...plate, groupId, folderId: neighbor ? neighbor.folderId : moved };
    });
  }
}
