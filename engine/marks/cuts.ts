import type { EngineItem, MarkFrame } from "../records";

/** How high the capitals of a mark are that nobody has sized, in mm. */
const USUAL = 3.5;

/** Something that is cut into a part on its own. */
export interface Cut {
  /** Empty for the engraved id; "version" or "codes"; else a text mark's. */
  id: string;
  lines: string[];
  /** How high its capitals are meant to be, in mm. */
  cap: number;
  /** Where a person put it. */
  place?: MarkFrame;
}

const standing = (place?: MarkFrame): Pick<Cut, "cap" | "place"> => ({
  cap: place?.CapHeight || USUAL,
  place,
});

/** The id in capitals with what stands under it first, then lines and texts on their own. */
export function cutsOf({ marks }: EngineItem): Cut[] {
  const { engrave, uid, text, place, version, codes, textMarks } = marks;
  const lines = engrave ? [uid.toUpperCase(), text] : [];
  const apart: Omit<Cut, "cap">[] = [];
  for (const [id, line] of Object.entries({ version, codes })) {
    if (line?.apart) apart.push({ id, lines: [line.text], place: line.place });
    else if (line) lines.push(line.text);
  }
  const texts = textMarks.map((mark) => ({ ...mark, lines: mark.text.split("\n") }));
  return [{ id: "", lines, place }, ...apart, ...texts]
    .map(({ id, lines, place }) => ({
      id,
      lines: lines.filter((line) => line.trim()),
      ...standing(place),
    }))
    .filter(({ lines }) => lines.length > 0);
}

/** One mark as it is cut once a person puts it somewhere: a registry line then stands alone. */
export function cutFor(item: EngineItem, id: string): Cut {
  const { version, codes } = item.marks;
  const line = id === "version" ? version : id === "codes" ? codes : undefined;
  if (line) return { id, lines: [line.text], ...standing(line.place) };
  // An id that has not been given yet is as long as most.
  return cutsOf(item).find((cut) => cut.id === id) ?? { id, lines: ["00000"], cap: USUAL };
}
