import { create } from "@bufbuild/protobuf";
import {
  type BedItem,
  type MarkPlace,
  MarkPlaceSchema,
  PartMarkMode,
  PartMarkSchema,
  type TextMark,
  TextMarkSchema,
} from "../../../protocol";
import type { BedDocument } from "../document/bed-document.svelte";
import type { Edits } from "../edits/edits";
import { newMarkId } from "../edits/new-parts";
import type { PartPatch } from "../edits/part-edits";
import * as engine from "../engine-calls/marks";
import { ItemMarks } from "./item-marks.svelte";
import { sized } from "./mark-place";

/**
 * What is cut into parts. A part's engraved id goes by "", the registry's lines by "version" and
 * "codes", texts by ids of their own.
 */
export class Marks {
  /** Each mark where it stands on its part. */
  readonly placed = new ItemMarks();
  /** The mark that a press on a face places: the engraved id's, or that of a registry line. */
  markTarget = $state<"" | "version" | "codes">("");
  /** Texts that are being added, by part. */
  #coming = $state.raw<readonly ReadonlyMap<string, TextMark>[]>([]);
  /** Marks that the engine is finding room for on a face. */
  readonly #placing = new Map<string, symbol>();
  readonly #document: BedDocument;
  readonly #edits: Edits;

  constructor(document: BedDocument, edits: Edits) {
    this.#document = document;
    this.#edits = edits;
  }

  /** Has the parts' ids cut into them, or not. */
  cutUid(ids: readonly string[], on: boolean): Promise<void> {
    return this.#edits.change(ids, { engrave: on });
  }

  /** Leaves the place of the parts' ids to the engine again. */
  uidBestFace(ids: readonly string[]): Promise<void> {
    this.#leave(ids, "");
    return this.#edits.change(ids, { engraveChoice: 0, engravePlace: undefined }, "best face");
  }

  /** Sets the line under the parts' ids. */
  uidText(ids: readonly string[], text: string): Promise<void> {
    return this.#edits.change(ids, { engraveText: text.trim() });
  }

  /** Gives a part an id of the person's own, or with an empty one the server's; fails when it is taken. */
  uidIs(id: string, typed: string): Promise<void> {
    const uid = typed.trim().toLowerCase();
    return this.#edits.changeAndSave([id], { uid, uidCustom: uid !== "" });
  }

  partMarkIs(ids: readonly string[], which: string, mode: PartMarkMode): Promise<void> {
    this.#leave(ids, which);
    return this.#edits.change(ids, partMark(which, mode));
  }

  /** Leaves a mark of these parts to the engine: where it lies then, the part is pressed again. */
  #leave(ids: readonly string[], mark: string): void {
    for (const id of ids) this.#placing.delete(`${id}/${mark}`);
    this.placed.editing = undefined;
  }

  /** Places the mark that `markTarget` names on the face pressed, given in the part's own frame. */
  async markOnFace(id: string, point: engine.Point, normal: engine.Point): Promise<void> {
    const began = performance.now();
    const { markTarget } = this;
    const [item] = this.#document.itemsOf([id]);
    if (!item) return;
    const [mark, placing] = [`${id}/${markTarget}`, Symbol()];
    this.#placing.set(mark, placing);
    const place = await engine.markOnFace(item, markTarget, point, normal);
    // Meanwhile the person may have put it elsewhere.
    if (this.#placing.get(mark) !== placing) return;
    this.#placing.delete(mark);
    await this.#edits.change([id], (now) => markAt(now, markTarget, place), "pick a face", began);
    // It can be carried on from there.
    this.placed.editing = { item: id, id: markTarget };
  }

  markTo(item: string, id: string, to: MarkPlace): Promise<void> {
    const place = create(MarkPlaceSchema, to);
    this.#placing.delete(`${item}/${id}`);
    this.placed.moved(item, id, place);
    return this.#edits.change([item], (now) => markAt(now, id, place));
  }

  /** Sizes a mark where it is; one that no face had room for stays as it is. */
  async markSize(item: string, id: string, cap: number): Promise<void> {
    const place = this.placed.of(item).find((mark) => mark.id === id)?.place;
    if (place) await this.markTo(item, id, sized(place, cap));
  }

  /** Sizes the ids of several parts at once. */
  async uidSize(ids: readonly string[], cap: number): Promise<void> {
    const places = new Map<string, MarkPlace>();
    for (const item of ids) {
      const mark = this.placed.of(item).find(({ uid }) => uid);
      if (!mark?.place) continue;
      const place = sized(mark.place, cap);
      places.set(item, place);
      this.placed.moved(item, mark.id, place);
    }
    await this.#edits.change([...places.keys()], ({ id }) => ({ engravePlace: places.get(id) }));
  }

  /** Cuts a new text into each part, where the engine finds it room. */
  async addText(ids: readonly string[], text = "Text"): Promise<void> {
    const added = new Map(ids.map((id) => [id, create(TextMarkSchema, { id: newMarkId(), text })]));
    this.#coming = [...this.#coming, added];
    try {
      const withNew = ({ id, textMarks }: BedItem) => ({
        textMarks: joined(textMarks, added.get(id)),
      });
      await this.#edits.change(ids, withNew, "add text");
    } finally {
      this.#coming = this.#coming.filter((others) => others !== added);
    }
  }

  /** A part as it is once the texts just added are on it: edits before them may take their time. */
  withComing(item: BedItem): BedItem {
    let { textMarks } = item;
    for (const added of this.#coming) textMarks = joined(textMarks, added.get(item.id));
    return textMarks === item.textMarks ? item : { ...item, textMarks };
  }

  textIs(item: string, id: string, text: string): Promise<void> {
    return this.#texts([item], (mark) => (mark.id === id ? { ...mark, text } : mark));
  }

  removeText(item: string, id: string): Promise<void> {
    return this.#texts([item], (mark) => (mark.id === id ? [] : mark));
  }

  /** Changes every text of these parts that reads `was`. */
  wordsAre(ids: readonly string[], was: string, text: string): Promise<void> {
    return this.#texts(ids, (mark) => (mark.text === was ? { ...mark, text } : mark));
  }

  removeWords(ids: readonly string[], was: string): Promise<void> {
    return this.#texts(ids, (mark) => (mark.text === was ? [] : mark));
  }

  /** Waits until it is known how the marks on these plates are cut, as far as the engine can tell. */
  async allPlaced(plates: readonly string[]): Promise<void> {
    await this.#document.allDone();
    await this.placed.know(plates.flatMap((id) => this.#document.plate(id)?.items ?? []));
  }

  #texts(ids: readonly string[], now: (mark: TextMark) => TextMark | []): Promise<void> {
    return this.#edits.change(ids, ({ textMarks }) => ({ textMarks: textMarks.flatMap(now) }));
  }
}

function partMark(which: string, mode: PartMarkMode, place?: MarkPlace): PartPatch {
  const mark = create(PartMarkSchema, { mode, place });
  return which === "version" ? { versionMark: mark } : { codeMark: mark };
}

/** The texts with one more, unless it is there already. */
const joined = (texts: TextMark[], text?: TextMark): TextMark[] =>
  !text || texts.some(({ id }) => id === text.id) ? texts : [...texts, text];

/** A part's mark at a place of the person's choice. */
function markAt({ textMarks }: BedItem, id: string, place: MarkPlace): PartPatch {
  if (id === "") return { engravePlace: place };
  if (id === "version" || id === "codes") return partMark(id, PartMarkMode.APART, place);
  return { textMarks: textMarks.map((mark) => (mark.id === id ? { ...mark, place } : mark)) };
}
