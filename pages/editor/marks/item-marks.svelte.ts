import { untrack } from "svelte";
import type { BedItem, MarkPlace } from "../../../protocol";
import { hasLines } from "../../../rules/registry-lines";
import type { ItemMark } from "../engine-calls/from-engine";
import { marksOf } from "../engine-calls/marks";
import { shown } from "../log-times";
import { markKey } from "./mark-key";
import { type Box, boxAt } from "./mark-place";

/** So many parts' marks are kept, unless more are on view. */
const KEPT = 512;
/** When marks that could not be placed are asked for again. */
const AGAIN_MS = 5000;

/** A mark as it is drawn. */
export interface MarkShape extends Pick<ItemMark, "id" | "uid" | "text" | "problem"> {
  item: string;
  place: MarkPlace;
  box: Box;
}

interface Known {
  /** Of the part that the marks were placed for. */
  key: string;
  marks: readonly ItemMark[];
}

const NONE: readonly ItemMark[] = [];

/** The marks of a document's parts where the engine places them. */
export class ItemMarks {
  /** By part, the one kept longest ago first. */
  known = $state.raw<ReadonlyMap<string, Known>>(new Map());
  /** The mark that the pointer is sizing, and its cap height now. */
  live = $state.raw<{ item: string; id: string; cap: number }>();
  /** The mark being edited. */
  editing = $state.raw<{ item: string; id: string }>();
  /** By part, the key that its marks are being asked for with. */
  readonly #asking = new Map<string, string>();
  /** The parts on view. */
  #wanted: ReadonlyMap<string, BedItem> = new Map();
  #again: ReturnType<typeof setTimeout> | undefined;

  of(item: string): readonly ItemMark[] {
    return this.known.get(item)?.marks ?? NONE;
  }

  shapes(items: readonly BedItem[]): MarkShape[] {
    return items.flatMap(({ id: item }) =>
      this.of(item).flatMap(({ id, uid, text, problem, place, width: w, height: h }) =>
        place ? { item, id, uid, text, problem, place, box: { w, h } } : [],
      ),
    );
  }

  /**
   * Has marks placed for those parts that are not what they were when theirs were. They are asked for
   * until they are known, or until the function given back is called.
   */
  want(items: readonly BedItem[]): () => void {
    this.#wanted = new Map(items.map((item) => [item.id, item]));
    void this.know(items.filter((item) => this.#asking.get(item.id) !== markKey(item)));
    return () => {
      this.#wanted = new Map();
    };
  }

  /** Until the marks of these parts are known as the parts are now, or cannot be had. */
  async know(items: readonly BedItem[]): Promise<void> {
    const known = untrack(() => this.known);
    const changed = items.filter((item) => known.get(item.id)?.key !== markKey(item));
    const isMarked = (item: BedItem) => item.engrave || item.textMarks.length > 0 || hasLines(item);
    const bare = changed.filter((item) => !isMarked(item));
    for (const { id } of bare) this.#asking.delete(id);
    this.keep(bare.map((item) => [item.id, { key: markKey(item), marks: NONE }]));
    const marked = changed.filter(isMarked);
    if (marked.length > 0) await this.#ask(marked);
  }

  async #ask(items: BedItem[]): Promise<void> {
    const began = performance.now();
    for (const item of items) this.#asking.set(item.id, markKey(item));
    const isStillAsked = (item: BedItem) => this.#asking.get(item.id) === markKey(item);
    try {
      const marks = await marksOf(items);
      void shown("marks", began);
      this.keep(
        items.filter(isStillAsked).flatMap((item) => {
          const placed = marks.get(item.id);
          return placed ? [[item.id, { key: markKey(item), marks: placed }]] : [];
        }),
      );
    } catch {
      // They are asked for again.
    }
    const ended = items.filter(isStillAsked);
    for (const { id } of ended) this.#asking.delete(id);
    const isMissed = (item: BedItem) =>
      this.#wanted.has(item.id) && this.known.get(item.id)?.key !== markKey(item);
    if (!ended.some(isMissed)) return;
    clearTimeout(this.#again);
    this.#again = setTimeout(() => this.want([...this.#wanted.values()]), AGAIN_MS);
  }

  /** Shows a mark at its new place and size before the engine has been asked. */
  moved(item: string, id: string, place: MarkPlace): void {
    const known = this.known.get(item);
    if (!known) return;
    const marks = known.marks.map((mark) => (mark.id === id ? placedAt(mark, place) : mark));
    // What is still being asked was where it had been before.
    this.#asking.delete(item);
    this.keep([[item, { key: "", marks }]]);
  }

  keep(entries: readonly [item: string, known: Known][]): void {
    if (entries.length === 0) return;
    const known = new Map(untrack(() => this.known));
    for (const [item, marks] of entries) {
      known.delete(item);
      known.set(item, marks);
    }
    for (const item of known.keys()) {
      if (known.size <= KEPT) break;
      if (!this.#wanted.has(item)) known.delete(item);
    }
    this.known = known;
  }
}

function placedAt(mark: ItemMark, place: MarkPlace): ItemMark {
  const { width, height, place: was } = mark;
  const { w, h } = boxAt(
    { w: width, h: height },
    was?.capHeight || place.capHeight,
    place.capHeight,
  );
  return { ...mark, place, width: w, height: h };
}
