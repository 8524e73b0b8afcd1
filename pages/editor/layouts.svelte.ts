import { grouped } from "../../engine/grouped";
import { type Bed, type BedItem, BedState, type Placement } from "../../protocol";
import { message } from "../data/formats";
import { same } from "../server/compare";
import type { BedDocument } from "./document/bed-document.svelte";
import type { Run } from "./document/edited-plates.svelte";
import { turned } from "./engine-calls/from-engine";
import * as engine from "./engine-calls/layouts";
import { poolsOf } from "./engine-calls/pools";
import { timed } from "./log-times";
import type { QueueView } from "./queue/queue-view.svelte";
import { unturnedParts } from "./unturned-parts";

/** A layout that is done sooner shows no sign of its work. */
const QUIET_MS = 150;
/** When parts that could not be placed are tried again. */
const AGAIN_MS = 5000;

/** Lays out a plate among those of its set: the parts named, or all when none is. */
type Layer = (set: Bed[], plate: string, parts: string[]) => Promise<engine.Layout>;

interface Overflow {
  /** The plates that were laid out. */
  on: readonly string[];
  beside: readonly string[];
  parts: readonly string[];
}

/** Has the layout engine find parts their places on the plates. */
export class Layouts {
  /** What the last layout said; empty for nothing. */
  note = $state("");
  /** The room between parts, in mm, with which a plate fewer would do; 0 for none. */
  closer = $state(0);
  /** Plates of the sets that this would do for: a bed that gets its second plate goes into another one. */
  #closerIn: readonly string[] = [];
  /** Parts that the last layout of some plates found no room for beside others; they lie on other ones. */
  overflow = $state.raw<Overflow>();
  /** A layout that takes its time. */
  working = $state<"" | "arranged" | "oriented">("");
  /** Why parts without a place could not be given one the last time; empty when they were. */
  problem = $state("");
  #again: ReturnType<typeof setTimeout> | undefined;
  /** The plates whose meshes the engine was last told of. */
  #warmed: Bed[] = [];
  #newestLayout: Promise<void> | undefined;
  /** Parts that the engine works with and has no place for. */
  readonly #placeless = new Set<string>();
  /** Where the engine has put parts, by part. */
  readonly #laid = new Map<string, Placement | undefined>();
  /** How large the plates were that it has laid out, in mm², by plate. */
  readonly #sizes = new Map<string, number>();
  readonly #document: BedDocument;
  readonly #queueView: QueueView;

  constructor(document: BedDocument, queueView: QueueView) {
    this.#document = document;
    this.#queueView = queueView;
  }

  /** Has the engine read the plates' meshes before the first layout. */
  warm(): void {
    const { plates } = this.#document;
    if (plates !== this.#warmed) engine.warm(plates);
    this.#warmed = plates;
  }

  /**
   * Finds a place for parts that others put on a plate, or that came while the engine failed. It is no
   * step to take back, and is tried until the engine works.
   */
  async placeLoose(): Promise<void> {
    clearTimeout(this.#again);
    try {
      await this.#placeLoose();
      this.problem = "";
    } catch (failure) {
      this.problem = message(failure);
      this.#again = setTimeout(() => this.placeLoose(), AGAIN_MS);
    }
  }

  async #placeLoose(): Promise<void> {
    const unturned = unturnedParts();
    const isUnturned = ({ id, rotation }: BedItem) => !rotation && unturned.has(id);
    await this.#place((item) => !isUnturned(item), engine.arrange);
    await this.#place(isUnturned, engine.orient);
  }

  async #place(isMeant: (item: BedItem) => boolean, layer: Layer): Promise<void> {
    const looseOn = ({ items }: Bed) =>
      items.filter((item) => !item.placement && !this.#placeless.has(item.id) && isMeant(item));
    if (!this.#document.plates.some((plate) => looseOn(plate).length > 0)) return;
    await this.#document.aside(async (plates) => {
      const ids = plates.flatMap(looseOn).map(({ id }) => id);
      const on = plates.filter((plate) => looseOn(plate).length > 0).map(({ id }) => id);
      const placed = await this.#layEach(plates, on, ids, layer);
      for (const { id } of placed.flatMap(looseOn)) this.#placeless.add(id);
      return placed;
    });
  }

  /**
   * Whether a plate is larger than when it was laid out: once the server knows a part that the smallest
   * printer has no room for, it gives the plate that the others have.
   */
  get hasGrown(): boolean {
    return this.#document.plates.some(
      (plate) => sizeOf(plate) > (this.#sizes.get(plate.id) ?? Infinity),
    );
  }

  /**
   * Finds new room for parts that lie where they cannot print since they were laid out: others put
   * theirs in the same place, or the plate has grown. What a person has put somewhere stays there.
   */
  async placeMisplaced(): Promise<void> {
    const isLaid = ({ id, placement }: BedItem) => placement && same(placement, this.#laid.get(id));
    const run = async (plates: Bed[]) => {
      const laid = plates.filter(({ items }) => items.some(isLaid));
      const misplaced = laid.length > 0 ? await engine.misplaced(laid) : new Set();
      for (const plate of plates) this.#sizes.set(plate.id, sizeOf(plate));
      const ids = laid
        .flatMap(({ items }) => items.filter(isLaid))
        .map(({ id }) => id)
        .filter((id) => misplaced.has(id));
      const on = laid.filter(({ items }) => items.some(({ id }) => ids.includes(id)));
      return this.#layEach(
        plates,
        on.map(({ id }) => id),
        ids,
        engine.arrange,
      );
    };
    // Without the engine they stay, and are marked on the plate.
    await this.#document.aside(run).catch(() => {});
  }

  /**
   * Lays out all parts of these plates, of several together; or those named around the others,
   * wherever they are. Only plates that print alike share parts.
   */
  arrange(on: readonly string[], parts: readonly string[] = []): Promise<void> {
    const { arranging } = this.#queueView;
    return this.#layOut("arranged", on, parts, (set, plate, ids) =>
      engine.arrange(set, plate, ids, { pool: arranging }),
    );
  }

  /** The same, once they lie on the faces they print best on. */
  orient(on: readonly string[], parts: readonly string[] = []): Promise<void> {
    return this.#layOut("oriented", on, parts, engine.orient);
  }

  #layOut(
    what: "arranged" | "oriented",
    on: readonly string[],
    parts: readonly string[],
    layer: Layer,
  ): Promise<void> {
    if (parts.length === 0 && on.length > 1) return this.#layTogether(what, on);
    const plates = parts.length > 0 ? this.#document.platesOf(parts) : on;
    return this.#layout(what, (now) => this.#layEach(now, plates, parts, layer));
  }

  /**
   * Lays each set out on as few plates as hold it, or with `byPart` each part with its copies on
   * plates of its own.
   */
  arrangeAll(byPart = false): Promise<void> {
    return this.#layout("arranged", (plates) => this.#layAll(plates, byPart));
  }

  /** Takes the room between parts that the last layout proposed, and lays every plate out with it. */
  async useCloser(): Promise<void> {
    const partGap = this.closer;
    const on = this.#closerIn;
    if (!partGap) return;
    await this.#document.act("", (plates) => {
      const sets = plates.filter(({ id }) => on.includes(id)).map(({ groupId }) => groupId);
      return plates.map((plate) =>
        sets.includes(plate.groupId) && plate.settings
          ? { ...plate, settings: { ...plate.settings, partGap } }
          : plate,
      );
    });
    await this.arrangeAll();
  }

  async #layout(what: "arranged" | "oriented", run: Run): Promise<void> {
    this.note = "";
    this.closer = 0;
    this.overflow = undefined;
    const timer = setTimeout(() => {
      this.working = what;
    }, QUIET_MS);
    const layout = timed(what, () => this.#document.act(what, run));
    this.#newestLayout = layout;
    try {
      await layout;
    } finally {
      clearTimeout(timer);
      if (this.#newestLayout === layout) this.working = "";
    }
  }

  /** What a plate shares parts with: those of its set, or of the queue's view, that print as often. */
  #sharesWith({ id, groupId }: Bed, prints = this.#queueView.prints(id)): string {
    const { arranging, hidden } = this.#queueView;
    return [arranging && !hidden.has(id) ? "" : groupId, ...prints].join();
  }

  /** Plates not yet queued are laid out with all others, and in the queue's view all but those that print. */
  readonly #isLaidWithAll = ({ id, state }: Bed): boolean => {
    const { arranging, hidden } = this.#queueView;
    return arranging ? !hidden.has(id) && state !== BedState.PRINTING : state === BedState.HELD;
  };

  async #layAll(plates: Bed[], byPart: boolean): Promise<Bed[]> {
    const laidOut = plates.filter(this.#isLaidWithAll);
    let result = plates;
    for (const pool of poolsIn(grouped(laidOut, (plate) => this.#sharesWith(plate)))) {
      const [{ id: first }] = pool as [Bed];
      const laid = await engine.arrange(pool, first, [], { byPart, every: !byPart, pool: true });
      result = this.#withLayout(result, pool, laid);
    }
    return result;
  }

  /** Lays all parts of these plates out anew, over as few of them as hold them. */
  #layTogether(what: "arranged" | "oriented", on: readonly string[]): Promise<void> {
    return this.#layout(what, async (plates) => {
      const isFree = ({ id, state }: Bed) =>
        on.includes(id) && (state === BedState.HELD || state === BedState.QUEUED);
      // Each part prints as often as before.
      const printsOf = ({ id }: Bed) => this.#queueView.prints(id).join();
      let result = plates;
      for (const pool of poolsIn(grouped(plates.filter(isFree), printsOf))) {
        const lying = what === "oriented" ? await eachOnBestFaces(pool) : pool;
        const [{ id: first }] = pool as [Bed];
        const laid = await engine.arrange(lying, first, [], { every: true, pool: true });
        result = this.#withLayout(result, pool, laid);
      }
      this.overflow = overflowOf(on, plates, result);
      return result;
    });
  }

  /** Has the engine lay out plates, one after another: those of `ids` that are on each, or all parts. */
  async #layEach(
    plates: Bed[],
    on: readonly string[],
    ids: readonly string[],
    layer: Layer,
  ): Promise<Bed[]> {
    let result = plates;
    for (const id of on) {
      const plate = result.find((one) => one.id === id);
      const parts = plate?.items.map((item) => item.id).filter((item) => ids.includes(item)) ?? [];
      // Where those named are gone, none named would mean all of them.
      if (!plate || (ids.length > 0 && parts.length === 0)) continue;
      result = await this.#lay(result, id, (set) => layer(set, id, parts));
    }
    return result;
  }

  /** The plates with new parts put on one where there is room. */
  put(plates: Bed[], plate: string, parts: BedItem[]): Promise<Bed[]> {
    // They were in no queue: only where that is shown does it matter how often they print.
    const sharesWith = this.#queueView.arranging ? undefined : ({ groupId }: Bed) => groupId;
    return this.#lay(plates, plate, (set) => engine.put(set, plate, parts), sharesWith);
  }

  /**
   * The plates with one laid out among those that it shares parts with. What has no room there goes only
   * where it prints alike.
   */
  async #lay(
    plates: Bed[],
    id: string,
    layer: (set: Bed[]) => Promise<engine.Layout>,
    sharesWith = (plate: Bed) => this.#sharesWith(plate),
  ): Promise<Bed[]> {
    const on = plates.find((plate) => plate.id === id);
    const set = plates.filter((plate) => on && sharesWith(plate) === sharesWith(on));
    const pool = poolsOf(set).find((alike) => alike.some((plate) => plate.id === id)) ?? [];
    const laid = await layer(pool);
    this.overflow = overflowOf([id], pool, laid.plates);
    return this.#withLayout(plates, pool, laid, on && [on]);
  }

  /** Whether what lay on some plates would share plates again as all are laid out. */
  #staysTogether(from: Bed[], laid: Bed[]): boolean {
    const parts = new Set(from.flatMap(({ items }) => items.map(({ id }) => id)));
    const on = laid.filter(({ items }) => items.some(({ id }) => parts.has(id)));
    const [ready, later] = this.#queueView.prints(from[0]?.id ?? "");
    const groups = on.map((plate) =>
      // New ones will wait for later.
      this.#sharesWith(plate, this.#document.holds(plate.id) ? undefined : [0, ready + later]),
    );
    return on.every(this.#isLaidWithAll) && new Set(groups).size === 1;
  }

  /**
   * The plates with those of `set` as they were laid out, new ones after the last of their set. `from` are
   * those whose parts were.
   */
  #withLayout(
    plates: Bed[],
    set: Bed[],
    { plates: laid, note, closer }: engine.Layout,
    from = set,
  ): Bed[] {
    if (note && this.#staysTogether(from, laid)) {
      this.note = note;
      this.closer = closer;
      this.#closerIn = laid.map(({ id }) => id);
    }
    const were = new Set(set.flatMap(({ items }) => items));
    for (const item of laid.flatMap(({ items }) => items))
      if (!were.has(item)) this.#laid.set(item.id, item.placement);
    for (const plate of laid) this.#sizes.set(plate.id, sizeOf(plate));
    const now = new Map(laid.map((plate) => [plate.id, plate]));
    const result = plates.flatMap((plate) =>
      set.includes(plate) ? (now.get(plate.id) ?? []) : plate,
    );
    const known = new Set(set.map(({ id }) => id));
    for (const plate of laid.filter(({ id }) => !known.has(id))) {
      const last = result.findLastIndex(({ groupId }) => groupId === plate.groupId);
      result.splice(last < 0 ? result.length : last + 1, 0, plate);
    }
    return result;
  }
}

/** Plates that were emptied come last: what lies on the others stays on these, as far as it can. */
function poolsIn(groups: ReadonlyMap<string, Bed[]>): Bed[][] {
  const isBare = ({ items }: Bed) => Number(items.length === 0);
  return [...groups.values()]
    .flatMap(poolsOf)
    .map((pool) => pool.toSorted((a, b) => isBare(a) - isBare(b)));
}

/** What a layout of some plates has put on others, which was not there before. */
function overflowOf(on: readonly string[], before: Bed[], after: Bed[]): Overflow | undefined {
  const partsOn = (list: Bed[], isOn: boolean) =>
    list.flatMap(({ id, items }) => (on.includes(id) === isOn ? items.map((item) => item.id) : []));
  const wereElsewhere = new Set(partsOn(before, false));
  const parts = partsOn(after, false).filter((id) => !wereElsewhere.has(id));
  return parts.length > 0 ? { on, beside: partsOn(after, true), parts } : undefined;
}

const sizeOf = ({ plate }: Bed) => (plate?.width ?? 0) * (plate?.depth ?? 0);

/** The parts, each turned to the face that it prints best on. */
export async function onBestFaces(parts: BedItem[]): Promise<BedItem[]> {
  const faces = await engine.bestFaces(parts);
  return parts.map((part) => turned(part, faces.get(part.id)));
}

async function eachOnBestFaces(plates: Bed[]): Promise<Bed[]> {
  const lying = await onBestFaces(plates.flatMap(({ items }) => items));
  const parts = new Map(lying.map((item) => [item.id, item]));
  return plates.map((plate) => ({
    ...plate,
    items: plate.items.map((item) => parts.get(item.id) ?? item),
  }));
}
