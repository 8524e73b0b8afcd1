/*
 * Lists the beds of a small shop as plain data; no function here acts on them. The records are
 * joined by names instead of ids. A plan's folder may also be a key of `INSIDE`, which gives the
 * folder around it: Wall tools lies in Workshop, while Camera slider has no entry there.
 */
import { type SliceSettings, Supports } from "../../protocol";

/** A filament's preset and the name of one of its colours. */
export type Filament = readonly [preset: string, color: string];

/**
 * The counts in `parts` add up to what lies on the bed: Screw boxes has 3 boxes and 3 lids, so six
 * parts, and Next market has none. Some of its keys end in .stl and some do not; the ending
 * belongs to the name. The flags are either true or absent, so false does not compile.
 */
export type Plan = {
  /**
   * Plans with the same string share a folder, as Pots and Saucers do; Little rockets, without
   * one, is in none.
   */
  folder?: string;
  name: string;
  /** How many of which library part. */
  parts: Record<string, number>;
  /** No id is cut into them. */
  plain?: true;
  /** They lie on one another, so that it cannot be sliced. */
  heaped?: true;
  note?: string;
  /** The computer it was made on, where that was not the workshop's. */
  by?: string;
  /**
   * Both halves are strings, so the compiler does not notice a preset and a colour that have
   * changed places.
   */
  filament: Filament;
  /**
   * Fractions are allowed, such as 0.5. The list does not run in order of this number: 1 stands
   * before 18.
   */
  days: number;
  tags?: string[];
  /**
   * Each of the three can be left out on its own: Hooks sets only supports, Shelf brackets sets
   * infill to 40 and walls to 4. What is left out is undefined, not 0.
   */
  settings?: Partial<Pick<SliceSettings, "supports" | "infillPercent" | "walls">>;
};

/** The folders that lie in another. */
export const INSIDE: Record<string, string> = { "Herb pots": "Kitchen", "Wall tools": "Workshop" };

/** The beds of a small shop. */
export const PLANS: readonly Plan[] = [
  {
    folder: "Wall tools",
    name: "Hooks",
    parts: { "Coat hook.stl": 6 },
    filament: ["Bambu PLA Matte", "Terracotta"],
    days: 380,
    tags: ["workshop"],
    settings: { supports: Supports.TREE },
  },
  {
    folder: "Wall tools",
    name: "Shelf brackets",
    parts: { "Shelf bracket": 4 },
    filament: ["Bambu PETG HF", "Black"],
    days: 372,
    tags: ["workshop"],
    settings: { infillPercent: 40, walls: 4 },
  },
  {
    folder: "Wall tools",
    name: "Screwdriver rack",
    parts: { "Screwdriver rack": 2 },
    filament: ["Bambu PETG HF", "Orange"],
    days: 371,
    tags: ["workshop"],
  },
  {
    folder: "Herb pots",
    name: "Pots",
    parts: { "Herb pot.stl": 3 },
    filament: ["Bambu PLA Matte", "Terracotta"],
    days: 368,
    tags: ["kitchen"],
  },
  {
    folder: "Herb pots",
    name: "Saucers",
    parts: { "Herb pot saucer.stl": 3 },
    filament: ["Bambu PLA Matte", "Ivory White"],
    days: 368,
    tags: ["kitchen"],
  },
  {
    folder: "Camera slider",
    name: "Gears",
    parts: { "Gear 24 teeth": 2, "Gear 12 teeth": 4 },
    filament: ["Bambu PLA Basic", "Cobalt Blue"],
    plain: true,
    days: 290,
    settings: { infillPercent: 50 },
  },
  {
    name: "Little rockets",
    parts: { "Little rocket.stl": 5 },
    filament: ["Bambu PLA Basic", "Red"],
    plain: true,
    days: 230,
    tags: ["gift"],
  },
  {
    name: "Drawer handles",
    parts: { "Drawer handle.stl": 6 },
    filament: ["Bambu PLA Matte", "Dark Green"],
    days: 170,
    tags: ["kitchen", "spare part"],
  },
  {
    name: "Honeycomb coasters",
    parts: { "Honeycomb coaster.stl": 4 },
    filament: ["Bambu PLA Basic", "Sunflower Yellow"],
    plain: true,
    days: 120,
    tags: ["gift"],
  },
  {
    name: "Screw boxes",
    parts: { "Screw box.stl": 3, "Screw box lid.stl": 3 },
    filament: ["Bambu PLA Matte", "Marine Blue"],
    days: 75,
    tags: ["workshop"],
  },
  {
    name: "Fluted vase",
    parts: { "Fluted vase.stl": 1 },
    filament: ["Bambu PLA Matte", "Lemon Yellow"],
    days: 40,
    tags: ["gift"],
  },
  {
    name: "Phone stands",
    parts: { "Phone stand": 2, "Cable clip.stl": 6 },
    filament: ["Bambu PLA Basic", "Black"],
    days: 21,
  },
  {
    name: "Rooks for the big board",
    parts: { "Chess rook.stl": 4 },
    filament: ["Bambu PLA Basic", "Jade White"],
    days: 9,
    tags: ["games"],
  },
  {
    name: "Oven knobs",
    parts: { "Oven knob.stl": 5 },
    filament: ["Bambu ASA", "Gray"],
    days: 1,
    tags: ["kitchen", "spare part"],
  },
  {
    name: "Valley for Grandpa",
    parts: { "Valley relief.stl": 1 },
    filament: ["Bambu PLA Matte", "Grass Green"],
    days: 18,
    tags: ["gift"],
  },
  {
    name: "Hooks for the hall",
    parts: { "Coat hook.stl": 3 },
    filament: ["Bambu PLA Matte", "Charcoal"],
    days: 16,
    tags: ["home"],
    by: "Studio",
    settings: { supports: Supports.NORMAL },
  },
  {
    name: "Cable clips",
    parts: { "Cable clip.stl": 9 },
    filament: ["Bambu PLA Basic", "Gray"],
    days: 7,
    tags: ["desk"],
  },
  {
    name: "Box for Anna",
    parts: { "Screw box.stl": 1, "Screw box lid.stl": 1, "Coat hook.stl": 1 },
    filament: ["Bambu PLA Matte", "Marine Blue"],
    days: 4,
    tags: ["gift"],
    by: "Studio",
    note: "For her birthday on the 12th. The cable goes out at the front, the lid has her name.",
  },
  {
    name: "Vases, close together",
    parts: { "Fluted vase.stl": 2 },
    filament: ["Bambu PLA Matte", "Lilac Purple"],
    days: 2,
    by: "Studio",
    heaped: true,
  },
  { name: "Next market", parts: {}, filament: ["Bambu PLA Basic", "Black"], days: 0.5 },
];
