/*
 * Fills a quarn with beds to start from: folders first, then the planned beds by way of the sets,
 * then a slice or a failed one for each bed with parts. Records are written inside `quarn.change`,
 * while the slicing is awaited between two such changes. The seed "empty" writes nothing. The seed
 * "large" goes on to copy the beds that are there by then, so it has to come after their slices
 * are kept.
 */
import { randomBytes } from "node:crypto";
import { create } from "@bufbuild/protobuf";
import {
  type Bed,
  type Entry,
  SliceSchema,
  SliceState,
  Supports,
  TargetSchema,
} from "../../protocol";
import { sha256 } from "../blobs";
import { drawn } from "../drawings";
import type { Seed } from "../feature";
import { newId } from "../library/library";
import type { Quarn } from "../quarn";
import { sentenceOf } from "../refusals";
import { FILAMENTS } from "../slicer/filaments";
import { keepSlice, sliceNow, sliceOf } from "../slicer/sliced-bed";
import { type Extras, extrasByPart, RICH } from "./extras";
import { makeFolder } from "./folders";
import { type Filament, INSIDE, PLANS, type Plan } from "./plans";
import { roomsOf } from "./plates";
import { setsOf } from "./sets";
import { uidFrom } from "./uids";

const DAY = 24 * 3_600_000;
const MANY = 5000;
const FOLDERS = 300;

export async function seedBeds(quarn: Quarn, seed: Seed): Promise<void> {
  if (seed === "empty") return;
  const now = quarn.clock.now();
  const extras = await extrasByPart(quarn);
  const beds = quarn.change(() => {
    // Parents are made first because the folders below need their ids. A folder that `INSIDE` does
    // not list looks up the parent "", gets undefined and is made without one.
    const parents = new Map(
      [...new Set(Object.values(INSIDE))].map((name) => [name, makeFolder(quarn, name).id]),
    );
    const folders = new Map(
      [...new Set(PLANS.flatMap(({ folder = [] }) => folder))].map((name) => [
        name,
        makeFolder(quarn, name, parents.get(INSIDE[name] ?? "")).id,
      ]),
    );
    // Every age counts back from the one `now`: a plan of 3 days gives a bed made 72 hours before
    // it.
    const inits = PLANS.map((plan) => ({
      name: plan.name,
      folderId: folders.get(plan.folder ?? ""),
      items: itemsOf(quarn, plan, plan.name === RICH ? extras : {}),
      settings: { ...settingsOf(plan.filament), ...plan.settings },
      target: { any: true },
      tags: plan.tags,
      note: plan.note,
      addedBy: plan.by ?? "Workbench",
      createdAt: BigInt(now - plan.days * DAY),
      updatedAt: BigInt(now - plan.days * DAY),
    }));
    return setsOf(quarn).add(inits, { what: "made the bed" });
  });
  for (const bed of beds) {
    const at = bed.createdAt + 60_000n;
    const rooms = roomsOf(quarn, bed);
    const name = `${bed.title} for ${rooms.map(({ model }) => model)}`;
    // A failed slicing is turned into a sentence, so it does not end the loop and the later beds
    // still get their turn. A bed without parts yields neither a result nor a sentence, and so
    // gets no slice below.
    const { made, sliceError } = await drawn(quarn, name, async () => {
      if (bed.items.length === 0) return { made: undefined, sliceError: "" };
      return sliceNow(quarn, bed).then(
        (made) => ({ made, sliceError: "" }),
        (error) => ({ made: undefined, sliceError: sentenceOf(error) }),
      );
    });
    const id = randomBytes(6).toString("hex");
    quarn.change(() => {
      const { settings, createdAt } = bed;
      // The sets stamp a bed as updated at the moment they add it, so its planned age is put back
      // here. The failed case spreads `now` and keeps that age too.
      const now = quarn.beds.put({ ...bed, updatedAt: createdAt });
      const times = { createdAt: at, finishedAt: at + 9000n };
      if (made) keepSlice(quarn, bed.id, sliceOf(id, bed, made, times), made);
      if (!sliceError) return;
      quarn.slices.put(create(SliceSchema, { id, createdAt: at, settings }));
      const failed = { sliceId: id, sliceState: SliceState.FAILED, stale: false };
      quarn.beds.put({ ...now, ...failed, sliceError });
    });
  }
  if (seed === "large") seedMany(quarn, now);
}

/**
 * The preset is matched against vendor and name together. Where it or the color is not found, both
 * color texts are empty, while the preset is still set.
 */
function settingsOf([preset, colorName]: Filament) {
  const line = FILAMENTS.find(({ vendor, name }) => `${vendor} ${name}` === preset);
  const [, color = "", colorCode = ""] = line?.colors.find(([name]) => name === colorName) ?? [];
  const supports = Supports.OFF;
  return { nozzle: 0.4, process: "0.20mm Standard", filament: preset, color, colorCode, supports };
}

function itemsOf(
  quarn: Quarn,
  { name: title, parts, heaped, plain }: Plan,
  extras: Record<string, Extras>,
) {
  const entries = quarn.entries.list();
  // Counts become single entries in the order of the plan: 2 of one part and 1 of another give
  // three items.
  const things = Object.entries(parts).flatMap(([name, count]) => {
    const entry = entries.find((it) => it.name === name);
    if (!entry) throw new Error(`the library has no ${name}`);
    return Array<Entry>(count).fill(entry);
  });
  return things.map(({ id, name, latest }, i) => {
    // The same at each start, since slices name them.
    const hash = sha256(Buffer.from(`${title} ${i}`));
    // Heaped parts lie at x 90, 99, 108 and so on, all at y 90; others get no placement. The
    // extras come last and win over the fields above them.
    return {
      id: hash.slice(0, 12),
      uid: plain ? "" : uidFrom(hash),
      entryId: id,
      revisionId: latest?.id ?? "",
      name,
      engrave: !plain,
      placement: heaped && { x: 90 + 9 * i, y: 90, yawDegrees: 0 },
      ...extras[name],
    };
  });
}

/** Thousands of beds share the slices of a few. */
function seedMany(quarn: Quarn, now: number): void {
  quarn.change(() => {
    const known = quarn.beds.list();
    const folders: string[] = [];
    // Index 10 goes into the folder at 8, and index 9, divisible by three, one block back into
    // that at 0. Index 3 would look at -8, finds nothing and stands at the top. Parents are at
    // multiples of eight, so folders nest only one deep.
    for (let i = 0; i < FOLDERS; i++) {
      // Every eighth stands at the top, the others inside an earlier one.
      const parent = i % 8 ? folders[Math.floor(i / 8) * 8 - (i % 3 ? 0 : 8)] : "";
      folders.push(makeFolder(quarn, `Folder ${i + 1}`, parent ?? "").id);
    }
    // Counting starts at the number of beds already there, so there are 5000 in all and not 5000
    // more.
    for (let i = known.length; i < MANY; i++) {
      const like = known[i % known.length] as Bed;
      const id = newId();
      const folderId = i % 5 ? (folders[i % FOLDERS] as string) : "";
      const at = BigInt(now - i * 1_800_000);
      // Written straight to the table, so no set gets a version or a history from it. The slice id
      // comes along with `like`. Parts get new ids, since a part lies on one bed, and lose their
      // uid so that none is there twice.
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
