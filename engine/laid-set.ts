import { apartOn, colorOf, neatened, type Share, type Site } from "./lay-on-one";
import { inTurn, platesIn, spread } from "./lay-on-several";
import type { Meshes } from "./meshes";
import { pieceOf } from "./pieces";
import type { EngineBed, EngineItem, LaidBed, Place } from "./records";
import { CELL } from "./stance";
import { STRAIGHT } from "./turn";

/** How much of a plate parts cover at best. */
const FULLEST = 0.96;

interface Lying {
  item: EngineItem;
  place?: Place;
}

interface LaidPlate {
  bed: EngineBed;
  /** For a new plate: the given one that it is made like. */
  like?: string;
  lying: Lying[];
}

/** The plates of a set while parts are laid out on them. */
export class LaidSet {
  #plates: LaidPlate[];
  readonly #meshes: Meshes;
  /** The plates that parts came from; those of a plate keep the order in which they were given. */
  readonly #homes: Map<string, EngineBed>;
  /** New plates thought of, also those that came to nothing: each has a name of its own. */
  #made = 0;

  constructor(beds: EngineBed[], meshes: Meshes) {
    this.#meshes = meshes;
    this.#homes = new Map(beds.flatMap((bed) => bed.items.map(({ id }) => [id, bed])));
    this.#plates = beds.map((bed) => ({
      bed,
      lying: bed.items.map((item) => ({ item, place: item.place })),
    }));
  }

  /** Takes parts off their plates, to be laid out. */
  take(items: EngineItem[]): void {
    const ids = new Set(items.map(({ id }) => id));
    for (const plate of this.#plates) {
      plate.lying = plate.lying.filter(({ item }) => !ids.has(item.id));
    }
  }

  /** Those of the plates on which nothing lies. */
  empty(beds: EngineBed[]): EngineBed[] {
    const used = new Set(
      this.#plates.filter(({ lying }) => lying.length > 0).map(({ bed }) => bed),
    );
    return beds.filter((bed) => !used.has(bed));
  }

  /** Lays parts on these plates, and on new ones made like another after the last. */
  lay(items: EngineItem[], beds: EngineBed[], like = beds.at(-1) as EngineBed): void {
    this.#keep(this.#shares(items, beds, [], like), items);
  }

  /** Lays parts on one plate, and what has no room there on those after it and then on new ones. */
  layOn(bed: EngineBed, items: EngineItem[]): void {
    this.#keep(this.#shares(items, [bed], this.#after(bed), bed), items);
  }

  /** The same; answers the first of the gaps with which a plate fewer would do. */
  layClosely(items: EngineItem[], beds: EngineBed[], gaps: number[]): number | undefined {
    const like = beds.at(-1) as EngineBed;
    const after = beds.length === 1 ? this.#after(like) : [];
    const shares = this.#shares(items, beds, after, like);
    const covered = shares
      .flatMap(({ laid }) => laid)
      .reduce((sum, { piece }) => sum + piece.area * CELL * CELL, 0);
    const fewer = platesIn(shares) - 1;
    const saving = gaps.find((gap) => {
      const closely = (bed: EngineBed) => ({ ...bed, gap });
      if (apartOn(closely(like)) >= apartOn(like)) return false;
      if (covered > FULLEST * fewer * like.room.w * like.room.h) return false;
      const [on, over] = [beds.map(closely), after.map(closely)];
      return platesIn(this.#shares(items, on, over, closely(like), inTurn)) <= fewer;
    });
    this.#keep(shares, items);
    return saving;
  }

  #keep(shares: Share[], items: EngineItem[]): void {
    const known = new Map(items.map((item) => [item.id, item]));
    const isNew = items.every(({ place }) => !place);
    for (const share of shares) {
      const { lying } = this.#plateOf(share.site);
      for (const { piece, stance, x, y } of neatened(share, isNew)) {
        const item = known.get(piece.id) as EngineItem;
        lying.push({ item, place: { x: round(x), y: round(y), yaw: stance.yaw } });
      }
    }
  }

  #plateOf({ bed, like }: Site): LaidPlate {
    const known = this.#plates.find((plate) => plate.bed.id === bed.id);
    if (known) return known;
    const plate = { bed, like, lying: [] };
    this.#plates.push(plate);
    return plate;
  }

  /** The plates after one that may take its parts, which print there as they would on it. */
  #after(bed: EngineBed): EngineBed[] {
    return this.#plates
      .slice(this.#plates.findIndex((plate) => plate.bed.id === bed.id) + 1)
      .filter(({ lying }) => lying.every(({ place }) => place))
      .map((plate) => plate.bed)
      .filter((other) => other.held && colorOf({}, other) === colorOf({}, bed));
  }

  #shares(
    items: EngineItem[],
    beds: EngineBed[],
    after: EngineBed[],
    like: EngineBed,
    way = spread,
  ): Share[] {
    // The roomiest first: it may take what several others would.
    const sites = [...beds.toSorted((a, b) => sizeOf(b) - sizeOf(a)), ...after];
    const { room, brim } = sites[0] ?? like;
    const pieces = items.map((item) => {
      const yaw = this.#yawOfTwin(item, beds);
      const color = colorOf(item, this.#homes.get(item.id) ?? like);
      return pieceOf(item, this.#meshes.get(item.mesh), color, room, brim, yaw);
    });
    return way(
      pieces,
      sites.map((bed) => this.#site(bed)),
      (color) => this.#newSite(beds.findLast((bed) => colorOf({}, bed) === color) ?? like),
    );
  }

  #newSite(like: EngineBed): Site {
    this.#made++;
    return {
      bed: { ...like, id: `new plate ${this.#made}`, items: [] },
      like: like.id,
      standing: [],
    };
  }

  /** A new part stands as another of its kind does that a person may have turned. */
  #yawOfTwin(item: EngineItem, beds: EngineBed[]): number | undefined {
    if (item.place) return undefined;
    const look = ({ mesh, rotation = STRAIGHT }: EngineItem) => JSON.stringify([mesh, rotation]);
    return this.#plates
      .filter(({ bed }) => beds.some(({ id }) => id === bed.id))
      .flatMap(({ lying }) => lying)
      .findLast((other) => other.place && look(other.item) === look(item))?.place?.yaw;
  }

  #site(bed: EngineBed): Site {
    const lying = this.#plates.find((plate) => plate.bed.id === bed.id)?.lying ?? [];
    return {
      bed,
      standing: lying.flatMap(({ item, place }) => {
        if (!place) return [];
        const mesh = this.#meshes.get(item.mesh);
        const stance = mesh.stance(item.rotation ?? STRAIGHT, place.yaw);
        return [{ stance, place, color: colorOf(item, bed) }];
      }),
    };
  }

  drop(beds: EngineBed[]): void {
    const gone = new Set(beds);
    this.#plates = this.#plates.filter(({ bed }) => !gone.has(bed));
  }

  /** The plates with all their parts; those put there without a place are given one. */
  finish(): LaidBed[] {
    for (const { bed, lying } of [...this.#plates]) {
      const loose = lying.filter(({ place }) => !place).map(({ item }) => item);
      if (loose.length === 0) continue;
      this.take(loose);
      this.layOn(bed, loose);
    }
    const order = new Map([...this.#homes.keys()].map((id, i) => [id, i]));
    const at = ({ item }: Lying) => order.get(item.id) ?? order.size;
    return this.#plates.map(({ bed, like, lying }) => ({
      id: bed.id,
      ...(like && { like }),
      items: lying
        .toSorted((a, b) => at(a) - at(b))
        .map(({ item: { id, rotation }, place }) => ({ id, place, rotation })),
    }));
  }
}

const sizeOf = ({ room: { w, h } }: EngineBed) => w * h;

/** To a thousandth of a millimetre. */
const round = (mm: number): number => Math.round(mm * 1000) / 1000;
