import type { Seed } from "./feature";
import { FEATURES } from "./features";
import { noteDeed } from "./keeping/last-deed";
import { unusedFilesOf } from "./keeping/unused-files";
import type { Quarn } from "./quarn";
import { filesIn } from "./settings/file-folders";

export const isSeed = (name: unknown): name is Seed =>
  name === "demo" || name === "empty" || name === "large";

const seedOf = (quarn: Quarn) => quarn.note<Seed | "">("seed", "");

/** Whether there are records; not when the program ended while it first made them. */
export function isSown(quarn: Quarn): boolean {
  const seed = seedOf(quarn);
  // Where some were damaged, the word for it may be missing, and the others must stay.
  if (!seed.value && quarn.records.damagedFile && !quarn.records.isEmpty) seed.value = "empty";
  return seed.value !== "";
}

/** Puts what `seed` begins with in the place of everything there is. */
export async function sow(quarn: Quarn, seed: Seed): Promise<void> {
  const isFirst = !isSown(quarn);
  const lost = isFirst ? quarn.blobs.places.flatMap(filesIn) : [];
  quarn.isResting = true;
  try {
    await quarn.records.renew(async () => {
      quarn.clear();
      for (const feature of FEATURES) await feature.seed?.(quarn, seed);
      quarn.deriveAll();
      unusedFilesOf(quarn).keepForLostRecords(lost);
      seedOf(quarn).value = seed;
      if (!isFirst) noteDeed(quarn);
    });
  } finally {
    quarn.isResting = false;
  }
}
