/*
 * Fills a new server with example parts unless the seed is "empty". Files and Onshape parts are
 * derived first and then added through the library, with dates counted back from one reading of
 * the clock. One torn file is added as a failed revision, and the "large" seed finally multiplies
 * what is there by copying records. That step must come last, since it takes its patterns from the
 * parts already added.
 */
import { create } from "@bufbuild/protobuf";
import { DeriveState, type Entry, FileKind, OnshapeRefSchema } from "../../protocol";
import { drawn } from "../drawings";
import type { Seed } from "../feature";
import { DEMO_PARTS, type DemoPart } from "../mesh/demo-parts";
import { FINE_PARTS } from "../mesh/fine-parts";
import { part } from "../mesh/shapes";
import { type Soup, transformed } from "../mesh/soup";
import { documentNamed } from "../onshape/catalogue";
import {
  type Found,
  heldBy,
  microversionOf,
  nameOf,
  shapeAt,
  versionOf,
  workspaceOf,
} from "../onshape/documents";
import { registrationOf } from "../onshape/registry";
import type { Quarn } from "../quarn";
import { sentenceOf } from "../refusals";
import { updateOf } from "./checks";
import { libraryOf } from "./library";
import { fileReaders } from "./reader-process";
import { type Derived, derive } from "./reading";

const DAY = 24 * 3_600_000;
/**
 * The number of parts to reach in total, those seeded before included.
 */
const MANY = 2000;

/** By the demo part's key: how long ago it came, how many revisions it has, and its tags. */
const BROUGHT: Record<string, readonly [days: number, revisions: number, ...tags: string[]]> = {
  hook: [400, 3, "home"],
  pot: [390, 1, "kitchen"],
  saucer: [390, 1, "kitchen"],
  box: [301, 2, "workshop"],
  lid: [301, 2, "workshop"],
  vase: [260, 1, "gift"],
  clip: [244, 1, "desk"],
  rocket: [235, 1, "games"],
  valley: [190, 1, "gift"],
  handle: [175, 2, "spare part"],
  rook: [151, 1, "games", "gift"],
  coaster: [125, 1, "gift"],
  knob: [118, 4, "kitchen", "spare part"],
  bowl: [22, 1, "kitchen"],
};

/** Parts taken from Onshape, each from a state of its document, perhaps made in one of its ways. */
const FROM_ONSHAPE: readonly (readonly [
  document: string,
  part: string,
  state: number,
  days: number,
  configuration?: string,
])[] = [
  ["Wall tool system", "Screwdriver rack", 0, 395],
  ["Wall tool system", "Shelf bracket", 1, 385],
  ["Wall tool system", "Coat hook", 2, 3],
  ["Camera slider drive", "Gear 24 teeth", 0, 295],
  ["Camera slider drive", "Gear 12 teeth", 0, 295],
  ["Camera slider drive", "Knob", 0, 290, "Shaft=8mm"],
  ["Kitchen herbs", "Saucer", 0, 150],
  ["Desk things", "Phone stand", 1, 12],
];

/**
 * Three rows of four numbers: the scale on the diagonal, and no shift in the last column.
 */
const sized = (soup: Soup, scale: number) =>
  part(transformed(soup, [scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, scale, 0]));

export async function seedLibrary(quarn: Quarn, seed: Seed): Promise<void> {
  if (seed === "empty") return;
  const now = quarn.clock.now();
  for (const demo of [...DEMO_PARTS, ...FINE_PARTS]) {
    // A demo part whose key is not listed is left out of the library.
    const brought = BROUGHT[demo.key];
    if (brought) await bringFile(quarn, demo, now, ...brought);
  }
  for (const [document, name, state, days, configuration = ""] of FROM_ONSHAPE) {
    const taken = takenFrom(document, name, state, configuration);
    // The last check is dated one day before now, whatever the age of the part.
    await bringOnshape(quarn, taken, BigInt(now - days * DAY), BigInt(now - DAY));
  }
  await bringTorn(quarn, now);
  if (seed === "large") bringMany(quarn, now);
}

/** A file that ended too soon on its way here. */
async function bringTorn(quarn: Quarn, now: number): Promise<void> {
  const name = "Lamp shade, old.stl";
  // Breaks off within the first corner of the first triangle, so there is no whole triangle to
  // read.
  const bytes = Buffer.from("solid lamp shade\nfacet normal 0 0 1\nouter loop\nvertex 0 0");
  const file = { sha256: await quarn.blobs.put(bytes), name };
  const createdAt = BigInt(now - 210 * DAY);
  // Turns the expected refusal into its sentence instead of letting it stop the seeding, so the
  // stored error is worded as the reader words it.
  const deriveError = await fileReaders(quarn)
    .read("part", file)
    .then(() => "", sentenceOf);
  const revision = { file, createdAt, size: BigInt(bytes.length), deriveError };
  const path = `Studio/Users/tomas/Downloads/${name}`;
  libraryOf(quarn).add(
    { name, kind: FileKind.STL, path, createdAt, addedBy: "Studio" },
    { ...revision, deriveState: DeriveState.FAILED },
  );
}

async function bringFile(
  quarn: Quarn,
  { name, shape }: DemoPart,
  now: number,
  days: number,
  revisions: number,
  ...tags: string[]
): Promise<void> {
  // Deriving has to be awaited, while the change below runs without a pause. All shapes are
  // therefore ready before anything is added.
  const derived: Derived[] = [];
  // Earlier revisions were a little smaller.
  for (let older = revisions - 1; older >= 0; older--) {
    // Each step back takes off 4 percent: four revisions are scaled by 0.88, 0.92, 0.96 and 1. As
    // neighbours differ in shape, `revise` does not take one for the other.
    const soup = () => (older === 0 ? shape() : sized(shape(), 1 - older * 0.04));
    derived.push(await drawn(quarn, `${name} ${older}`, () => derive(quarn, soup())));
  }
  quarn.change(() => {
    const library = libraryOf(quarn);
    const path = `Workbench/home/ida/Models/${name}`;
    let entry: Entry | undefined;
    for (const [i, one] of derived.entries()) {
      // Revisions follow nine days apart: a part that came 118 days ago with four revisions gets
      // them at 118, 109, 100 and 91 days.
      const createdAt = BigInt(now - days * DAY + i * 9 * DAY);
      const revision = {
        ...one,
        createdAt,
        modifiedAt: createdAt - 3_600_000n,
        file: { sha256: one.previewSha256, name },
      };
      // The first revision creates the part; the later ones need its id.
      if (entry) entry = library.revise(entry.id, revision).entry;
      else {
        const init = { name, kind: 1, path, tags, createdAt, addedBy: "Workbench" };
        entry = library.add(init, revision);
      }
    }
  });
}

function takenFrom(document: string, name: string, state: number, configuration: string): Found {
  const doc = documentNamed(document);
  const found = doc && heldBy(doc, state, { part: name, count: 1, configuration });
  // Stops the seeding when the list above names a part that its document does not hold in that
  // state.
  if (!found) throw new Error(`${document} has no ${name}`);
  return found;
}

async function bringOnshape(
  quarn: Quarn,
  taken: Found,
  createdAt: bigint,
  checkedAt: bigint,
): Promise<void> {
  const { doc, element, part, state, configuration } = taken;
  // An index without a named state means the workspace. The reference below has to make the same
  // choice, so that id and name go into the matching fields.
  const branch = doc.states[state] ? versionOf(doc, state) : workspaceOf(doc);
  const onshape = create(OnshapeRefSchema, {
    documentId: doc.id,
    documentName: doc.name,
    ...(doc.states[state]
      ? { versionId: branch.id, versionName: branch.name }
      : { workspaceId: branch.id, workspaceName: branch.name }),
    elementId: element.id,
    elementName: element.name,
    partId: part.id,
    partName: part.name,
    configuration,
  });
  const name = `${part.name} ${state} ${configuration}`;
  const derived = await drawn(quarn, name, () => derive(quarn, shapeAt(taken)));
  // The microversion goes into the revision's reference and the check for news, but not into the
  // entry's own reference.
  const at = { ...onshape, microversion: microversionOf(doc, state) };
  const news = updateOf(quarn, at, checkedAt);
  // Some have never been looked at again.
  const update = news.changed || news.gone ? news : undefined;
  libraryOf(quarn).add(
    { name: nameOf(taken), onshape, createdAt, tags: ["workshop"], addedBy: "Workbench", update },
    { ...derived, createdAt, onshape: at, registration: registrationOf(taken) },
  );
}

/** Thousands of parts need thousands of records, not of drawings. */
function bringMany(quarn: Quarn, now: number): void {
  const library = libraryOf(quarn);
  // Taken before the loop, so that copies are made of the seeded parts and not of other copies.
  const known = quarn.entries.list();
  quarn.change(() => {
    // Starts at the number of parts there are, so the total comes to `MANY`; if there were that
    // many already, nothing would be added.
    for (let i = known.length; i < MANY; i++) {
      const { name, latest, tags } = known[i % known.length] as Entry;
      // The number goes before an `.stl` ending or, without one, at the end: with 30, `Hook.stl`
      // becomes `Hook 0030.stl`.
      const title = name.replace(/(\.stl)?$/, ` ${String(i).padStart(4, "0")}$1`);
      const createdAt = BigInt(now - i * 3_600_000);
      const path = `Workbench/home/ida/Models/${title}`;
      // The copy points to the same stored shape and picture as its pattern, but gets its own id
      // and starts at revision 1. No source file is recorded for it.
      library.add({ name: title, kind: 1, path, tags, createdAt }, latest ?? {});
    }
  });
}
