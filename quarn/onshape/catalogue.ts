// What a person has in Onshape: folders in folders, a few documents that are worked on, and hundreds
// of older ones.
import { ElementType } from "../../protocol";
import { sha256 } from "../blobs";
import { DEMO_PARTS } from "../mesh/demo-parts";

export interface StudioPart {
  id: string;
  name: string;
  /** The demo part whose shape it has. */
  shape: string;
  copies?: number;
  /** Standard content, such as a bolt. */
  bought?: true;
  /** Somebody changed it there, the last time at the end: from that state on it is so large. */
  changes?: readonly { at: number; scale: number }[];
  /** The first state that no longer has it. */
  goneAt?: number;
  ways?: readonly { configuration: string; variant: string; scale: number }[];
}

/** A part as an assembly holds it, perhaps one of a version of another document. */
export interface Instance {
  part: string;
  count: number;
  of?: string;
  at?: number;
  configuration?: string;
}

export interface StudioElement {
  id: string;
  name: string;
  type: ElementType;
  parts: StudioPart[];
  instances: Instance[];
}

export interface StudioDocument {
  id: string;
  name: string;
  owner: string;
  /** The folder's id; empty at the top. */
  folder: string;
  /** All that it has been, the oldest first: the names of its versions, and "" for what has none. */
  states: readonly string[];
  /** When the last of them came to be, in milliseconds since 1970; not known of those before. */
  editedAt?: readonly number[];
  elements: StudioElement[];
}

export interface StudioFolder {
  id: string;
  name: string;
  parent: string;
}

/** Ids look as Onshape's do and stay the same from run to run. */
export const idOf = (...words: (string | number)[]) =>
  sha256(Buffer.from(words.join("/"))).slice(0, 24);

const folder = (name: string, parent = ""): StudioFolder => ({
  id: idOf("folder", parent, name),
  name,
  parent,
});

const WORKSHOP = folder("Workshop");
const JIGS = folder("Jigs and fixtures", WORKSHOP.id);
const HOME = folder("Home");
const CUSTOMERS = folder("Customers");
const ARCHIVE = folder("Archive");
const YEARS = [2022, 2023, 2024, 2025].map((year) => folder(String(year), ARCHIVE.id));

export const FOLDERS: readonly StudioFolder[] = [
  ...[WORKSHOP, JIGS, HOME, CUSTOMERS, ARCHIVE, ...YEARS],
  ...["Anna", "Café Linde", "School workshop"].map((name) => folder(name, CUSTOMERS.id)),
];

type Named = Omit<StudioPart, "id">;

const part = (name: string, shape: string, more: Partial<StudioPart> = {}): Named => ({
  name,
  shape,
  ...more,
});

type Element = Omit<StudioElement, "id">;

const studio = (name: string, ...parts: Named[]): Element => ({
  name,
  type: ElementType.PART_STUDIO,
  parts: parts.map((one, i) => ({
    id: `J${LETTERS[i % 20]}${LETTERS[Math.floor(i / 20)]}D`,
    ...one,
  })),
  instances: [],
});

const LETTERS = "HKLMNPQRSTVWXYZBCFGJ";

const assembly = (
  name: string,
  ...instances: (Partial<Instance> & { part: string })[]
): Element => ({
  name,
  type: ElementType.ASSEMBLY,
  parts: [],
  instances: instances.map((one) => ({ count: 1, ...one })),
});

/** Not to be printed from: a drawing, or a sheet of notes. */
const sheet = (name: string): Element => ({ ...assembly(name), type: ElementType.UNSPECIFIED });

const document = (
  where: StudioFolder | undefined,
  name: string,
  owner: string,
  states: readonly string[],
  ...elements: Element[]
): StudioDocument => ({
  id: idOf(name),
  name,
  owner,
  folder: where?.id ?? "",
  states,
  elements: elements.map((element) => ({ id: idOf(name, element.name), ...element })),
});

const SHAFTS = [
  { configuration: "Shaft=6mm", variant: "6 mm shaft", scale: 1 },
  { configuration: "Shaft=8mm", variant: "8 mm shaft", scale: 1.12 },
];

const WORKED_ON: readonly StudioDocument[] = [
  document(
    WORKSHOP,
    "Wall tool system",
    "Ida Holm",
    ["V1 - first print", "V2 - thicker walls", ""],
    studio(
      "Rails",
      part("Screwdriver rack", "rack", { changes: [{ at: 1, scale: 1.05 }] }),
      part("Shelf bracket", "bracket", { copies: 2 }),
      part("Coat hook", "hook", { copies: 3, changes: [{ at: 2, scale: 1.1 }] }),
    ),
    assembly(
      "Wall assembly",
      { part: "Screwdriver rack" },
      { part: "Shelf bracket", count: 4 },
      { part: "Cable clip", count: 6, of: "Desk things", at: 0 },
      { part: "Wood screw 4 × 30", count: 12, of: "Fasteners", at: 0 },
      { part: "Screw 4 × 30, countersunk", count: 8, of: "Fasteners", at: 0 },
    ),
    sheet("Drawing 1"),
  ),
  document(
    WORKSHOP,
    "Camera slider drive",
    "Ida Holm",
    ["V1", ""],
    studio(
      "Gears",
      part("Gear 24 teeth", "gear"),
      part("Gear 12 teeth", "pinion", { copies: 2 }),
      part("Knob", "knob", { ways: SHAFTS }),
    ),
    assembly(
      "Drive",
      { part: "Gear 24 teeth" },
      { part: "Gear 12 teeth", count: 2 },
      { part: "Knob", count: 3, configuration: "Shaft=6mm" },
      { part: "Knob", configuration: "Shaft=8mm" },
      { part: "Wood screw 4 × 30", count: 4, of: "Fasteners", at: 0 },
    ),
  ),
  document(
    WORKSHOP,
    "Fasteners",
    "Tomas Berg",
    ["V1"],
    studio(
      "Screws",
      part("Wood screw 4 × 30", "clip", { bought: true }),
      part("Screw 4 × 30, countersunk", "clip", { bought: true }),
    ),
  ),
  document(
    JIGS,
    "Drill guides",
    "Tomas Berg",
    ["V1", "V2", "V3", "V4 - metric", "V5", ""],
    studio(
      "Guides",
      ...Array.from({ length: 64 }, (_, i) =>
        part(`Guide ${(i / 2 + 2).toFixed(1)} mm`, i % 3 ? "knob" : "saucer"),
      ),
    ),
  ),
  document(
    HOME,
    "Kitchen herbs",
    "Tomas Berg",
    ["V1", "V2 - no saucer", ""],
    studio("Pots", part("Herb pot", "pot"), part("Saucer", "saucer", { goneAt: 1 })),
  ),
  document(
    undefined,
    "Desk things",
    "Ida Holm",
    ["V1", "", ""],
    studio(
      "Desk",
      part("Phone stand", "stand", { changes: [{ at: 2, scale: 1.08 }] }),
      part("Cable clip", "clip", { copies: 6 }),
      part("Drawer handle", "handle"),
    ),
  ),
  document(
    undefined,
    "Sketches",
    "Ida Holm",
    [""],
    studio("Part Studio 1"),
    assembly("Assembly 1"),
  ),
];

const KINDS =
  "Bracket,Cover,Housing,Spacer,Adapter,Mount,Tray,Handle,Frame,Clamp,Hinge,Stand".split(",");
const FOR =
  "lamp,bike,camera,router,sewing machine,fish tank,desk,vacuum,speaker,drill,scale,easel,oven,radio,printer,window,shelf,toolbox,bench,fan,kettle,loom,scooter,tent,mixer,mirror,piano,swing".split(
    ",",
  );

/** Years of small things, each with a part or a few. */
function archived(): StudioDocument[] {
  return FOR.flatMap((thing, i) =>
    KINDS.map((kind, k) => {
      const number = i * KINDS.length + k;
      const name = `${kind} for the ${thing}`;
      const parts = Array.from({ length: 1 + (number % 4) }, (_, at) => {
        const like = DEMO_PARTS[(number * 7 + at * 3) % DEMO_PARTS.length]?.key ?? "";
        return part(at ? `${kind} part ${at + 1}` : kind, like, at % 2 ? { copies: 2 } : {});
      });
      const owner = number % 5 ? "Ida Holm" : "Tomas Berg";
      const states = number % 3 ? [""] : ["V1", ""];
      return document(YEARS[number % 4], name, owner, states, studio("Part Studio 1", ...parts));
    }),
  );
}

let all: readonly StudioDocument[] | undefined;

/** Every document, the one changed last first. */
export function documents(): readonly StudioDocument[] {
  all ??= [...WORKED_ON, ...archived()];
  return all;
}

/** A part that somebody makes larger or smaller in its document's workspace. */
export interface Edit {
  documentId: string;
  partId: string;
  at: number;
  scale: number;
}

export function edit({ documentId, partId, at, scale }: Edit): void {
  const doc = documents().find(({ id }) => id === documentId);
  if (!doc || doc.editedAt?.includes(at)) return;
  const change = { at: doc.states.length, scale };
  const next = {
    ...doc,
    states: [...doc.states, ""],
    editedAt: [...(doc.editedAt ?? []), at],
    elements: doc.elements.map((element) => ({
      ...element,
      parts: element.parts.map((part) =>
        part.id === partId ? { ...part, changes: [...(part.changes ?? []), change] } : part,
      ),
    })),
  };
  all = [next, ...documents().filter((one) => one !== doc)];
}

export const documentNamed = (name: string) => documents().find((doc) => doc.name === name);
