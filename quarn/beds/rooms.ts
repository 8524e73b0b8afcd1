import { engineBed } from "../../engine/bed-records";
import { arrange } from "../../engine/layouts";
import type { Meshes } from "../../engine/meshes";
import type { Bed, BedItem, BedPlate } from "../../protocol";
import { type Files, marksOn, meshesOf, placementAt, problemsOn } from "./laying";

/** A bed on which some parts have got another shape. */
interface Reshaped {
  bed: Bed & { plate: BedPlate };
  /** The parts that have changed, by their ids. */
  changed: ReadonlySet<string>;
  files: Files;
}

/**
 * The parts as they lie, but those that no longer can in another place; all of them are laid anew
 * when there is none around the others. None when the plate has no room for them.
 */
export function withRoom({
  bed,
  changed,
  files,
}: Reshaped): { items: BedItem[]; replaced: number; unmarked: number } | undefined {
  const meshes = meshesOf(bed.items, files);
  const loose = looseOn(bed, changed, meshes);
  const items =
    loose.length === 0 ? bed.items : (laidAgain(bed, loose, meshes) ?? laidAgain(bed, [], meshes));
  const reshaped = bed.items.filter(({ id }) => changed.has(id));
  return items && { items, replaced: loose.length, unmarked: unmarkedAmong(reshaped, meshes) };
}

/** How many have a text or an id that a person put where there is no flat face for it. */
const unmarkedAmong = (items: readonly BedItem[], meshes: Meshes): number =>
  Object.values(marksOn(items, meshes)).filter((marks) =>
    marks.some(({ place, problem }) => place && problem),
  ).length;

/** Those that have no room where they were, beside the others and the changed ones before them. */
function looseOn(bed: Reshaped["bed"], changed: ReadonlySet<string>, meshes: Meshes): string[] {
  const placed = bed.items.filter(({ placement }) => placement);
  const standing = placed.filter(({ id }) => !changed.has(id));
  return placed
    .filter(({ id }) => changed.has(id))
    .flatMap((item) => {
      const beside = { ...bed, items: [...standing, item] };
      if (problemsOn(beside, bed.plate, meshes).problems[item.id]) return item.id;
      standing.push(item);
      return [];
    });
}

/** The bed's parts once these, or all when none are named, were laid out; none when one has no room. */
function laidAgain(bed: Reshaped["bed"], ids: string[], meshes: Meshes): BedItem[] | undefined {
  const asked = { set: { beds: [engineBed(bed)] }, bed: bed.id, ids, byPart: false, every: false };
  // What has no room comes onto plates of its own, or stands over this one's edge.
  const laid = arrange(asked, meshes).set.beds.find(({ id }) => id === bed.id);
  const places = new Map(laid?.items.map(({ id, place }) => [id, place]));
  const items = bed.items.flatMap((item) => {
    const place = places.get(item.id);
    if (!place) return [];
    return { ...item, placement: placementAt(place) };
  });
  if (items.length < bed.items.length) return undefined;
  const { problems } = problemsOn({ ...bed, items }, bed.plate, meshes);
  const isMoved = ({ id }: BedItem) => ids.length === 0 || ids.includes(id);
  return items.some((item) => isMoved(item) && problems[item.id]) ? undefined : items;
}
