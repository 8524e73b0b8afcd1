import type { Bed } from "../../../protocol";
import { keep } from "../../server/compare";
import { isMissing } from "../../server/freshness";
import { beds } from "../../server/transport";

/** A set as a save sends it. */
export interface SentSet {
  groupId: string;
  version: number;
  beds: Bed[];
}

/**
 * The sets that a document is about: the beds of one folder together, one at the top by itself. It
 * stays about one of which the server has nothing at the moment, for that may come back. A bed at the
 * top that gets a second plate goes into a folder of its own with it.
 */
export class Sets {
  /** In the order in which their plates are shown: that of the bed asked for first. */
  ids: string[] = [];
  /** Those asked for together; none for the bed's own. */
  readonly view: readonly string[];
  /** The versions they were last read or saved at. */
  readonly #versions = new Map<string, number>();
  /** Where the beds of former sets are now. */
  readonly #moved = new Map<string, string>();

  /** The set of the bed asked for may not be known yet. */
  constructor(own: string | undefined, view: readonly string[]) {
    this.view = view;
    this.#begin(own);
  }

  #begin(own: string | undefined): void {
    if (own) this.ids = [...new Set([own, ...this.view])];
  }

  /** What the server has of them, and of those that these plates are in now. */
  async read(plates: readonly string[]): Promise<Bed[]> {
    const known = this.ids;
    const list = await listed("groupIds", known);
    const there = new Set(list.map(({ id }) => id));
    const ids = [...new Set(plates)].filter((id) => !there.has(id));
    const elsewhere = await listed("ids", ids);
    if (elsewhere.length === 0) return list;
    if (known.length === 0) this.#begin(elsewhere[0]?.groupId);
    const groupIds = [...new Set([...elsewhere.map(({ groupId }) => groupId), ...this.ids])];
    return listed("groupIds", groupIds);
  }

  /**
   * Takes plates as they were read, of the sets known so far and others or of `only` one: set by set,
   * in each from the oldest to the newest.
   */
  take(list: readonly Bed[], only = ""): Bed[] {
    const others = list.map(({ groupId }) => groupId).filter((id) => !this.ids.includes(id));
    this.ids = only ? [only] : [...new Set([...others, ...this.ids])];
    const plates = list.filter(({ groupId }) => this.ids.includes(groupId));
    this.#versions.clear();
    for (const plate of plates) this.#note(plate);
    const place = new Map(this.ids.map((id, i) => [id, i]));
    const placeOf = ({ groupId }: Bed) => place.get(groupId) ?? place.size;
    return plates.sort((a, b) => placeOf(a) - placeOf(b) || Number(a.createdAt - b.createdAt));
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
    const ids = [...this.ids, ...sent.map(({ groupId }) => groupId)];
    this.ids = [...new Set(ids.map((id) => this.since(id)))];
    return now;
  }

  /** What a set is since it was saved here. */
  since(groupId: string): string {
    return this.#moved.get(groupId) ?? groupId;
  }

  /** What was to go into empty ones of these sets cannot: their folder, or their bed, is gone from there. */
  leave(sent: readonly SentSet[]): void {
    const left = new Set(sent.filter(({ version }) => version === 0).map(({ groupId }) => groupId));
    this.ids = this.ids.filter((id) => !left.has(id));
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
      const folder = groupId === moved ? moved : "";
      return { ...plate, groupId, folderId: neighbor ? neighbor.folderId : folder };
    });
  }
}

/** The beds that there are of those asked for. A server may refuse to list any where one of them is gone. */
async function listed(by: "ids" | "groupIds", asked: readonly string[]): Promise<Bed[]> {
  if (asked.length === 0) return [];
  try {
    return (await beds.listBeds({ [by]: asked })).beds;
  } catch (failure) {
    if (!isMissing(failure)) throw failure;
    const each = asked.length > 1 ? asked.map((id) => listed(by, [id])) : [];
    return (await Promise.all(each)).flat();
  }
}
