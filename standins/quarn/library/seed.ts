/*
 * Fills a library with demo parts, unless the seed is "empty". Parts from files come first, then
 * those from Onshape, and the "large" seed multiplies what is there by then, so it has to be last.
 * Shapes are drawn and stored before the records that name their hashes. Ages are counted back
 * from one reading of the clock, which keeps the dates in step with each other.
 */
import type { Entry } from "../../../protocol";
import { drawn } from "../drawings";
import type { Seed } from "../feature";
import { DEMO_PARTS, type DemoPart } from "../mesh/demo-parts";
import { part } from "../mesh/shapes";
import { type Soup, transformed } from "../mesh/soup";
import {
  branchesOf,
  DOCUMENTS,
  microversionOf,
  registrationOf,
  shapeAt,
} from "../onshape/documents";
import type { Quarn } from "../quarn";
import { libraryOf } from "./library";
import { type Derived, derive } from "./reading";

const DAY = 24 * 3_600_000;
const MANY = 2000;

/** By the demo part's key: how long ago it came, how many revisions it has, and its tags. */
const BROUGHT: Record<string, readonly [days: number, revisions: number, ...tags: string[]]> = {
  hook: [320, 3, "home"],
  box: [301, 2, "workshop"],
  lid: [301, 2, "workshop"],
  vase: [260, 1, "gift"],
  clip: [244, 1, "desk"],
  pot: [190, 1, "kitchen"],
  saucer: [190, 1, "kitchen"],
  rook: [151, 1, "games", "gift"],
  knob: [118, 4, "kitchen", "spare part"],
  coaster: [77, 1, "gift"],
  rocket: [46, 1, "games"],
  handle: [31, 2, "spare part"],
};

/** Parts taken from Onshape: the document, its element, and from which version. */
const FROM_ONSHAPE: readonly (readonly [
  document: string,
  part: string,
  version: number,
  days: number,
])[] = [
  ["Wall tool system", "Screwdriver rack", 0, 95],
  ["Wall tool system", "Shelf bracket", 1, 60],
  ["Camera slider drive", "Gear 24 teeth", 0, 40],
  ["Camera slider drive", "Gear 12 teeth", 0, 40],
  ["Desk things", "Phone stand", -1, 12],
];

/**
 * Three rows of four numbers: the scale sits on the diagonal, and the last number of each row, the
 * shift, stays 0. A scale of 0.96 shortens the part by 4% along each axis.
 */
const sized = (soup: Soup, scale: number) =>
  part(transformed(soup, [scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, scale, 0]));

export async function seedLibrary(quarn: Quarn, seed: Seed): Promise<void> {
  if (seed === "empty") return;
  const now = quarn.clock.now();
  for (const demo of DEMO_PARTS) {
    // A demo part without a line in BROUGHT is left out of the library.
    const brought = BROUGHT[demo.key];
    if (brought) await bringFile(quarn, demo, now, ...brought);
  }
  for (const [document, name, version, days] of FROM_ONSHAPE)
    await bringOnshape(quarn, document, name, version, BigInt(now - days * DAY));
  if (seed === "large") bringMany(quarn, now);
}

async function bringFile(
  quarn: Quarn,
  { name, shape }: DemoPart,
  now: number,
  days: number,
  revisions: number,
  ...tags: string[]
): Promise<void> {
  // Drawing has to be awaited and a change runs without a pause, so the shapes are gathered here
  // first and then recorded together.
  const derived: Derived[] = [];
  // Earlier revisions were a little smaller.
  for (let older = revisions - 1; older >= 0; older--) {
    // Counts down from the oldest, so derived ends up in order of age. With 3 revisions the scales
    // are 0.92, 0.96 and 1.
    const soup = () => (older === 0 ? shape() : sized(shape(), 1 - older * 0.04));
    derived.push(await drawn(quarn, `${name} ${older}`, () => derive(quarn, soup())));
  }
  quarn.change(() => {
    const library = libraryOf(quarn);
    const path = `Workbench/home/ida/Models/${name}`;
    let entry: Entry | undefined;
    for (const [i, one] of derived.entries()) {
      // Revisions lie nine days apart: the hook's three came 320, 311 and 302 days ago. The file
      // itself was last modified an hour before it was brought in.
      const createdAt = BigInt(now - days * DAY + i * 9 * DAY);
      const revision = {
        ...one,
        createdAt,
        modifiedAt: createdAt - 3_600_000n,
        file: { sha256: one.previewSha256, name },
      };
      // The first round adds the entry and the later ones revise it, so the last shape, in full
      // size, becomes the newest revision.
      if (entry) entry = library.revise(entry.id, revision).entry;
      else {
        const init = { name, kind: 1, path, tags, createdAt, addedBy: "Workbench" };
        entry = library.add(init, revision);
      }
    }
  });
}

async function bringOnshape(
  quarn: Quarn,
  documentName: string,
  partName: string,
  version: number,
  createdAt: bigint,
): Promise<void> {
  const doc = DOCUMENTS.find(({ name }) => name === documentName);
  const element = doc?.elements.find(({ parts }) => parts.some(({ name }) => name === partName));
  const one = element?.parts.find(({ name }) => name === partName);
  // A name in FROM_ONSHAPE that matches no document or part stops the seeding, where it would
  // otherwise be missed in silence.
  if (!doc || !element || !one) throw new Error(`${documentName} has no ${partName}`);
  // A negative version means the workspace, whose state counts as one past the last version. The
  // branches are picked from the other end: with 2 versions, version 0 takes index 2, version 1
  // takes index 1, and the workspace index 0.
  const state = version < 0 ? doc.versions.length : version;
  const branch = branchesOf(doc)[version < 0 ? 0 : doc.versions.length - version];
  const at =
    version < 0
      ? { workspaceId: branch?.id, workspaceName: branch?.name }
      : { versionId: branch?.id, versionName: branch?.name };
  const onshape = {
    documentId: doc.id,
    documentName,
    ...at,
    elementId: element.id,
    elementName: element.name,
    partId: one.id,
    partName,
  };
  const derived = await drawn(quarn, `${partName} ${state}`, () =>
    derive(quarn, shapeAt(one, state)),
  );
  libraryOf(quarn).add(
    { name: partName, onshape, createdAt, tags: ["workshop"], addedBy: "Workbench" },
    {
      ...derived,
      createdAt,
      onshape: { ...onshape, microversion: microversionOf(doc, state) },
      registration: registrationOf(one),
    },
  );
}

/** Thousands of parts need thousands of records, not of drawings. */
function bringMany(quarn: Quarn, now: number): void {
  const library = libraryOf(quarn);
  // The list taken before the change is the pattern for the copies, and it must not be empty, as
  // the remainder below divides by its length.
  const known = quarn.entries.list();
  quarn.change(() => {
    for (let i = known.length; i < MANY; i++) {
      // Goes round the known entries: if there are 17, numbers 17 and 34 both copy the first.
      const { name, latest, tags } = known[i % known.length] as Entry;
      // The number goes in front of the ending: "Hook.stl" becomes "Hook 0017.stl", and a name
      // without the ending gets it at the end.
      const title = name.replace(/(\.stl)?$/, ` ${String(i).padStart(4, "0")}$1`);
      const createdAt = BigInt(now - i * 3_600_000);
      const path = `Workbench/home/ida/Models/${title}`;
      // The copy takes over the hashes of the latest revision, so nothing is drawn or stored
      // again.
      library.add({ name: title, kind: 1, path, tags, createdAt }, latest ?? {});
    }
  });
}
