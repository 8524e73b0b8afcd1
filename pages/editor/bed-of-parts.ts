import { track } from "../data/analytics.svelte";
import { router } from "../data/router.svelte";
import { UnderWay } from "../data/under-way";
import { lotName } from "../incoming/bringing.svelte";
import type { EntryAsked } from "../incoming/parts-target";
import { leadOn } from "../kit/lead-on";
import { live } from "../server/live.svelte";
import { beds } from "../server/transport";
import { ontoBed } from "./editors";

/** The parts on their way onto a new bed, by their ids. */
export const ontoNewBed = new UnderWay();

/** Makes a bed with these parts on, laid out where they fit, and leads on to it. */
export async function newBedOfParts(parts: EntryAsked[]): Promise<void> {
  const ids = parts.map(({ id }) => id);
  if (ontoNewBed.has(...ids)) return;
  const { path } = router;
  const route = await ontoNewBed.run(ids, () =>
    newBedWith((bedId) => ontoBed(bedId).addEntries(parts)),
  );
  const words = `On a new bed: ${lotName(parts)}`;
  leadOn(router.path === path, words, () => router.go(route));
}

/** Makes a bed, has `fill` put something on it, and gives its route. It stays also if nothing came. */
export async function newBedWith(fill: (bedId: string) => Promise<void>): Promise<string> {
  const { bed } = await beds.createBed({});
  track("bed_made");
  const { id = "" } = bed ?? {};
  await fill(id);
  await live.refreshBeds([id]);
  return `/bed/${id}`;
}
