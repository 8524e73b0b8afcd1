import type { Bed, Job } from "../../protocol";

/** What the kept bed page is told. */
export interface KeptBed {
  /** A bed's id, or "new". */
  id: string;
  /** The sets opened together with it. */
  view: string[];
  /** Grows with every arrival; 0 while nobody has been there. */
  opening: number;
  arranging: boolean;
}

/** The page after a route has led to a bed; any other route leaves it as it is. */
export function arrived(
  before: KeptBed | undefined,
  [top, id]: string[],
  query: URLSearchParams,
): KeptBed | undefined {
  if (top !== "bed" || !id) return before;
  return {
    id,
    view: (query.get("view") ?? "").split(",").filter(Boolean),
    opening: (before?.opening ?? 0) + 1,
    arranging: query.get("arrange") === "queue",
  };
}

/** The bed that is likely to be opened first, so that its page is there before anybody asks. */
export function likely(queue: Job[], beds: Bed[]): KeptBed | undefined {
  const known = new Set(beds.map(({ id }) => id));
  const id =
    queue.find(({ bedId }) => known.has(bedId))?.bedId ??
    beds.find(({ items }) => items.length > 0)?.id;
  return id ? { id, view: [], opening: 0, arranging: false } : undefined;
}
