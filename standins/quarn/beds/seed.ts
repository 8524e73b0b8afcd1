/*
 * Fills a fresh quarn with sample beds made from parts of its library, which must already be
 * there. The plans are turned into folders and beds in one change; then each bed is sliced and its
 * slice is kept in a change of its own. For the large seed, the finished beds are copied until
 * there are thousands, which is why that step comes last.
 */
import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import {
  type Bed,
  type Entry,
  type SliceSettings,
  Supports,
  TargetSchema,
} from "../../../protocol";
import { sha256 } from "../blobs";
import { drawn } from "../drawings";
import type { Seed } from "../feature";
import { newId } from "../library/library";
import type { Quarn } from "../quarn";
import { FILAMENTS } from "../slicer/filaments";
import { keepSlice, sliceNow, sliceOf } from "../slicer/slicing";
import { inRows } from "./arranging";
import { makeFolder } from "./folders";
import { modelsOf } from "./plates";
import { setsOf } from "./sets";

const DAY = 24 * 3_600_000;
/**
 * The total, with the beds already there counted in: 14 planned beds leave 4986 to be copied.
 */
const MANY = 5000;
const FOLDERS = 300;

/** A filament's preset and the name of one of its colours. */
type Filament = readonly [preset: string, color: string];

/**
 * The part names must equal the names of library entries exactly, with ".stl" where the entry has
 * it, or itemsOf throws.
 */
type Plan = {
  folder?: string;
  name: string;
  /** How many of which library part. */
  parts: Record<string, number>;
  /**
   * The preset must read as vendor, space and name, as settingsOf compares it.
   */
  filament: Filament;
  /**
   * How many days before the seeding the bed was made.
   */
  days: number;
  tags?: string[];
  settings?: Partial<Pick<SliceSettings, "supports" | "infillPercent" | "walls">>;
};

/**
 * The folder on the left stands inside the one on the right. A folder not listed, such as "Camera
 * slider", gets no parent.
 */
const INSIDE: Record<string, string> = { "Herb pots": "Kitchen", "Wall tools": "Workshop" };

const PLANS: readonly Plan[] = [
  {
    folder: "Wall tools",
    name: "Hooks",
    parts: { "Coat hook.stl": 6 },
    filament: ["Bambu PLA Matte", "Terracotta"],
    days: 88,
    tags: ["workshop"],
    settings: { supports: Supports.TREE },
  },
  {
    folder: "Wall tools",
    name: "Shelf brackets",
    parts: { "Shelf bracket": 4 },
    filament: ["Bambu PETG HF", "Black"],
    days: 58,
    tags: ["workshop"],
    settings: { infillPercent: 40, walls: 4 },
  },
  {
    folder: "Wall tools",
    name: "Screwdriver rack",
    parts: { "Screwdriver rack": 2 },
    filament: ["Bambu PETG HF", "Orange"],
    days: 57,
    tags: ["workshop"],
  },
  {
    folder: "Herb pots",
    name: "Pots",
    parts: { "Herb pot.stl": 3 },
    filament: ["Bambu PLA Matte", "Terracotta"],
    days: 41,
    tags: ["kitchen"],
  },
  {
    folder: "Herb pots",
    name: "Saucers",
    parts: { "Herb pot saucer.stl": 3 },
    filament: ["Bambu PLA Matte", "Ivory White"],
    days: 41,
    tags: ["kitchen"],
  },
  {
    folder: "Camera slider",
    name: "Gears",
    parts: { "Gear 24 teeth": 2, "Gear 12 teeth": 4 },
    filament: ["Bambu PLA Basic", "Cobalt Blue"],
    days: 39,
    settings: { infillPercent: 50 },
  },
  {
    name: "Little rockets",
    parts: { "Little rocket.stl": 5 },
    filament: ["Bambu PLA Basic", "Red"],
    days: 33,
    tags: ["gift"],
  },
  {
    name: "Drawer handles",
    parts: { "Drawer handle.stl": 6 },
    filament: ["Bambu PLA Matte", "Dark Green"],
    days: 28,
    tags: ["kitchen", "spare part"],
  },
  {
    name: "Honeycomb coasters",
    parts: { "Honeycomb coaster.stl": 4 },
    filament: ["Bambu PLA Basic", "Sunflower Yellow"],
    days: 19,
    tags: ["gift"],
  },
  {
    name: "Screw boxes",
    parts: { "Screw box.stl": 3, "Screw box lid.stl": 3 },
    filament: ["Bambu PLA Matte", "Marine Blue"],
    days: 12,
    tags: ["workshop"],
  },
  {
    name: "Fluted vase",
    parts: { "Fluted vase.stl": 1 },
    filament: ["Bambu PLA Matte", "Lemon Yellow"],
    days: 9,
    tags: ["gift"],
  },
  {
    name: "Phone stands",
    parts: { "Phone stand": 2, "Cable clip.stl": 6 },
    filament: ["Bambu PLA Basic", "Black"],
    days: 5,
  },
  {
    name: "Rooks for the big board",
    parts: { "Chess rook.stl": 4 },
    filament: ["Bambu PLA Basic", "Jade White"],
    days: 3,
    tags: ["games"],
  },
  {
    name: "Oven knobs",
    parts: { "Oven knob.stl": 5 },
    filament: ["Bambu ASA", "Gray"],
    days: 1,
    tags: ["kitchen", "spare part"],
  },
];

export async function seedBeds(quarn: Quarn, seed: Seed): Promise<void> {
  if (seed === "empty") return;
  // Read once, so that the ages of the beds are all counted from the same moment.
  const now = quarn.clock.now();
  const beds = quarn.change(() => {
    // Parents are made first because the folders below need their ids.
    const parents = new Map(
      [...new Set(Object.values(INSIDE))].map((name) => [name, makeFolder(quarn, name).id]),
    );
    // The empty array as default vanishes in flatMap, so plans without a folder add no name. The
    // Set makes one "Wall tools" out of three plans.
    const folders = new Map(
      [...new Set(PLANS.flatMap(({ folder = [] }) => folder))].map((name) => [
        name,
        makeFolder(quarn, name, parents.get(INSIDE[name] ?? "")).id,
      ]),
    );
    // A plan's own settings are spread over the defaults: "Hooks" gets tree supports in place of
    // none.
    const inits = PLANS.map((plan) => ({
      name: plan.name,
      folderId: folders.get(plan.folder ?? ""),
      items: itemsOf(quarn, plan),
      settings: { ...settingsOf(plan.filament), ...plan.settings },
      target: { any: true },
      tags: plan.tags,
      addedBy: "Workbench",
      createdAt: BigInt(now - plan.days * DAY),
      updatedAt: BigInt(now - plan.days * DAY),
    }));
    return setsOf(quarn).add(inits, { what: "made the bed" });
  });
  for (const bed of beds) {
    // The slice is dated one minute after the bed was made, and its second time lies nine seconds
    // later.
    const at = bed.createdAt + 60_000n;
    const models = modelsOf(quarn, bed);
    const name = `${bed.title} for ${models.map(({ model }) => model)}`;
    // sliceNow is awaited once for the bed and gives a function, which is then called for each
    // model. The list of models in the name is joined by commas.
    const made = await drawn(quarn, name, async () => models.map(await sliceNow(quarn, bed)));
    // The result for the first model, in the catalogue's order, serves as the bed's main slice.
    const slice = sliceOf(randomBytes(6).toString("hex"), bed, made[0], at, at + 9000n);
    quarn.change(() => {
      // This comes before keepSlice, since `bed` dates from before the slicing and could otherwise
      // write over what is kept there.
      quarn.beds.put({ ...bed, updatedAt: bed.createdAt });
      keepSlice(quarn, bed.id, slice, made);
    });
  }
  if (seed === "large") seedMany(quarn, now);
}

/**
 * An unknown preset or colour name does not fail: the preset is passed on as it is, with the
 * colour and its code empty.
 */
function settingsOf([preset, colorName]: Filament) {
  const line = FILAMENTS.find(({ vendor, name }) => `${vendor} ${name}` === preset);
  const [, color = "", colorCode = ""] = line?.colors.find(([name]) => name === colorName) ?? [];
  const supports = Supports.OFF;
  return { nozzle: 0.4, process: "0.20mm Standard", filament: preset, color, colorCode, supports };
}

function itemsOf(quarn: Quarn, { name: title, parts }: Plan) {
  const entries = quarn.entries.list();
  // One element for each piece: the "Gears" plan gives two large gears and then four small ones.
  // The ids below depend on this order, so changing the order of a plan's parts changes which id a
  // part gets.
  const things = Object.entries(parts).flatMap(([name, count]) => {
    const entry = entries.find((it) => it.name === name);
    if (!entry) throw new Error(`the library has no ${name}`);
    return Array<Entry>(count).fill(entry);
  });
  const sizes = things.map(({ latest }) => ({ x: latest?.mesh?.x ?? 0, y: latest?.mesh?.y ?? 0 }));
  // Places come back in the order of the sizes given, although inRows sorts by depth, so the index
  // fits both lists.
  const places = inRows(sizes, { width: 256, depth: 256 }) ?? [];
  return things.map(({ id, name, latest }, i) => ({
    // The same at each start, since slices name them.
    id: sha256(Buffer.from(`${title} ${i}`)).slice(0, 12),
    entryId: id,
    revisionId: latest?.id ?? "",
    name,
    engrave: true,
    placement: { x: places[i]?.x ?? 0, y: places[i]?.y ?? 0, yawDegrees: 0 },
  }));
}

/** Thousands of beds share the slices of a few. */
function seedMany(quarn: Quarn, now: number): void {
  quarn.change(() => {
    const known = quarn.beds.list();
    const folders: string[] = [];
    // Parents have an index divisible by 8 and stand at the top themselves, so folders are never
    // more than two deep. Index 10 goes into folder 8 and index 9, a multiple of 3, into folder 0.
    // Indexes 3 and 6 come to -8, find nothing and stay at the top.
    for (let i = 0; i < FOLDERS; i++) {
      // Every eighth stands at the top, the others inside an earlier one.
      const parent = i % 8 ? folders[Math.floor(i / 8) * 8 - (i % 3 ? 0 : 8)] : "";
      folders.push(makeFolder(quarn, `Folder ${i + 1}`, parent ?? "").id);
    }
    // Starting at the number of known beds makes the total come to MANY. At least one bed must be
    // known, since the remainder below picks which one to copy.
    for (let i = known.length; i < MANY; i++) {
      const like = known[i % known.length] as Bed;
      const id = newId();
      // Every fifth bed stands in no folder; bed 316, for example, goes into the folder at index
      // 16.
      const folderId = i % 5 ? (folders[i % FOLDERS] as string) : "";
      // Half an hour apart: bed 48 is a day old, and the last about 104 days.
      const at = BigInt(now - i * 1_800_000);
      // The spread carries over the slice of the bed copied. Beds in the same folder share a
      // group, while one without a folder is a group of its own. Odd numbers keep up to two parts,
      // even ones a single part.
      quarn.beds.put({
        ...like,
        id,
        folderId,
        groupId: folderId || id,
        name: `${like.name} ${i}`,
        title: `${like.name} ${i}`,
        createdAt: at,
        updatedAt: at,
        items: like.items
          .slice(0, 1 + (i % 2))
          .map((item) => ({ ...item, id: newId(), engrave: false, uid: "" })),
        target: create(TargetSchema, { model: like.summary?.model }),
        variants: [],
      });
    }
  });
}
