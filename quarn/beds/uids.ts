import { randomInt } from "node:crypto";
import type { Bed, BedItem } from "../../protocol";
import { isUid } from "../../rules/uids";
import { once } from "../once";
import type { Quarn } from "../quarn";
import { invalid } from "../refusals";
import { plain, type Table } from "../table";

/** Without letters and digits that are mistaken for one another once they are cut. */
const LETTERS = "abcdefghjkmnpqrstuvwxyz23456789";
const LENGTH = 5;

/** An id that follows from a hash, for parts that are to have the same one at each start. */
export const uidFrom = (hash: string): string =>
  Array.from(
    Buffer.from(hash, "hex").subarray(0, LENGTH),
    (byte) => LETTERS[byte % LETTERS.length],
  ).join("");

type Reserved = { id: string; item: string };

/** The ids that are cut into printed copies: each belongs to one item for good. */
class Uids {
  readonly #quarn: Quarn;
  readonly #owners: Table<Reserved>;
  /** What quarn chose for an item, which it gets again when its own id is taken off. */
  readonly #chosen: Table<{ id: string; uid: string }>;

  constructor(quarn: Quarn) {
    this.#quarn = quarn;
    this.#owners = quarn.records.table("uids", plain());
    this.#chosen = quarn.records.table("chosen uids", plain());
  }

  /**
   * Gives every engraved item of these beds its id. The beds are as they are to be, so ids may
   * change places among them; `others` says whether a bed is not one of them.
   */
  settle(beds: readonly Bed[], isOther: (bed: Bed) => boolean): Bed[] {
    const items = beds.flatMap((bed) => bed.items).filter((item) => item.uid);
    const holders = new Map<string, string>();
    for (const item of items) {
      if (!item.uidCustom || !item.engrave) continue;
      const uid = item.uid.toLowerCase();
      if (!isUid(uid)) throw invalid("An id holds letters, digits and hyphens, up to 64 of them");
      const owner = this.#owners.get(uid)?.item ?? item.id;
      if (
        items.some((other) => other !== item && other.uid.toLowerCase() === uid) ||
        (owner !== item.id && this.#isOnBed(owner, uid, isOther))
      )
        throw invalid(`Another part already has the id ${uid.toUpperCase()}`);
      holders.set(uid, item.id);
    }
    return beds.map((bed) => {
      const items = bed.items.map((item) => this.#settled(item, holders));
      return items.every((item, i) => item === bed.items[i]) ? bed : { ...bed, items };
    });
  }

  #isOnBed(itemId: string, uid: string, isOther: (bed: Bed) => boolean): boolean {
    return this.#quarn.beds
      .list()
      .some((bed) => isOther(bed) && bed.items.some((it) => it.id === itemId && it.uid === uid));
  }

  #settled(item: BedItem, holders: Map<string, string>): BedItem {
    if (!item.engrave && !item.uid) return item;
    if (item.uidCustom && item.engrave) {
      const uid = item.uid.toLowerCase();
      this.#owners.put({ id: uid, item: item.id });
      return uid === item.uid ? item : { ...item, uid };
    }
    const owner = this.#owners.get(item.uid)?.item ?? item.id;
    if (item.uid && owner === item.id && !holders.has(item.uid)) {
      holders.set(item.uid, item.id);
      this.#owners.put({ id: item.uid, item: item.id });
      return item;
    }
    const uid = item.engrave ? this.#reserve(item.id, holders) : "";
    return { ...item, uid, uidCustom: false };
  }

  #reserve(itemId: string, holders: Map<string, string>): string {
    const before = this.#chosen.get(itemId)?.uid;
    const isFree = (uid: string) =>
      !holders.has(uid) && (this.#owners.get(uid)?.item ?? itemId) === itemId;
    let uid = before && isFree(before) ? before : "";
    while (!uid) {
      const next = Array.from({ length: LENGTH }, () => LETTERS[randomInt(LETTERS.length)]).join(
        "",
      );
      if (!this.#owners.has(next)) uid = next;
    }
    holders.set(uid, itemId);
    this.#owners.put({ id: uid, item: itemId });
    this.#chosen.put({ id: itemId, uid });
    return uid;
  }
}

export const uidsOf = once((quarn) => new Uids(quarn));
