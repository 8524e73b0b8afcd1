import { vi } from "vitest";
import { UndoSteps } from "../../pages/editor/document/undo-steps.svelte";
import { MOST } from "../../pages/editor/engine-calls/fake-layouts";
import { live } from "../../pages/server/live.svelte";
import { queue } from "../../pages/server/transport";
import type { Bed } from "../../protocol";
import { setsOf } from "../../quarn/beds/sets";
import type { Quarn } from "../../quarn/quarn";
import { queued } from "../../quarn/queue/order";
import { HEARD_MS } from "./play";

// What has to be there at the end, as people meant it.

export const thingsOn = (plates: readonly Bed[]) =>
  plates.flatMap(({ id, items }) => [id, ...items.map((item) => item.id)]);

/** What people put there: parts and empty plates. */
export const added = new Set<string>();
/** What some person has removed; all else that was added has to be there at the end. */
export const removed = new Set<string>();

export function note(before: readonly Bed[], after: readonly Bed[]) {
  const [was, will] = [new Set(thingsOn(before)), new Set(thingsOn(after))];
  for (const id of was) if (!will.has(id)) removed.add(id);
  // Plates that parts overflow to come and go with the room there is.
  const parts = new Set(after.flatMap(({ items }) => items.map(({ id }) => id)));
  for (const id of will) if (!was.has(id) && parts.has(id)) added.add(id);
}

/** New parts that came onto another plate than the one they were named for, though that had room. */
const astray = new Set<string>();

export function noteArrival(before: readonly Bed[], after: readonly Bed[]) {
  const known = new Set(thingsOn(before));
  for (const { id, items } of after)
    for (const part of items.filter((item) => !known.has(item.id))) {
      const [meant = ""] = part.name.split(" ");
      const own = after.find((plate) => plate.id === meant);
      if (id !== meant && (own?.items.length ?? 0) < MOST) astray.add(`${part.name} on ${id}`);
    }
}

/** The beds that people queued, one for each print: as asked for, and as far as quarn was heard to take it. */
const asked: string[] = [];
const taken: string[] = [];
/** Every print in the order in which it came: nobody here moves one in the queue. */
const came: string[] = [];
/** Prints that stood before one that came earlier. */
const misplaced = new Set<string>();

export function notePrints() {
  const { enqueue } = queue;
  vi.spyOn(queue, "enqueue").mockImplementation(async (request, options) => {
    const beds = request.bedIds ?? [];
    asked.push(...beds);
    const answer = await enqueue(request, options);
    taken.push(...beds);
    return answer;
  });
}

/**
 * Notes how prints stand in the queue, and what becomes of parts when a person goes back a version; and
 * has the pages hear of the queue.
 */
export function follow(quarn: Quarn) {
  const { beds, jobs, records } = quarn;
  records.follow((touched) => {
    const changed = touched.of(jobs);
    if (changed.length === 0) return;
    for (const { now } of changed) if (now && !came.includes(now.id)) came.push(now.id);
    for (const part of Object.values(queued(quarn)))
      part.forEach(({ id }, i) => {
        if (i > 0 && came.indexOf(id) < came.indexOf(part[i - 1]?.id ?? "")) misplaced.add(id);
      });
    setTimeout(() => live.refreshQueue(), HEARD_MS);
  });
  const sets = setsOf(quarn);
  const restore = sets.restore.bind(sets);
  vi.spyOn(sets, "restore").mockImplementation((...asked) => {
    const before = beds.list();
    const restored = restore(...asked);
    note(before, beds.list());
    return restored;
  });
}

/** Notes what undo and redo do, which make no new edit. */
export function noteTravels() {
  const { travel } = UndoSteps.prototype;
  vi.spyOn(UndoSteps.prototype, "travel").mockImplementation(function (
    this: UndoSteps,
    from,
    plates,
  ) {
    const next = travel.call(this, from, plates);
    if (next) note(plates, next.run(plates));
    return next;
  });
}

/** What is lost, doubled, or in another place than it was for. */
export function amiss(quarn: Quarn): string[] {
  const things = thingsOn(quarn.beds.list());
  const there = new Set(things);
  const times = (list: string[], bed: string) => list.filter((id) => id === bed).length;
  const prints = quarn.jobs.list().map(({ bedId }) => bedId);
  const isLost = (bed: string) => times(prints, bed) < times(taken, bed);
  const isMore = (bed: string) => times(prints, bed) > times(asked, bed);
  const ids = [...new Set(asked)];
  return [
    ...[...added].filter((id) => !removed.has(id) && !there.has(id)).map((id) => `${id} is lost`),
    ...things.filter((id, i) => things.indexOf(id) < i).map((id) => `${id} is there twice`),
    ...astray,
    ...ids.filter(isLost).map((id) => `a print of ${id} is lost`),
    ...ids.filter(isMore).map((id) => `a print of ${id} is there twice`),
    ...[...misplaced].map((id) => `print ${id} has lost its place`),
  ];
}
