import type { Bed, BedItem } from "../../protocol";
import { plural } from "../data/formats";
import { typing } from "../data/undo";
import { eachFile, entryParts, filePart, onshapeParts } from "../incoming/asked-parts";
import { type AskedPart, Bringing, type Lot, lotName } from "../incoming/bringing.svelte";
import type { ChosenPart, EntryAsked, PartsTarget } from "../incoming/parts-target";
import { live } from "../server/live.svelte";
import type { BedDocument } from "./document/bed-document.svelte";
import { filamentIn, moveColor } from "./edits/line-colors";
import { anotherCopy, makeParts } from "./edits/new-parts";
import { rememberMesh } from "./engine-calls/meshes";
import { type Layouts, onBestFaces } from "./layouts.svelte";
import { timed } from "./log-times";
import type { Selection } from "./selection.svelte";
import { keepUnturned } from "./unturned-parts";

/** A part from the clipboard. */
export interface PastedPart {
  item: BedItem;
  /** Its mesh's hash; empty when it is not known. */
  mesh: string;
  /** It was cut, and keeps the id that the person gave it. */
  ownId: boolean;
}

type Ask = AskedPart[] | (() => Promise<AskedPart[]>);

/** What new parts are for, as it was when they were asked for. */
interface Meant {
  plate: string;
  /** Chooses them, unless the person has chosen or changed something since. */
  choose: (parts: readonly string[]) => void;
}

/** New parts on their way to plates, each to the one that it was meant for, where there is room. */
export class Incoming {
  coming = $state.raw<Bringing[]>([]);
  readonly #document: BedDocument;
  readonly #selection: Selection;
  readonly #layouts: Layouts;

  constructor(document: BedDocument, selection: Selection, layouts: Layouts) {
    this.#document = document;
    this.#selection = selection;
    this.#layouts = layouts;
  }

  /** Where a source of parts puts those for one plate; `asked` hears when parts are asked for. */
  onto(plate: string, asked = () => {}): OntoPlate {
    return new OntoPlate(this, plate, asked);
  }

  meantFor(plate: string): Meant {
    const choose = this.#selection.onceHere();
    return {
      plate,
      // What somebody types or is about to press may be for the parts chosen before.
      choose: (parts) => {
        if (!typing() && !atOptions()) choose(parts);
      },
    };
  }

  /** Brings parts in and puts them on; fails when some could not be, after the others are. */
  async bring(to: Meant, ask: Ask, name: string, lot?: Lot): Promise<void> {
    const batch = new Bringing(name, lot);
    this.coming = [...this.coming, batch];
    try {
      if (!this.#document.holds(to.plate)) await this.#document.load();
      const asked = typeof ask === "function" ? await batch.ready(ask()) : ask;
      const brought = await batch.bring(asked);
      const parts = brought.flatMap((part, i) =>
        part ? makeParts(part, asked[i]?.part.copies ?? 1) : [],
      );
      if (parts.length > 0) await this.#putBrought(to, parts, batch);
      const failure = batch.failure("on the plate");
      if (failure) throw failure;
    } finally {
      this.coming = this.coming.filter((other) => other !== batch);
    }
  }

  async #putBrought(to: Meant, parts: BedItem[], batch: Bringing): Promise<void> {
    const { plate } = to;
    batch.doing = "laying";
    if (!this.#document.holds(plate)) await this.#document.load();
    if (!this.#document.holds(plate)) throw new Error(this.#document.error || PLATE_GONE);
    const turned = await onBestFaces(parts).catch(() => undefined);
    batch.check();
    batch.doing = "putting";
    try {
      if (turned) return await this.#put("add", "added", to, turned);
    } catch {
      // Bringing them in may have taken minutes: should the engine fail, they get their places later.
    }
    if (!turned) keepUnturned(parts.map(({ id }) => id));
    await this.#put("add", "added", to, turned ?? parts, withLoose);
    void this.#layouts.placeLoose();
  }

  async paste(plate: string, copied: PastedPart[] | Promise<PastedPart[]>): Promise<void> {
    const to = { plate, choose: this.#selection.onceHere() };
    const parts = await copied;
    const line = filamentIn(this.#document.plate(plate)?.settings);
    const uids = new Set(this.#document.plates.flatMap(({ items }) => items.map(({ uid }) => uid)));
    const copies = parts.map(({ item, mesh, ownId }) => {
      const copy = anotherCopy(item);
      if (mesh) rememberMesh(copy.id, mesh);
      if (item.color)
        Object.assign(copy, moveColor(live.catalog, line, item.color, item.colorCode));
      // Undo may have brought back the part that was cut.
      if (ownId && !uids.has(item.uid)) Object.assign(copy, { uid: item.uid, uidCustom: true });
      return copy;
    });
    await this.#put("paste", "pasted", to, copies);
  }

  async #put(
    label: string,
    did: string,
    { plate, choose }: Meant,
    parts: BedItem[],
    putOn: PutOn = this.#withRoom,
  ): Promise<void> {
    const run = (plates: Bed[]) => withNew(plates, plate, parts, putOn);
    const what = `${did} ${plural(parts.length, "part")}`;
    const overtaken = (plates: Bed[]) => whyGone(plates, [plate]);
    await timed(label, () => this.#document.putOn(what, run, overtaken));
    choose(parts.map(({ id }) => id));
  }

  readonly #withRoom: PutOn = (plates, plate, parts) => this.#layouts.put(plates, plate, parts);

  /** Puts a copy of each part on the plate that it is on. */
  duplicate(ids: readonly string[]): Promise<void> {
    let copies: { plate: string; parts: BedItem[] }[] | undefined;
    const run = async (plates: Bed[]) => {
      copies ??= plates
        .map(({ id, items }) => ({
          plate: id,
          parts: items.filter((item) => ids.includes(item.id)).map(anotherCopy),
        }))
        .filter(({ parts }) => parts.length > 0);
      let result = plates;
      for (const { plate, parts } of copies)
        result = await withNew(result, plate, parts, this.#withRoom);
      return result;
    };
    const overtaken = (plates: Bed[]) => whyGone(plates, copies?.map(({ plate }) => plate) ?? []);
    return timed("copy", () => this.#document.act("", run, overtaken));
  }
}

/** Puts parts on one plate, whichever is open by the time that they come. */
class OntoPlate implements PartsTarget {
  readonly into = "the bed";
  readonly added = "On the bed";
  readonly counts = true;
  readonly #incoming: Incoming;
  readonly #plate: string;
  readonly #asked: () => void;

  constructor(incoming: Incoming, plate: string, asked: () => void) {
    this.#incoming = incoming;
    this.#plate = plate;
    this.#asked = asked;
  }

  get coming(): Bringing[] {
    return this.#incoming.coming;
  }

  add(ask: Ask, name: string): Promise<void> {
    this.#asked();
    return this.#incoming.bring(this.#incoming.meantFor(this.#plate), ask, name);
  }

  addFiles(paths: string[], copies = 1): Promise<void> {
    this.#asked();
    const to = this.#incoming.meantFor(this.#plate);
    return eachFile(paths, (path, name, lot) => {
      const ask = async () => [{ part: await filePart(path, copies), name }];
      return this.#incoming.bring(to, ask, name, lot);
    });
  }

  addOnshape(refs: ChosenPart[]): Promise<void> {
    return this.add(onshapeParts(refs), lotName(refs));
  }

  addEntries(entries: EntryAsked[], copies = 1): Promise<void> {
    return this.add(entryParts(entries, copies), lotName(entries));
  }
}

const atOptions = () => document.querySelector("[data-options]:hover") !== null;

type PutOn = (plates: Bed[], plate: string, parts: BedItem[]) => Bed[] | Promise<Bed[]>;

const withLoose: PutOn = (plates, plate, parts) =>
  plates.map((one) => (one.id === plate ? { ...one, items: [...one.items, ...parts] } : one));

const PLATE_GONE = "The plate that the parts were for is gone: they are in the Library";

/** New parts go nowhere else when others have deleted their plate. */
const whyGone = (plates: Bed[], on: readonly string[]) =>
  on.every((id) => plates.some((plate) => plate.id === id)) ? "" : PLATE_GONE;

/** The plates with new parts put on one; those that are there already come only once. */
async function withNew(
  plates: Bed[],
  plate: string,
  parts: BedItem[],
  putOn: PutOn,
): Promise<Bed[]> {
  const there = new Set(plates.flatMap(({ items }) => items.map(({ id }) => id)));
  const missing = parts.filter(({ id }) => !there.has(id));
  return missing.length > 0 ? putOn(plates, plate, missing) : plates;
}
