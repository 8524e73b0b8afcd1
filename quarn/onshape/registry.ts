// What the part registry answers of parts in Onshape: which of its versions they are, and the codes
// that it lists them under.
import { create, type MessageInitShape } from "@bufbuild/protobuf";
import {
  type PartFilterSchema,
  type Registration,
  RegistrationSchema,
  RegistryState,
} from "../../protocol";
import { type Found, scaleOf, variantOf } from "./documents";

interface Item {
  id: string;
  name?: string;
  kind: "printed" | "bought" | "cut";
  codes?: readonly [code: string, name: string][];
  filters?: string[];
  facts?: Record<string, string>;
}

/**
 * One object under two keys of ITEMS, so both models give the part id H-430 and this name,
 * whatever the model itself is called.
 */
const SCREW: Item = { id: "H-430", name: "Wood screw 4 × 30", kind: "bought" };

/**
 * The keys are matched exactly against the part's name in Onshape, so a renamed part counts as
 * UNKNOWN.
 */
const ITEMS: Record<string, Item> = {
  "Screwdriver rack": {
    id: "R-101",
    kind: "printed",
    codes: [["W1", "Wall tools, starter set"]],
    filters: ["printable", "sets"],
    facts: { Material: "PETG", Walls: "4" },
  },
  "Shelf bracket": {
    id: "R-102",
    name: "Shelf bracket, 50 mm",
    kind: "printed",
    codes: [
      ["W1", "Wall tools, starter set"],
      ["W2", "Wall tools, shelf"],
    ],
    filters: ["printable", "sets"],
    facts: { Material: "PETG", "Holds up to": "6 kg" },
  },
  "Coat hook": { id: "R-103", kind: "printed" },
  "Gear 24 teeth": { id: "G-24", kind: "printed", facts: { Module: "1.5" } },
  "Gear 12 teeth": { id: "G-12", kind: "cut", facts: { Module: "1.5" } },
  // Two models of one thing that is bought.
  "Wood screw 4 × 30": SCREW,
  "Screw 4 × 30, countersunk": SCREW,
};

export const FILTERS: readonly MessageInitShape<typeof PartFilterSchema>[] = [
  { key: "printable", label: "Printable", offer: true, position: 10 },
  {
    key: "sets",
    label: "In a set",
    about: "Parts that are sold together with others",
    offer: true,
    position: 15,
  },
  { key: "bought", label: "Bought hardware", fold: true, standard: true, position: 20 },
  { key: "cut", label: "Cut from sheet", fold: true, position: 30 },
];

/** The short form of a version's name, and what it says besides. */
const told = (version = "") => {
  // Only the first " - " divides: "V3 - Wider - 2 mm" gives the mark "V3" and the message "Wider -
  // 2 mm". A name without one is all mark, and no version gives two empty strings.
  const [mark = "", ...message] = version.split(" - ");
  return { mark, message: message.join(" - ") };
};

export function registrationOf(found: Found): Registration {
  const { part, doc, state, configuration } = found;
  const item = ITEMS[part.name];
  if (!item) return create(RegistrationSchema, { state: RegistryState.UNKNOWN });
  // Part and configuration stay fixed, so two results differ only through the state.
  const scaleAt = (state: number) => scaleOf({ part, state, configuration });
  // The index is the state's number, so it is taken before the unnamed states drop out. The
  // versions stay in rising order, on which both at(-1) below rely.
  const versions = doc.states.flatMap((name, state) => (name ? { name, state } : []));
  const own = versions.filter((version) => version.state <= state).at(-1);
  const newest = versions.at(-1);
  // Scales are compared, not state numbers. With versions at states 1 and 4 and a part at state 3,
  // own is the one at 1: the part is known if its scale at 3 equals that at 1, and behind if the
  // scale at 4 differs from that at 1.
  const isKnown = own && scaleAt(own.state) === scaleAt(state);
  const codes = (item.codes ?? []).map(([code, name]) => ({ code, name }));
  const about = {
    partId: item.id,
    name: item.name ?? part.name,
    kind: item.kind,
    filters: item.filters,
    variant: variantOf(found),
    newestMark: told(newest?.name).mark,
    newestMessage: told(newest?.name).message,
    codes,
    codeMark: codes.map(({ code }) => code).join(" "),
    facts: Object.entries(item.facts ?? {}).map(([key, value]) => ({ key, value })),
  };
  // This also takes a part older than the first version, where own is undefined. It still tells
  // the newest version, but none of its own.
  if (!isKnown) return create(RegistrationSchema, { ...about, state: RegistryState.CHANGED });
  return create(RegistrationSchema, {
    ...about,
    state: RegistryState.KNOWN,
    version: own.name,
    versionMark: told(own.name).mark,
    versionMessage: told(own.name).message,
    behind: newest !== undefined && scaleAt(newest.state) !== scaleAt(own.state),
  });
}
